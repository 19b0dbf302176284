/*
 * Opens the documents' window with given rows and works its menus as a member would, by right
 * clicks and by the texts of entries. openList mounts the window, waits for the rows and returns
 * helpers that read the page anew at each call. Calls that delete or copy are collected in
 * `asked`, messages to the main window in `toDrive`, so a test can compare what was drawn with
 * what was done.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import { createMemoryHistory } from "vue-router";
import type { FileRow } from "@/common/contract/fileRow";
import { SpaceType } from "@/common/wire/spaces";
import { storedRow } from "@/renderer/files/folder/folders.fixture";
import { FileType, OperationCodes } from "@/renderer/items/DriveConstants";
import { mine, space } from "@/renderer/pages/index/mainWindow.fixture";
import App from "@/renderer/pages/lettrio/App.vue";
import { createLettrioRouter } from "@/renderer/pages/lettrio/router";
import type { FakeService } from "@/renderer/platform/fakeService";
import { openTestPage } from "@/renderer/testPage.fixture";

/**
 * Granted for each file that is asked about, so an entry for rights or copying that is missing in
 * a test is missing because of the kind of file.
 */
const allowed = [OperationCodes.kOperation_ObjAuthInfo, OperationCodes.kOperation_SpaceObjCopy];
/**
 * The name also makes the doc_id: "1" becomes w2_1. The creator "5" is the member who is logged
 * in, so a document is the member's own unless `fields` says otherwise.
 */
const documentOf = (name: string, fields: Partial<FileRow> = {}) =>
  storedRow(name, { file_type: FileType.kEntryWordV2, doc_id: `w2_${name}`, space_id: "d.5.o", creater_vid: "5", ...fields });
/**
 * A path from the space down to the document: the last item is the place itself and the one before
 * it the parent, which is why the jump is expected with id e and parentId f.
 */
const wayTo = (folder: string) => ({
  pair_items: [
    { id: mine.space_id, name: "市场" },
    { id: "f", name: folder },
    { id: "e", name: "1" },
  ],
});

async function openList(rows: readonly FileRow[], answer: FakeService = () => undefined) {
  const asked: unknown[][] = [];
  const toDrive: unknown[][] = [];
  const getMainWindow = async () => ({ send: async (...message: unknown[]) => void toDrive.push(message) });
  const service: FakeService = (method, args) => {
    // The test's own answer goes first, so a call that it answers is not collected in `asked`.
    const own = answer(method, args);
    if (own !== undefined) return own;
    if (method.startsWith("RoomManager.getRoomList")) return [mine, space("d.5.o", { type: SpaceType.spaceDocOpen })];
    if (method.startsWith("FileListFetcher.")) return { fileList: rows, parentSegments: [], isWhole: true, ret: 0 };
    if (method === "FileAuthManager.getFileRoleInfo")
      return (args[0] as string[]).map((file_id) => ({ file_id, role_info_simple_json: { allow_operations: allowed } }));
    // Keeps the method's name without its service, followed by the arguments, and still leaves the
    // call unanswered.
    if (/delete|copyDoc/.test(method)) asked.push([method.split(".")[1], ...args]);
    return undefined;
  };
  const page = await openTestPage(App, {
    service,
    shell: { modules: { loginAccount: { corpId: "8", vid: "5" }, windowManager: { getMainWindow: getMainWindow as never } } },
    prepare: ({ app, platform }) => app.use(createLettrioRouter(platform.invoke.cancel, createMemoryHistory())),
  });
  // rightClick does nothing when its row is missing, so all rows must be drawn before a test gets
  // the page.
  await expect.poll(() => page.root.querySelectorAll("[data-name]").length).toBe(rows.length);
  const entries = () => [...document.querySelectorAll<HTMLElement>(".nb_contextMenu [role=menuitem]")];
  return {
    ...page,
    asked,
    toDrive,
    rightClick: (name: string): void => {
      const row = page.root.querySelector(`[data-name][title="${name}"]`);
      // The three events of a real right click, in their order: the row may choose itself on the
      // first and open the menu on the last.
      for (const type of ["mousedown", "mouseup", "contextmenu"])
        row?.dispatchEvent(new MouseEvent(type, { button: 2, bubbles: true, cancelable: true }));
    },
    texts: () => entries().map((entry) => entry.textContent?.trim()),
    pick: async (text: string): Promise<void> => {
      // Entries of the menu come before buttons. With "删除" the first pick takes the entry, and the
      // second, once the menu is gone, the button of the question.
      const found = [...entries(), ...document.querySelectorAll("button")];
      found.find((one) => one.textContent?.trim() === text)?.click();
      await flushPromises();
    },
  };
}

test("a document's menu leads to its places in the drive, and never to those of the one clicked before", async () => {
  const theirs = { creater_vid: "6" };
  // Holds the answers by document, so that the test decides which comes first.
  const answers = new Map<unknown, (places: object) => void>();
  const { rightClick, texts, pick, toDrive } = await openList(
    [documentOf("1", theirs), documentOf("2", theirs)],
    (method, [id]) =>
      method === "FileManager.getDocPathInDrive" ? new Promise((resolve) => answers.set(id, resolve)) : undefined,
  );
  rightClick("1");
  await expect.poll(texts).toContain("添加到Nimbra");
  rightClick("2");
  await expect.poll(() => answers.size).toBe(2);
  // The late answer belongs to document 1. Were it used for the open menu of document 2, its two
  // places would turn "添加到Nimbra" into "在Nimbra中查看".
  answers.get("w2_1")?.({ doc_path_list: { items: [wayTo("a"), wayTo("b")] } });
  await flushPromises();
  await expect.poll(texts).toContain("添加到Nimbra");
  // A single place makes an entry that jumps at once, without a list of places below it.
  answers.get("w2_2")?.({ doc_path_list: { items: [wayTo("a")] } });
  await expect.poll(texts).toContain("在Nimbra中查看");
  expect(texts()).toEqual(expect.arrayContaining(["打开", "转发", "获取分享链接", "权限管理", "创建副本", "删除"]));
  await pick("在Nimbra中查看");
  await expect.poll(() => toDrive).toMatchObject([["jumpToFilePosByOtherWindow", { id: "e", parentId: "f" }]]);
});

test.each([
  { of: "5", question: "其他人也将无法访问" },
  { of: "6", question: "确认从最近浏览中删除此文档？" },
])("before a document of member $of goes, the member hears what that means", async ({ of, question }) => {
  const { rightClick, texts, pick, asked } = await openList([documentOf("1", { creater_vid: of })]);
  rightClick("1");
  await expect.poll(texts).toContain("删除");
  await pick("删除");
  expect(document.body.textContent).toContain(question);
  // Nothing may reach the service before the member has confirmed.
  expect(asked).toEqual([]);
  await pick("删除");
  await expect.poll(() => asked).toEqual([["delete", [1], "8"]]);
});

test("a form has a link to fill it in, and neither rights nor a place in the drive", async () => {
  const { rightClick, texts } = await openList([documentOf("1", { file_type: FileType.kEntryCollectTable })]);
  rightClick("1");
  // The whole menu is compared, so an entry too many fails as well. The service does allow
  // managing rights here; the kind of file is what keeps that entry out.
  await expect.poll(texts).toEqual(["打开", "转发", "获取填写链接", "添加到快速访问", "复制为新收集表", "删除"]);
});

test("what is pinned stands above the list, with a menu that means it alone", async () => {
  const saved: unknown[] = [];
  const { root, rightClick, texts, pick } = await openList([documentOf("1"), documentOf("2")], (method, [pins]) => {
    // The same document 2 as in the list, stored as a pin with a file_id of its own.
    if (method === "TopFileManager.getTopFileList") return [documentOf("2", { file_id: "d.5.o_w.2" })];
    if (method === "ShareManager.getShareUrlByFileId") return { share_url: "https://drive.test/s?k=1" };
    return method === "TopFileManager.setTopFileList" ? saved.push(pins) : undefined;
  });
  const pinned = () => [...root.querySelectorAll<HTMLElement>(".lettrio_pins li > button")];
  expect(pinned().map(({ title }) => title)).toEqual(["2"]);
  rightClick("1"); // and leaves it chosen
  await expect.poll(texts).toContain("添加到快速访问");
  pinned()[0]?.dispatchEvent(new MouseEvent("contextmenu", { button: 2, bubbles: true, cancelable: true }));
  await expect.poll(texts).toContain("从快速访问移除");
  // Document 1 is still chosen in the list and not pinned; its entry here would mean that the menu
  // looks at the list's choice.
  expect(texts()).not.toContain("添加到快速访问");
  await pick("获取分享链接");
  await expect.poll(() => document.querySelector(".nb_notes")?.textContent).toContain("已复制分享链接"); // not at the row of the list
  pinned()[0]?.dispatchEvent(new MouseEvent("contextmenu", { button: 2, bubbles: true, cancelable: true }));
  await expect.poll(texts).toContain("从快速访问移除");
  await pick("从快速访问移除");
  // One save with an empty list, and no pin left on the page.
  await expect.poll(() => [saved, pinned()]).toEqual([[[]], []]);
});
