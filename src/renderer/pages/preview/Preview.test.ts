/*
 * Drives the whole Preview page over a fake service and shell, from a folder whose rows the test
 * can replace. `openPreview` puts the file on view into the store, answers the page's questions
 * and returns helpers that press keys, change the folder and read the title and the list. A test's
 * own `answer` is asked first, and the common answers fill in where it gives undefined. Keys and
 * changes flush pending promises before they return, but work that takes longer has to be polled
 * for. `asked` holds only the requests for pages of the list.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import type { FileRow } from "@/common/contract/fileRow";
import { firstFocusView, type FocusView } from "@/common/store/modules/folder";
import { OperationCodes } from "@/renderer/items/DriveConstants";
import { fileOf } from "@/renderer/files/operations/operations.fixture";
import { storedRow } from "@/renderer/files/folder/folders.fixture";
import Preview from "@/renderer/pages/preview/Preview.vue";
import type { FakeShell } from "@/renderer/platform/fakeBridge";
import type { FakeService } from "@/renderer/platform/fakeService";
import { openTestPage } from "@/renderer/testPage.fixture";

const everything = Object.values(OperationCodes);
const rowOf = (name: string): FileRow => storedRow(name, { space_id: "s", father_id: "s_d1" });

/** The system has programs for these, and goes by the content of others. */
const knownTypes: FakeShell = {
  modules: {
    windowsPlatformApi: { getFileTypeOpenList: async (suffix) => (/^(zip|html|xslt)$/i.test(suffix) ? ["Program"] : []) },
  },
};

async function openPreview(
  names: readonly string[],
  shown: string,
  answer: FakeService = () => undefined,
  type: FocusView["type"] = "normalSpace",
  shell: FakeShell = {},
  curPreviewFrom: "nimbra" | "halyx" = "nimbra",
) {
  // Held in an object so that `change` can swap the rows while the service goes on reading the
  // current ones.
  const rows = { value: names.map(rowOf) };
  const normalSpace = { curSpaceId: "s", previewParentId: "s_d1", previewFileId: "", curSpaceSortType: "ModifyTime|down" };
  const asked: unknown[][] = [];
  const page = await openTestPage(Preview, {
    shell,
    prepare: ({ store }) =>
      store.commit("file_updatePreviewContext", {
        curPreviewType: type,
        curPreviewFrom,
        curPreviewFile: fileOf(shown),
        curFocusView: { ...firstFocusView, type, normalSpace },
        globalSearchKeyword: "",
        searchFolderId: "",
        searchRoomId: "",
        searchContactVid: "",
      }),
    async service(method, args) {
      // Awaited, so a test can hold an answer back with a promise. A 0 or an empty list counts as
      // an answer; only undefined falls through to the common ones.
      const own = await answer(method, args);
      if (own !== undefined) return own;
      if (method === "FileAuthManager.getFileAuthSetting")
        return { share_auth: {}, role_info: { role: { auth: 2 }, allow_operations: everything } };
      if (method === "FileAuthManager.getFileRoleInfo")
        return (args[0] as string[]).map((file_id) => ({ file_id, role_info_simple_json: { allow_operations: everything } }));
      if (method.endsWith("listFileRemoteIdByParentIdAndCondition")) return rows.value.map(({ file_id }) => file_id);
      if (method.endsWith("AndFilterType")) {
        // Copied before slicing, so the tests can check which offsets and sizes the page has asked
        // for.
        asked.push([...args]);
        const [, , offset, size] = args as [string, string, number, number];
        return { fileList: rows.value.slice(offset, offset + size) };
      }
      return method.endsWith("getRecentFiles") ? rows.value : undefined;
    },
  });
  await flushPromises();
  return {
    ...page,
    asked,
    title: () => page.root.querySelector("h1")?.textContent?.trim(),
    listed: () => Array.from(page.root.querySelectorAll("[role=option]"), ({ textContent }) => textContent?.trim()),
    press: async (key: string) => {
      // Sent from the body and bubbling, so that listeners on the document or the window hear it
      // as they would a real key.
      document.body.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
      await flushPromises();
    },
    change: async (left: readonly string[]) => {
      // The rows are replaced before the event goes out, since the page reads the folder again on
      // hearing it. Each call makes new records, even for names that stay.
      rows.value = left.map(rowOf);
      page.platform.Sse.emit("folders_changed", { folderIds: ["s_d1"], movedIds: [] });
      await flushPromises();
    },
  };
}

test("the keys go from picture to picture and end at the last one; a file that goes leaves its place to the one before it", async () => {
  const { title, press, change, asked, listed } = await openPreview(["a1.png", "b2.txt", "c3.png", "d4.png"], "a1.png");
  expect(asked[0]).toEqual(["s", "s_d1", 0, 200, 3, false]);
  const seen = [];
  for (const key of ["ArrowRight", "ArrowDown", "ArrowRight", "ArrowLeft"]) {
    await press(key);
    seen.push(title());
  }
  // Right skips the text file to c3, Down goes on to d4, the next Right has nowhere to go, and
  // Left returns to c3.
  expect(seen).toEqual(["c3.png", "d4.png", "d4.png", "c3.png"]);
  await change(["a1.png", "b2.txt", "d4.png"]);
  // c3 was on view and is gone, so its place goes to b2, the row before it, although that is no
  // picture.
  expect(title()).toBe("b2.txt");
  await change(["d4.png"]);
  // Neither b2 nor a row before it is left, so the one that remains is shown.
  expect(title()).toBe("d4.png");
  await change([]);
  expect([title(), listed()]).toEqual([undefined, []]);
});

test("Esc closes the panel at the side first, and then the window", async () => {
  const { root, bridge, press } = await openPreview(["a1.png"], "a1.png");
  // Two facts in one pair: whether the side panel is open, and whether the window has been told to
  // close. Comparing both shows that one Esc does only one of the two.
  const seen = (): readonly unknown[] => [
    root.querySelector(".nb_preview_panel") !== null,
    bridge.sent.some(([name, command]) => name === "CommonWindowController.invoke" && command === "closeWindow"),
  ];
  root.querySelector<HTMLElement>("[aria-label=更多]")?.click();
  await flushPromises();
  [...document.querySelectorAll<HTMLElement>("[role=menuitem]")].find((one) => one.textContent?.includes("历史记录"))?.click();
  await expect.poll(seen).toEqual([true, false]);
  await press("Escape");
  expect(seen()).toEqual([false, false]);
  await press("Escape");
  expect(seen()).toEqual([false, true]);
});

test("the list is read as far as it takes: down to the file on view, and on to the next picture", async () => {
  const texts = Array.from({ length: 900 }, (_, at) => `${at + 10}.txt`);
  const names = ["a1.png", ...texts.slice(0, 300), "b2.png", ...texts.slice(300), "c3.png"];
  const { asked, press, title } = await openPreview(names, "b2.png");
  const pages = (): unknown[] => asked.map(([, , offset, size]) => [offset, size]);
  // b2 stands at index 301, behind a1 and 300 texts, so the first request covers two pages of 200
  // at once.
  expect(pages()).toEqual([[0, 400]]);
  await press("ArrowRight");
  await expect.poll(title).toBe("c3.png");
  // c3 stands at index 902. The search for the next picture reads on by 200 until the page from
  // 800 holds it, and rows already read are not asked for again.
  expect(pages()).toEqual([[0, 400], [400, 200], [600, 200], [800, 200]]); // prettier-ignore
});

test("the window that is asked for a file further down the same folder finds its neighbours", async () => {
  const names = ["a1.png", ...Array.from({ length: 900 }, (_, at) => `${at + 10}.txt`), "b2.png", "c3.png"];
  const { press, title, store } = await openPreview(names, "a1.png");
  // The window is reused: only the file in the store changes, from index 0 to index 902 of the
  // same folder. Stepping left must then find b2 at 901, which the first page did not reach.
  store.commit("file_updatePreviewContext", { ...store.state.file, curPreviewFile: fileOf("c3.png") });
  await flushPromises();
  await press("ArrowLeft");
  await expect.poll(title).toBe("b2.png");
});

test("a program starts for the file that the window was opened for, and for none that somebody steps past", async () => {
  const started: unknown[] = [];
  const answer: FakeService = (method, args) => {
    if (method === "MissionManager.add") started.push(args[0]);
    if (method.endsWith("getFileCheckVirus")) return 0;
    return method === "MissionManager.add" ? [1] : undefined;
  };
  const { root, title } = await openPreview(["a1.zip", "b2.zip"], "a1.zip", answer, "normalSpace", knownTypes);
  await expect.poll(() => started).toHaveLength(1);
  // Steps to the second archive and back to the first. Neither visit may start a program, not even
  // the return to the file that had one started.
  for (const at of [1, 0]) {
    root.querySelectorAll<HTMLElement>("[role=option]")[at]?.click();
    await flushPromises();
  }
  expect([title(), root.textContent?.includes("该文件暂不支持预览")]).toEqual(["a1.zip", true]);
  expect(started).toHaveLength(1);
});

// The first two have a program in `knownTypes`, and so has the archive, yet none may start by
// itself. The capitals in the first name check that the rule does not hang on the case of the
// suffix.
test.each([
  { name: "a1.HTML", why: "a browser runs it" },
  { name: "a1.xslt", why: "a browser runs it" },
  { name: "a1", why: "the system goes by the content" },
  { name: "a1.dat", why: "the system goes by the content" },
  { name: "a1.zip", why: "the link to it is another's", from: "halyx" as const },
])("a program starts for $name when the member asks for that, not when they only look: $why", async ({ name, from }) => {
  const started: unknown[] = [];
  const note: FakeService = (method) => {
    if (method === "MissionManager.add") started.push(method);
    return method.endsWith("getFileCheckVirus") ? 0 : undefined;
  };
  // Where a case has no `from`, undefined is passed and the default "nimbra" applies.
  const { root, bridge } = await openPreview([name], name, note, "normalSpace", knownTypes, from);
  await expect.poll(() => root.textContent).toContain("该文件暂不支持预览");
  // Lets a start that is still on its way happen before the list is found empty.
  await flushPromises();
  expect(started).toEqual([]);
  root.querySelector<HTMLElement>(".nb_previewEmpty button")?.click();
  expect(bridge.sent).toContainEqual(["windowManager.getMainWindow", true]); // which opens it
});

test("a picture that did not come can be asked for again, and no program starts for it", async () => {
  let isOffline = true;
  // Reads the flag at each call, so the same function fails at first and succeeds once the flag is
  // turned.
  const find = async (): Promise<string> => {
    if (isOffline) throw new Error("offline");
    return "/a1.png";
  };
  const modules = { PreviewImageDownloader: { downloadImage: find, getContentAddress: find } };
  const started: unknown[] = [];
  const note: FakeService = (method, args) => {
    if (method === "MissionManager.add") started.push(args);
  };
  const { root } = await openPreview(["a1.png"], "a1.png", note, "normalSpace", { modules });
  await expect.poll(() => root.querySelector(".nb_preview_area")?.textContent).toContain("预览加载异常，");
  isOffline = false;
  root.querySelector<HTMLElement>(".nb_previewFailure p > button")?.click();
  await expect.poll(() => root.querySelector(".nb_previewImage")).not.toBeNull();
  expect([root.querySelector(".nb_previewFailure"), started]).toEqual([null, []]);
});

test("a picture is loaded once, whatever changes in its record, and only pictures have buttons to the next one", async () => {
  const loaded: unknown[] = [];
  // `push` returns the new length, so the first load gives /a1.png and a second would give another
  // address.
  const find = async (file: unknown): Promise<string> => `/a${loaded.push(file)}.png`;
  const modules = { PreviewImageDownloader: { downloadImage: find, getContentAddress: find } };
  const page = await openPreview(["a1.png", "b2.mkv"], "a1.png", undefined, "normalSpace", { modules });
  const hasButtons = (): boolean => page.root.querySelector("[aria-label=下一个]") !== null;
  await expect.poll(() => loaded).toHaveLength(1);
  // The names are the same but the records are new objects, so a page that compared records would
  // load the picture again.
  await page.change(["a1.png", "b2.mkv"]); // in new records
  expect([loaded.length, hasButtons()]).toEqual([1, true]);
  page.root.querySelectorAll<HTMLElement>("[role=option]")[1]?.click();
  await flushPromises();
  expect([page.title(), hasButtons()]).toEqual(["b2.mkv", false]);
});

test("nothing shows before its watermark is known, and while the server is silent it has one", async () => {
  let answer = (_setting: object): void => {};
  // The setting stays unanswered until the test calls `answer`, which stands for the silent
  // server.
  const { root } = await openPreview(["a1.png"], "a1.png", (method) =>
    method.endsWith("getFileAuthSetting") ? new Promise((resolve) => (answer = resolve)) : undefined,
  );
  const seen = (): readonly boolean[] =>
    [".nb_previewImage", ".nb_previewWaterMark"].map((part) => root.querySelector(part) !== null);
  expect(seen()).toEqual([false, false]);
  // The picture appears although no answer has come, and until one does it carries the watermark.
  await expect.poll(seen).toEqual([true, true]);
  answer({ share_auth: {}, role_info: { role: { auth: 2 }, allow_operations: everything } });
  // This setting allows every operation, and the watermark goes while the picture stays.
  await expect.poll(seen).toEqual([true, false]);
});

test("among the recent files the one that is looked at becomes the latest, and stays where it was", async () => {
  const names = ["a1.png", "b2.png", "c3.png"];
  // Earlier names get later times: 9, 8 and 7 for three files, so the order of the names is that
  // of the latest use.
  const recent = (order: readonly string[]) => order.map((name, at) => ({ ...rowOf(name), recentOperateTime: 9 - at }));
  let rows = recent(names);
  const { press, title, listed, platform } = await openPreview(
    names,
    "a1.png",
    (method) => (method.endsWith("getRecentFiles") ? rows : undefined),
    "recent",
  );
  await press("ArrowRight");
  // Set here and not through `change`, whose rows are not reached when the test answers
  // getRecentFiles itself.
  rows = recent(["b2.png", "a1.png", "c3.png"]);
  platform.Sse.emit("folders_changed", { folderIds: ["s_d1"], movedIds: [] });
  await flushPromises();
  await press("ArrowRight");
  // Had the list taken the server's new order, the step after b2 would have led to a1 and not to
  // c3.
  expect([title(), listed()]).toEqual(["c3.png", names]);
});
