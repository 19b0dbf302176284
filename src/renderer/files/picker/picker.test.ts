/*
 * Mounts the two picker dialogs on a test page with a fake service and works them as a member
 * does, by keys, buttons and mouse events. openPicker builds the page and returns the helpers;
 * openMove and openPins wrap it for moving files and for quick access. Folders live in one record
 * that is read at each listing, so a test can change what the server holds and see it after going
 * in again. Closing is only recorded, and the dialog stays mounted.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import { h, type Component } from "vue";
import { createMemoryHistory, createRouter } from "vue-router";
import { VersionState } from "@/common/constants/fileItem";
import type { FileRow } from "@/common/contract/fileRow";
import type { SpaceInfo } from "@/common/contract/roomManager";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { OperationCodes } from "@/renderer/items/DriveConstants";
import { storedRow } from "@/renderer/files/folder/folders.fixture";
import type { FilesActions, PasteRequest } from "@/renderer/files/filesPage";
import FileMoveOrCopyDialog from "@/renderer/files/picker/FileMoveOrCopyDialog.vue";
import SaveFileToNimbraDialog from "@/renderer/files/picker/SaveFileToNimbraDialog.vue";
import type { FakeService } from "@/renderer/platform/fakeService";
import { openTestPage } from "@/renderer/testPage.fixture";

const {
  kOperation_SpaceCreateObj: create,
  kOperation_SpaceObjMove: move,
  kOperation_SpaceObjShare: share,
  kOperation_SpaceObjDelete: remove,
  kOperation_SpaceObjRename: rename,
} = OperationCodes;
const folder = (id: string): FileRow => storedRow(id, { file_id: id, file_type: 1, space_id: "s" });
const space = { space_id: "s", name: "资料库", type: 1, pos: 1, top_pos: 0, role_info: { allow_operations: [create, move] } };

/** Space "s" holds the folders 1, which is on its way, 2, and 3, which takes nothing; 2 holds a file. */
async function openPicker(component: Component, props: object, answer: FakeService = () => undefined) {
  const folders: Record<string, FileRow[]> = { s: [folder("s_d1"), folder("s_d2"), folder("s_d3")], s_d2: [storedRow("a9.txt")] };
  const closed: true[] = [];
  const service: FakeService = (method, args) => {
    // This reading of args holds for listing calls only; the branches before that one don't use
    // the two names.
    const [spaceId, id] = args as [string, string];
    if (method.endsWith("getRoomListExceptTrashRoomForAuthResult")) return [space as unknown as SpaceInfo];
    if (method.endsWith("getFileRoleInfo"))
      return (args[0] as string[]).map((file_id) => ({
        file_id,
        role_info_simple_json: { allow_operations: file_id === "s_d3" ? [] : [create, move, share, remove, rename] },
      }));
    if (!method.endsWith("listFileForPopUpSelection")) return answer(method, args);
    // Segments take their id as name, which is why a path in a message reads s/s_d2 and not the
    // space's display name.
    const path = [...new Set([spaceId, id])].map((folderid) => ({ topId: spaceId, folderid, name: folderid }));
    return { roomId: spaceId, dirId: id, fileList: folders[id] ?? [], parentSegments: path, ret: 0 };
  };
  const Page = () => h(component, { ...props, onClose: () => closed.push(true) });
  const routes = [{ path: "/", component: { render: () => null } }];
  const { store, platform } = await openTestPage(Page, {
    service,
    prepare: ({ app }) => app.use(createRouter({ history: createMemoryHistory(), routes })),
  });
  // Keys go to whatever has the focus, so these tests also depend on the dialog putting it in the
  // right place. Each key waits for its effects, for the next one may meet another list.
  const press = async (...keys: readonly string[]) => {
    for (const key of keys) {
      document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
      await flushPromises();
    }
  };
  // The first button with exactly this text, in document order. The cast hides undefined, so a
  // missing button shows up as a TypeError at the caller.
  const button = (text: string) =>
    [...document.querySelectorAll("button")].find((one) => one.textContent?.trim() === text) as HTMLButtonElement;
  const names = () => [...document.querySelectorAll("[role=option]")].map((row) => row.textContent?.trim());
  await flushPromises();
  return { closed, press, button, names, folders, store, leavePlace: platform.invoke.cancel };
}

const moved = { id: "s_d1", topId: "s", parentId: "s", type: 1, name: "s_d1" } as UIFileItem;
const openMove = async (answer?: FakeService) => {
  const asked: PasteRequest[] = [];
  const actions: Pick<FilesActions, "pasteOrMoveFile"> = {
    // push returns the new length: 1 > 1 is false for the first call, 2 > 1 true for the second.
    pasteOrMoveFile: async (request) => asked.push(request) > 1, // the first one fails
  };
  return { asked, ...(await openPicker(FileMoveOrCopyDialog, { files: [moved], page: { actions } }, answer)) };
};

test("files move into the folder on view, by the keyboard alone; a failure leaves the dialog as it was", async () => {
  const picker = await openMove();
  expect(picker.names()).toEqual(["s_d1", "s_d2", "s_d3"]);
  await picker.press("ArrowDown", "Enter"); // that one is on its way itself
  expect(picker.names()).toHaveLength(3);
  await picker.press("ArrowDown", "Enter");
  expect(picker.names()).toEqual(["a9.txt"]);

  await picker.press("Enter");
  expect(picker.closed).toEqual([]);
  await picker.press("Enter");
  expect(picker.closed).toEqual([true]);
  expect(picker.asked[1]).toMatchObject({ id: ["s_d1"], dest_id: "s_d2", spaceId: "s" });
});

test("a file that has not gone up yet has its name, and no box to make a folder of it", async () => {
  const picker = await openMove();
  picker.folders["s_d2"]?.push(storedRow("new.txt", { file_id: "", versionState: VersionState.Not_Synced_Upload }));
  await picker.press("ArrowDown", "ArrowDown", "Enter");
  // A field's value is no part of textContent, so a row turned into a name field would read as an
  // empty string here instead of new.txt.
  expect(picker.names()).toEqual(["a9.txt", "new.txt"]);
});

test("a folder that takes nothing can be looked into, not moved to", async () => {
  const picker = await openMove();
  // End stands on s_d3, whose rights are an empty list. Opening needs none, while confirming and
  // making a folder stay barred once it is on view.
  await picker.press("End");
  expect(picker.button("打开").disabled).toBe(false);
  await picker.press("Enter");
  expect([picker.button("确认").disabled, picker.button("新建文件夹").disabled]).toEqual([true, true]);
  await picker.press("Enter");
  expect(picker.asked).toEqual([]);

  await picker.press("Backspace", "Backspace");
  expect(picker.names()).toEqual(["资料库"]);
  await picker.press("Home", "Enter");
  expect(picker.names()).toHaveLength(3);
});

test("a new folder stands first; a name that the server refuses can be typed again, and Esc ends only that", async () => {
  let refusals = 1;
  const picker = await openMove((method, args) => {
    if (!method.endsWith("createDirectory")) return undefined;
    // The count is compared before it drops: 1 > 0 refuses the first name, 0 > 0 lets the second
    // through.
    if (refusals-- > 0) throw -1;
    // The added 77 tells the server's row from the typed text, so the first name below proves that
    // the row comes from the reply.
    return storedRow(`${String(args[0])} 77`, { file_type: 1, file_id: "s_d77" });
  });
  picker.button("新建文件夹").click();
  await flushPromises();
  const field = () => document.querySelector<HTMLInputElement>(".fileListItemInput");
  expect(field()?.value).toBe("新建文件夹");
  await picker.press("Enter");
  // The dialog's own button bears the same text, so the last one in the document is taken, which
  // is the message's.
  [...document.querySelectorAll("button")].findLast((one) => one.textContent?.trim() === "确认")?.click();
  await flushPromises();
  expect(document.activeElement).toBe(field());
  await picker.press("Enter");
  expect(picker.names()[0]).toBe("新建文件夹 77");

  picker.button("新建文件夹").click();
  await flushPromises();
  await picker.press("Escape");
  expect([field(), picker.closed]).toEqual([null, []]);
  await picker.press("Escape");
  expect(picker.closed).toEqual([true]);
});

test("a document is added to the folder on view, unless it is gone", async () => {
  const asked: unknown[] = [];
  const props = { docId: "w2_1", getShareCode: async () => "code", jumpToTopId: "s", jumpToFolderId: "s_d2" };
  const picker = await openPicker(SaveFileToNimbraDialog, props, (method, args) => {
    // Each call is recorded before it may fail, so asked[1] below is the second attempt, the one
    // that goes through.
    if (method.endsWith("add2Drive") && asked.push(args) === 1) throw -9042;
  });
  picker.button("添加").click();
  await flushPromises();
  expect(document.body.textContent).toContain("文档已被删除");
  expect(picker.closed).toEqual([]);
  picker.button("添加").click();
  await flushPromises();
  expect(asked[1]).toEqual(["code", "w2_1", "s", "s_d2"]);
  expect(document.body.textContent).toContain("文档已添加到：Nimbra/s/s_d2");
  expect(picker.closed).toEqual([true]);
});

test("a file is taken by the keyboard, and only a file", async () => {
  const taken: string[][] = [];
  const confirmHandler = (files: readonly UIFileItem[]) => taken.push(files.map(({ name }) => name));
  const props = { from: "selectFile", selectType: "file", jumpToTopId: "s", confirmHandler };
  const picker = await openPicker(SaveFileToNimbraDialog, props);
  expect(picker.button("添加").disabled).toBe(true);
  await picker.press("ArrowDown", "ArrowDown", "Enter"); // into the folder
  await picker.press("ArrowDown", "Enter");
  expect([taken, picker.closed]).toEqual([[["a9.txt"]], [true]]);
});

test("a picker begins among the spaces when the one that was asked for is not the member's", async () => {
  const props = { docId: "d", getShareCode: async () => "", jumpToTopId: "gone", jumpToFolderId: "" };
  expect((await openPicker(SaveFileToNimbraDialog, props)).names()).toEqual(["资料库"]);
});

test("in the member's own space the folder for new documents stands first, in whatever window", async () => {
  const picker = await openMove((method) => (method.endsWith("getCorpSetting") ? { docDefaultPath: "s_d2" } : undefined));
  // The dialog has already opened the space with type 1. The type changes only in the store, so
  // the test goes back to the spaces and in again to have the space opened anew.
  const own = { ...picker.store.state.folder.spaceList[0]!, type: 2 };
  picker.store.commit("folder_setSpaceList", { spaceList: [own] });
  await picker.press("Backspace", "Home", "Enter");
  expect(picker.names()).toEqual(["s_d2", "s_d1", "s_d3"]);
});

test("who goes on to another space while a document is being added still hears that it failed", async () => {
  // The service is handed over before openPicker returns leavePlace, so the call goes through a
  // holder that is filled afterwards. That way the leaving falls between the click and the
  // failure.
  const leave = { now: (): void => {} };
  const props = { docId: "w2_1", getShareCode: async () => "code", jumpToTopId: "s", jumpToFolderId: "s_d2" };
  const picker = await openPicker(SaveFileToNimbraDialog, props, (method) => {
    if (!method.endsWith("add2Drive")) return undefined;
    leave.now();
    throw -9042;
  });
  leave.now = picker.leavePlace;
  picker.button("添加").click();
  await flushPromises();
  expect([document.body.textContent?.includes("文档已被删除"), picker.closed]).toEqual([true, []]);
});

/** The picker as the documents' window opens it for quick access. */
async function openPins(actions: Partial<FilesActions>, props: object = {}) {
  const taken: string[][] = [];
  const pinMode = { actions, fileOperationClick: () => {}, dialogHandleDrop: async () => true };
  const dbFileHandler = (files: readonly UIFileItem[]) => taken.push(files.map(({ id }) => id));
  const given = { from: "homeTopFile", selectType: "all", mutliSelect: true, jumpToTopId: "s", pinMode, dbFileHandler, ...props };
  const picker = await openPicker(SaveFileToNimbraDialog, given);
  const row = (name: string) => [...document.querySelectorAll("[role=option]")].find((one) => one.textContent?.trim() === name);
  return {
    ...picker,
    taken,
    row,
    pick: async (name: string, entry: string) => {
      row(name)?.dispatchEvent(new MouseEvent("contextmenu", { button: 2, bubbles: true, cancelable: true }));
      const find = () => [...document.querySelectorAll<HTMLElement>("[role=menuitem]")].find((one) => one.textContent === entry);
      // The menu may take longer than the flushed promises, so the entry is polled for; find runs
      // again for the click, to hit the element that is there by then.
      await expect.poll(find).toBeDefined();
      find()?.click();
      await flushPromises();
    },
  };
}

test("the menu deletes the row under the pointer, whatever is chosen, and that goes once the server has deleted it", async () => {
  const asked: unknown[] = [];
  const picker = await openPins({
    deleteMixinOperation: async ([file]) => {
      if (asked.push(file?.id) === 1) throw new Error("refused");
      return asked.length > 2; // then something keeps it
    },
  });
  await picker.press("ArrowDown");
  // Attempt 1 throws, attempt 2 gives false for 2 > 2, attempt 3 gives true. The names checked at
  // the start of each round show that neither of the first two took the row away.
  for (const _attempt of [1, 2, 3]) {
    expect(picker.names()).toEqual(["s_d1", "s_d2", "s_d3"]);
    await picker.pick("s_d2", "删除");
    expect(document.body.textContent).toContain("其他人也将无法访问"); // no shortcut, whoever has made it
    picker.button("删除").click();
    await flushPromises();
  }
  expect([asked, picker.names()]).toEqual([
    ["s_d2", "s_d2", "s_d2"],
    ["s_d1", "s_d3"],
  ]);
});

test("a folder gets no name that another one has", async () => {
  const asked: unknown[] = [];
  const picker = await openPins({
    checkFileLockedMixinOperation: async () => false,
    modifyMixinOperation: async (change) => void asked.push(change),
  });
  const type = async (name: string) => {
    // Setting value from a script fires no event, so input is sent by hand; the field is looked up
    // each time, for it may be another one after a message.
    const field = document.querySelector<HTMLInputElement>(".fileListItemInput")!;
    field.value = name;
    field.dispatchEvent(new Event("input"));
    await picker.press("Enter");
  };
  await picker.pick("s_d2", "重命名");
  // S_D1 differs from s_d1 in case alone and still counts as taken. It never gets to
  // modifyMixinOperation, so asked holds just the second name.
  await type("S_D1");
  expect(document.body.textContent).toContain("重命名失败");
  picker.button("确认").click();
  await flushPromises();
  await type("归档");
  expect(asked).toEqual([{ id: "s_d2", new_name: "归档" }]);
  expect(picker.names()).toEqual(["s_d1", "归档", "s_d3"]);
});

test("a whole space is taken by its button, a document by two clicks", async () => {
  const picker = await openPins({}, { jumpToTopId: "" });
  await picker.press("ArrowDown");
  picker.button("添加").click();
  await flushPromises();
  expect([picker.taken, picker.closed]).toEqual([[["s"]], [true]]);

  // The dialog is still mounted after its close was recorded. The row is added to the record after
  // the space was listed, so the list has to be left and opened again to show it.
  await picker.press("Enter");
  picker.folders["s"]?.push(storedRow("周报 9", { file_id: "s_w.9", file_type: 20 }));
  await picker.press("Backspace", "ArrowDown", "Enter");
  // A browser sends two clicks before dblclick. With several allowed, choose() puts a row in at
  // the first click and takes it out at the second, yet the double click has to take exactly this
  // one.
  for (const type of ["click", "click", "dblclick"]) picker.row("周报 9")?.dispatchEvent(new MouseEvent(type, { bubbles: true }));
  await flushPromises();
  expect(picker.taken[1]).toEqual(["s_w.9"]);
});
