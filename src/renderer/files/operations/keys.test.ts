/*
 * Follows a key or a menu entry through to its effects: which services are asked, what the page
 * says and what is left in the store. `openOperations` sets up a page whose services answer
 * through `answer`, and a thrown number there plays the server's refusal. Tests read the calls
 * from `asked` or `methods()` and the messages from the text of the document. Many start an
 * operation without awaiting it, because it stops at a question that `press` has to answer first.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import { TransformSubState } from "@/common/constants/fileItem";
import { storedRow } from "@/renderer/files/folder/folders.fixture";
import { fileOf, openOperations, withCopy } from "@/renderer/files/operations/operations.fixture";

const { DownloadFail, UploadFail } = TransformSubState;
const text = (): string | null => document.body.textContent;

test("a retry sends up and fetches what has failed, each in its direction", async () => {
  // The third file has not failed. It must turn up in none of the calls below, although the retry
  // is given all three.
  const files = [
    fileOf("1.txt", { transformSubState: UploadFail }),
    fileOf("2.txt", { transformSubState: DownloadFail }),
    fileOf("3.txt"),
  ];
  const { page, asked } = await openOperations(files, {
    answer: (method) => (method === "MissionManager.add" ? [2] : undefined),
  });
  page.commands.fileOperationClick("restart", files);
  await flushPromises();
  // Only the method and its first argument are compared, but the order counts: the download has to
  // be added before it is started.
  expect(asked.map(([method, ids]) => [method, ids])).toEqual([
    ["FileOperationManager.uploadByFileItemIds", [1]],
    ["MissionManager.add", [2]],
    ["MissionManager.start", [2]],
  ]);
});

test("copies leave this machine unless another program holds one", async () => {
  const files = [fileOf("1.txt", withCopy)];
  // Read anew at each check, so the same page can be refused first and succeed later.
  let isLocked = true;
  const { page, methods } = await openOperations(files, {
    answer: (method) => (method === "MoveCompat.checkFileItemListLocked" ? isLocked : undefined),
  });
  // Selected beforehand, so that the last expectation can show that a successful removal drops the
  // selection.
  page.selection.selectFilesSimple(files);
  page.commands.fileOperationClick("stopSync", files);
  await flushPromises();
  // The lock has to stop the operation before the service is called; a message alone wouldn't do.
  expect(methods()).not.toContain("stopSyncFileItem");

  isLocked = false;
  page.commands.fileOperationClick("stopSync", files);
  await flushPromises();
  expect(methods()).toContain("stopSyncFileItem");
  expect(page.selection.checkHasFileSelected()).toBe(false);
});

test("a paste that comes right after a copy takes that, and not what was copied before", async () => {
  const files = [fileOf("1.txt"), fileOf("2.txt")];
  const { page, keyboard, onView, asked } = await openOperations(files, {
    async answer(method, [ids]) {
      // Only the check for the second file is slow. The 50 ms keep its copy unfinished while the
      // paste begins.
      const isRightToCopy = method === "FileAuthManager.getFileRoleInfo" && String(ids) === "id-2.txt";
      if (isRightToCopy) await new Promise((resolve) => setTimeout(resolve, 50));
    },
  });
  // Collects the ids from each copy sent to the server, so a second, unwanted copy would show as
  // well.
  const copies = () => asked.flatMap(([method, ids]) => (method === "FileOperationManager.copy" ? [ids] : []));
  page.selection.selectSingleFile(files[0]!);
  // Awaited, so 1.txt really is the older copy that a hasty paste could pick up.
  await keyboard.copyByKeyBoard();
  page.selection.selectSingleFile(files[1]!);
  onView.folderId = "s_d2";
  // Not awaited: the paste has to overlap with this copy. If it didn't wait for the copy,
  // "id-1.txt" would arrive instead of "id-2.txt".
  void keyboard.copyByKeyBoard();
  await keyboard.pasteByKeyBoard();
  expect(copies()).toEqual([["id-2.txt"]]);
});

// The last two cases give the same message by different ways: in one the store knows that there is
// no network, in the other it believes to be online and the request for the rights fails with
// -5004. Neither may be reported as a missing right.
test.each([
  { when: "the folder is closed", says: "当前无权限执行在该目录下执行粘贴操作" },
  { when: "there is no network", onLine: false, says: "当前网络不可用，请检查网络" },
  { when: "the server can't be reached", failure: -5004, says: "当前网络不可用，请检查网络" },
])("a paste that can't be allowed names the reason: $when", async ({ onLine = true, failure, says }) => {
  const { keyboard, store } = await openOperations([], {
    allowed: [],
    // A case without `failure` gets undefined here, so the empty `allowed` alone decides it.
    answer(method) {
      if (failure && method === "FileAuthManager.getFileRoleInfo") throw failure;
    },
  });
  store.commit("status_update", { onLine });
  await keyboard.pasteByKeyBoard();
  expect(text()).toContain(says);
});

test.each(["rename", "delete", "move"])("what is not allowed is said, not only left undone: %s", async (key) => {
  const { page, asked } = await openOperations([], { allowed: [] });
  page.commands.fileOperationClick(key, [fileOf("1.txt")]);
  await flushPromises();
  expect(text()).toContain("当前权限不可执行此操作");
  // The refusal comes before any request is recorded, so nothing has been changed by halves.
  expect(asked).toEqual([]);
});

// A single file is named in the question, several are only counted.
test.each([
  { names: ["合同.txt"], says: "确认删除“合同.txt”？" },
  { names: ["1.txt", "2.txt"], says: "确认删除 2 个项目？" },
])("the question before a deletion tells what is meant: $names", async ({ names, says }) => {
  const { page } = await openOperations([]);
  page.commands.fileOperationClick(
    "delete",
    names.map((name) => fileOf(name)),
  );
  await flushPromises();
  expect(text()).toContain(says);
  // Checks the button that confirms: it is the red one and carries the name of the deed.
  expect(document.querySelector(".nb_messageBox .nb_btn_Red")?.textContent?.trim()).toBe("删除");
});

test("the question before a deletion tells that the recycle bin won't have the latest changes, also those made while it was open", async () => {
  // Each `sendEdits` is answered with the value at that moment, so edits can fail to go up while
  // the question is already open.
  let areSent = true;
  const answer = (method: string) => (method === "FileManager.sendEdits" ? areSent : undefined);
  const { page, press, methods } = await openOperations([], { answer });
  const loss = "最新的修改尚未上传，删除后无法从回收站找回";
  page.commands.fileOperationClick("delete", [fileOf("1.txt")]);
  await flushPromises();
  // All edits have gone up so far, so the first question must not warn of a loss.
  expect(text()).not.toContain(loss);
  areSent = false;
  // Confirms a question that didn't mention the loss. The edits are checked again at this point,
  // and the member is asked anew instead of the file being deleted.
  press("删除");
  await expect.poll(text).toContain(loss);
  // The first consent doesn't count for the loss it did not mention.
  expect(methods()).not.toContain("delete");
  press("取消");
});

test("keys that are pressed again before the question has come ask it once", async () => {
  // A file of the same name already lies in the target folder, which makes the paste ask before it
  // goes on.
  const there = [storedRow("9.txt", { name: "1.txt", father_id: "s_d2" })];
  const { page, press, methods } = await openOperations([fileOf("1.txt")], {
    answer: (method) => (method === "FileManager.getNamesakes" ? there : undefined),
  });
  const files = [fileOf("1.txt", { relativeIds: "s_d1" })];
  // Started three times in a row without waiting, as by a key pressed repeatedly, before any
  // question can be on the screen.
  for (let times = 0; times < 3; times++)
    void page.actions.pasteOrMoveFile({ id: ["id-1.txt"], file: files, dest_id: "s_d2", spaceId: "s" }, true);
  await expect.poll(() => document.querySelectorAll("[role=dialog]")).toHaveLength(1);
  // Refusing ends the paste; the last expectation shows that no copy was sent for it.
  press("取消");
  await flushPromises();
  for (let times = 0; times < 3; times++) page.commands.fileOperationClick("delete", files);
  await flushPromises();
  expect(document.querySelectorAll(".nb_messageBox")).toHaveLength(1);
  press("删除");
  await flushPromises();
  // One deletion for three requests, and no copy from the cancelled paste.
  expect(methods().filter((name) => name === "delete" || name === "copy")).toEqual(["delete"]);
});

test("neither the box for a new name nor the question before a deletion waits for a slow server", async () => {
  const { page, showRenameInput } = await openOperations([], {
    stored: [],
    // This promise never settles. Anything that waits for the rights would therefore hang, and the
    // test would fail at the limit of one second below.
    answer: (method) => (method === "FileAuthManager.getFileRoleInfo" ? new Promise(() => {}) : undefined),
  });
  for (const key of ["rename", "delete"]) page.commands.fileOperationClick(key, [fileOf("1.txt")]);
  await expect.poll(text, { timeout: 1_000 }).toContain("确认删除“1.txt”？");
  // The question before the deletion has come by now, so the rename, which was started first, must
  // have shown its box too, and only once.
  expect(showRenameInput).toHaveBeenCalledOnce();
});

test("a new file that never went up can be deleted without the server", async () => {
  const file = fileOf("1.txt", { file_id: "", transformSubState: UploadFail });
  const { page, press, methods } = await openOperations([file], {
    // Asking for the rights fails as it does without a connection. The deletion has to go through
    // all the same, as the server knows nothing of this file.
    answer(method) {
      if (method === "FileAuthManager.getFileRoleInfo") throw -5004;
    },
  });
  page.commands.fileOperationClick("delete", [file]);
  await flushPromises();
  press("删除");
  await flushPromises();
  expect(methods()).toContain("delete");
});

test("the file hub is given up when it has moved, not before", async () => {
  const hub = fileOf("1", { file_id: "s_hub", file_type: 1 });
  // Lets the same request fail first and succeed afterwards.
  let isRefused = true;
  const { page, store } = await openOperations([hub], {
    answer(method) {
      if (method === "FileOperationManager.move" && isRefused) throw -9073;
    },
  });
  // The store has to know the hub before the move, else there would be nothing to give up.
  store.commit("folder_updateFileHubInfo", { path: "s_hub" });
  const request = { id: ["s_hub"], file: [hub], dest_id: "s_d2", spaceId: "s" };
  await page.actions.pasteOrMoveFile(request);
  expect(text()).toContain("移动失败，所选文件夹下包含无权限操作的内容");
  // A refused move leaves the hub where it was, so the store must still point to it.
  expect(store.state.folder.filehubPath).toBe("s_hub");
  isRefused = false;
  await page.actions.pasteOrMoveFile(request);
  expect(store.state.folder.filehubPath).toBe("");
});

// Only -9073 makes the page load the file again; after -9010 nothing is reloaded.
test.each([
  { ret: -9010, says: "删除失败，请重试", reloaded: [] },
  { ret: -9073, says: "所选文件夹下包含无权限操作的内容", reloaded: ["id-1.txt"] },
])("a failed deletion is told once: $ret", async ({ ret, says, reloaded }) => {
  const file = fileOf("1.txt");
  const { page, press } = await openOperations([file], {
    answer(method) {
      if (method === "FileOperationManager.delete") throw ret;
    },
  });
  // Records the reloads, not the requests: the stub below replaces the page's own `reloadFilelist`
  // and notes the id it is given.
  const asked: unknown[] = [];
  Object.assign(page.view, { reloadFilelist: async (id: string) => void asked.push(id) });
  page.commands.fileOperationClick("delete", [file]);
  await flushPromises();
  press("删除");
  await flushPromises();
  // Two parts mean that the word for failure stands exactly once in the whole document. A second
  // message for the same failure would make three.
  expect(text()?.split("失败")).toHaveLength(2);
  expect(text()).toContain(says);
  expect(asked).toEqual(reloaded);
});
