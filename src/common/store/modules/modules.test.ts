import { expect, test } from "vitest";
import type { SpaceItem } from "@/common/contract/spaceItem";
import { pageModules } from "@/common/store/modules";
import { Store } from "@/common/store/Store";

const space = (id: string, fields: Partial<SpaceItem> = {}) =>
  ({ id, name: id, position: 0, topPosition: 0, ...fields }) as SpaceItem;

function startWith(...spaceList: readonly SpaceItem[]) {
  const store = new Store(pageModules);
  store.commit("folder_setSpaceList", { spaceList });
  return store;
}

test("a name that a module lacks, or a payload that does not fit it, does not compile", () => {
  const store = startWith();
  // @ts-expect-error: no such mutation
  store.commit("folder_setCurSpace", { curSpaceId: "1" });
  // @ts-expect-error: the payload is a record
  store.commit("folder_setCurSpaceId", "1");
  // @ts-expect-error: state changes in mutations alone
  store.state.folder.curSpaceId = "";
  // @ts-expect-error: it takes no payload
  store.commit("folder_clear", {});
});

test("a new space stands first in its group; one that is listed already changes nothing", () => {
  const store = startWith(space("mine"), space("old", { position: 2, topPosition: 5 }));
  store.commit("folder_updateSpaceList", { action: "add", params: { space: space("new", { position: 1 }) } });
  store.commit("folder_updateSpaceList", { action: "add", params: { space: space("mine", { position: 9 }) } });
  expect(store.state.folder.spaceList.map(({ id, position, topPosition }) => [id, position, topPosition])).toEqual([
    ["mine", 0, 0],
    ["old", 3, 0],
    ["new", 1, 0],
  ]);
  store.commit("folder_updateSpaceList", { action: "updateSpaceAttr", params: { spaceId: "old", attrs: { name: "renamed" } } });
  store.commit("folder_updateSpaceList", { action: "updateSpace", params: { spaceId: "gone", space: space("gone") } });
  store.commit("folder_updateSpaceList", { action: "delete", params: { spaceId: "mine" } });
  expect(store.state.folder.spaceList.map(({ name }) => name)).toEqual(["renamed", "new"]);
});

test("a space keeps its place when its rights are read anew after another one has gone", () => {
  const store = startWith(space("a", { position: 1 }), space("b", { position: 2 }), space("c", { position: 3 }));
  store.commit("folder_updateSpaceList", { action: "delete", params: { spaceId: "a" } });
  store.commit("folder_updateSpaceList", {
    action: "updateSpace",
    params: { spaceId: "c", space: space("c", { name: "C", position: 2 }) },
  });
  expect(store.state.folder.spaceList).toMatchObject([{ position: 2 }, { name: "C", position: 3 }]);
});

test("the company's space for all is known by the company, and stands apart from the shared ones", () => {
  const store = startWith(space("s.8.t", { type: 1 }), space("a", { type: 1 }), space("mine", { type: 2 }));
  expect(store.getters.folder_teamShareSpace).toEqual({});
  store.commit("account_update", { corpItem: { corpid: "8" } });
  expect(store.getters.folder_teamShareSpace.id).toBe("s.8.t");
  expect(store.getters.folder_spaceListWithoutPersonalSpace.map(({ id }) => id)).toEqual(["a"]);
});

test("the view keeps what its kinds show, and an unknown kind or area changes nothing", () => {
  const store = startWith();
  store.commit("folder_updateCurFocusView", {
    action: ["setCurFocusViewType", "updateSearchAttr"],
    params: { type: "search", search: { previewFileId: "7" } },
  });
  store.commit("folder_updateCurFocusView", { action: "setCurFocusViewType", params: { type: "starSpace" } });
  store.commit("folder_setFocusArea", { focusArea: "fileList" });
  store.commit("folder_setFocusArea", { focusArea: "toolbar" });
  expect(store.getters.folder_curFocusView).toMatchObject({
    type: "search",
    search: { previewFileId: "7", preivewFocusColumn: "global" },
  });
  expect(store.getters.folder_focusArea).toBe("fileList");
});

test("the company's lists of file kinds take the place of the usual ones", () => {
  const store = startWith();
  store.commit("updateGlobalConfig", {
    supportPreviewTypeList: [
      { type: 6, suffix: ["png"], open_double_click: 1 },
      { type: 9, suffix: ["odd"] },
    ],
  });
  expect(store.getters.supportPreviewTypeMap).toMatchObject({ image: ["png"], pdf: ["pdf"] });
  expect(Object.values(store.getters.supportPreviewTypeMap).flat()).not.toContain("odd");
  expect(store.getters.supportDbclickPreviewTypeSuffix).toEqual(["png"]);
});
