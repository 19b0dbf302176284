/*
 * Tests copying, cutting, pasting, moving and deleting by what reaches the server, the system's
 * clipboard and the store. Two records have to agree for a paste: the files the store remembers as
 * copied or cut, and what the clipboard holds at that moment, given here by `pasted` or by a
 * mocked `readClipboard`. `drive` answers the questions about paths in most tests, and a test that
 * needs a failure wraps it and passes the rest on. The requests are compared with all their
 * arguments, through `sentTo`.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test, vi } from "vitest";
import { FILE_CHANGE } from "@/renderer/files/folder/fileChange";
import { useFileObserver } from "@/renderer/files/folder/FileObserver";
import { storedRow } from "@/renderer/files/folder/folders.fixture";
import { fileOf, openOperations, withCopy } from "@/renderer/files/operations/operations.fixture";
import type { FakeService } from "@/renderer/platform/fakeService";

/** The folder "s_d3" lies in "s_d2", and that at the top of the space. */
const path = ["s", "s_d2", "s_d3"].map((folderid) => ({ topId: "s", folderid, name: folderid }));
/**
 * The parents run from the top down to the folder itself: for "s_d2" the index is 1, so the slice
 * gives "s" and "s_d2". An id that isn't in `path` has index -1 and gives an empty list.
 */
const drive: FakeService = (method, [id]) => {
  if (method === "FileManager.getAllParentSegments") return path.slice(0, path.findIndex(({ folderid }) => folderid === id) + 1);
  // Local paths follow from the ids, so "id-1.txt" lies at "/drive/id-1.txt". Tests put the same
  // paths into `pasted` to make the clipboard match.
  if (method === "FileManager.getLocalPaths") return (id as string[]).map((one) => `/drive/${one}`);
  return undefined;
};
/**
 * Keeps the arguments and drops the name of the method. An empty result means that the method was
 * never asked.
 */
const sentTo = (asked: ReadonlyArray<readonly unknown[]>, method: string): unknown[] =>
  asked.filter(([name]) => name === `FileOperationManager.${method}`).map(([, ...args]) => args);

test("what was copied here is copied by the server, and can be pasted again until it is deleted", async () => {
  const [a, b] = [fileOf("1.txt", withCopy), fileOf("2.txt", withCopy)];
  // The clipboard returns the very paths that the copy puts there, and a link beside them, which
  // must not keep the files from being recognised.
  const { page, asked, bridge, onView, store } = await openOperations([a, b], {
    answer: drive,
    pasted: ["/drive/id-1.txt", "/drive/id-2.txt", "tknimbra://x"],
  });
  await page.actions.copyMixinOperation([a, b]);
  // Each record begins with the channel, so index 1 holds the first argument, the paths, and index
  // 3 the third.
  const put = bridge.sent.find(([channel]) => channel.endsWith("copyFileListToClipBoardMultiType"));
  expect([put?.[1], put?.[3]]).toEqual([["/drive/id-1.txt", "/drive/id-2.txt"], "nimbraCardUrl"]);
  onView.folderId = "s_d2";
  await page.actions.pasteMixinOperation();
  await page.actions.pasteMixinOperation();
  const copy = [["id-1.txt", "id-2.txt"], "8", "s_d2", "s"];
  // Two equal requests: the first paste doesn't use up what was copied.
  expect(sentTo(asked, "copy")).toEqual([copy, copy]);

  await page.actions.deleteMixinOperation([a]);
  // Only the deleted file leaves the list; the other can still be pasted.
  expect(store.state.folder).toMatchObject({ copyFileIdList: ["id-2.txt"], copyFileList: [{ name: "2.txt" }] });
  // The clipboard still named the path of the deleted file, so it is overwritten with a marker.
  expect(bridge.sent).toContainEqual(["windowsPlatformApi.copyFileListToClipBoard", ["Nimbra:Empty"]]);
});

test("a deletion leaves alone what another program has copied, and one that fails also what was copied here", async () => {
  const file = fileOf("1.txt", withCopy);
  // The first deletion is refused, the second goes through, on the same page and with the same
  // copied file.
  let isRefused = true;
  const { page, bridge, store } = await openOperations([file], {
    answer(method, args) {
      if (isRefused && method === "FileOperationManager.delete") throw -1;
      return drive(method, args);
    },
    pasted: ["/home/a.txt"],
  });
  await page.actions.copyMixinOperation([file]);
  await expect(page.actions.deleteMixinOperation([file])).rejects.toThrow();
  // The file still exists after the failure, so it has to stay among the copied ones.
  expect(store.state.folder.copyFileIdList).toEqual([file.id]);
  isRefused = false;
  await page.actions.deleteMixinOperation([file]);
  expect(store.state.folder.copyFileIdList).toEqual([]);
  // The clipboard holds "/home/a.txt" from another program. The store forgets the deleted file,
  // but the clipboard must not be overwritten.
  expect(bridge.sent.filter(([channel]) => channel.endsWith(".copyFileListToClipBoard"))).toEqual([]);
});

test("a text that another program has copied since counts: nothing is pasted, and nothing is offered", async () => {
  const file = fileOf("1.txt");
  const { page, platform, methods } = await openOperations([file], { answer: drive });
  await page.actions.copyMixinOperation([file]);
  // Makes sure that the copy counted at first; otherwise the false at the end would prove nothing.
  expect(await page.actions.hasCopiedFiles()).toBe(true);
  // Only the clipboard changes. The store still remembers the copied file, so this shows that the
  // clipboard has the last word.
  vi.spyOn(platform.Logic, "readClipboard").mockReturnValue("text");
  await page.actions.pasteMixinOperation();
  expect([await page.actions.hasCopiedFiles(), methods().includes("copy")]).toEqual([false, false]);
});

test("files that another program has copied go up", async () => {
  const { page, asked } = await openOperations([], { answer: drive, pasted: ["/home/a.txt"] });
  await page.actions.pasteMixinOperation();
  // The path belongs to no file copied here, so it is uploaded into "s_d1", the folder on view,
  // instead of being copied by the server.
  expect(sentTo(asked, "upload")).toEqual([[["/home/a.txt"], "s", "s_d1", "Client"]]);
});

test.each([
  { may: "may", asked: ["writeFileByContent"] },
  { may: "may not", allowed: [], asked: [] },
])("a copied web address where the member $may paste", async ({ allowed, asked }) => {
  // Without `allowed` the whole options argument is undefined, and the page opens with its default
  // rights.
  const { page, platform, store, methods } = await openOperations([], allowed && { allowed });
  store.commit("updateopenRiver", true);
  vi.spyOn(platform.Logic, "readClipboard").mockReturnValue("https://drive.test");
  await page.actions.pasteMixinOperation();
  // Comparing the filtered list also catches a second file written for the same address.
  expect(methods().filter((method) => method === "writeFileByContent")).toEqual(asked);
});

test("cut files arrive in the folder that is open when they are pasted, and both folders are told", async () => {
  const file = fileOf("1.txt");
  const { page, asked, app, list, onView, store } = await openOperations([file], { answer: drive });
  const changed: string[] = [];
  // Notes each change with the folder it is reported for. Subscribed before the cut, so no report
  // can be missed.
  app.runWithContext(useFileObserver).on(FILE_CHANGE, ({ type, file: { dirId } }) => changed.push(`${type} ${dirId}`));
  await page.actions.cutMixinOperation([file]);
  // The cut file is no longer in the list on view, as after going to another folder. The paste has
  // to rely on what was remembered when it was cut.
  list.value = [];
  onView.folderId = "s_d3";
  await page.actions.pasteMixinOperation();
  expect(sentTo(asked, "move")).toEqual([[["id-1.txt"], "8", "s_d3", "s"]]);
  // The folder that receives the file is told first, then the one it came from. Without the second
  // report the file would go on showing in its old place.
  expect(changed).toEqual(["move s_d3", "move s_d1"]);
  // Unlike a copy, a cut is used up by a paste that succeeds.
  expect(store.state.folder.cutFileIdList).toEqual([]);
});

test("a folder is never moved into itself or one below it, nor a file to where it is, though the member goes on", async () => {
  const folder = fileOf("2", { file_id: "s_d2", file_type: 1 });
  // The first already lies in "s_d3", the target, so moving it would change nothing. The second is
  // the only one that may move.
  const [there, other] = [fileOf("3.txt", { father_id: "s_d3" }), fileOf("4.txt")];
  // Does nothing at first, because `cancel` exists only once the page is open; it is put in place
  // below.
  const leave = { now: (): void => {} };
  const { page, asked, platform } = await openOperations([], {
    answer(method, args) {
      // Runs at each request, so the member has left before the answer arrives. A check that gave
      // up then must not be mistaken for permission to move.
      leave.now(); // for another space
      return drive(method, args);
    },
  });
  leave.now = platform.invoke.cancel;
  const into = { dest_id: "s_d3", spaceId: "s" };
  await page.actions.pasteOrMoveFile({ id: ["s_d2", "id-3.txt"], file: [folder, there], ...into });
  // The folder "s_d2" contains the target and the file is already there. With nothing left to
  // move, no request is sent at all, not even one with an empty list.
  expect(sentTo(asked, "move")).toEqual([]);
  await page.actions.pasteOrMoveFile({ id: ["s_d2", "id-3.txt", "id-4.txt"], file: [folder, there, other], ...into });
  // The unfit files are taken out one by one and don't stop the one that fits.
  expect(sentTo(asked, "move")).toEqual([[["id-4.txt"], "8", "s_d3", "s"]]);
});

test("success is said only of what has succeeded, and a failed move leaves the files cut", async () => {
  const file = fileOf("1.txt");
  // While this is undefined, copying and moving throw. Once it is set they return normally, but
  // with a list of files that were refused.
  let refused: readonly object[] | undefined;
  const { page, keyboard, store } = await openOperations([file], {
    answer(method, args) {
      if (!/FileOperationManager.(copy|move)/.test(method)) return drive(method, args);
      if (refused) return { copy_fail_files: refused };
      throw -9010;
    },
  });
  page.selection.selectSingleFile(file);
  await keyboard.duplicate();
  expect(document.body.textContent).toContain("操作失败，请稍候重试");
  await page.actions.cutMixinOperation([file]);
  await page.actions.pasteOrMoveFile({ id: ["id-1.txt"], dest_id: "s_d2", spaceId: "s" });
  // The move was refused, so the file stays cut and the paste can be tried again.
  expect(store.state.folder.cutFileIdList).toEqual(["id-1.txt"]);

  // Now the request itself succeeds and only its answer names the refused file. A test for thrown
  // errors alone would take this for a success.
  refused = [{ file_id: "id-1.txt", name: "1.txt" }];
  void keyboard.duplicate();
  await flushPromises();
  expect(document.body.textContent).toContain("没有权限粘贴1.txt等1个文件");
  // The only file was refused, so the message of success must not appear beside that of the
  // failure.
  expect(document.body.textContent).not.toContain("复制成功");
});

test("what the server has moved of a paste before it refuses the rest is no longer cut, and the rest can be pasted again", async () => {
  const files = [fileOf("1.txt"), fileOf("2.txt")];
  const { page, store } = await openOperations(files, {
    answer(method, args) {
      // The move throws, but the files as they are stored afterwards tell that 1.txt already lies
      // in "s_d2" and 2.txt still in "s_d1". The error alone can't show such a half-done move.
      if (method === "FileOperationManager.move") throw -9010;
      if (method === "FileManager.getFileItemByFileRemoteIds")
        return [storedRow("1.txt", { father_id: "s_d2" }), storedRow("2.txt", { father_id: "s_d1" })];
      return drive(method, args);
    },
  });
  await page.actions.cutMixinOperation(files);
  await page.actions.pasteOrMoveFile({ id: ["id-1.txt", "id-2.txt"], file: files, dest_id: "s_d2", spaceId: "s" });
  // What counts is where each file lies now: 1.txt has reached the target and is no longer cut,
  // 2.txt stays for the next try.
  expect(store.state.folder).toMatchObject({ cutFileIdList: ["id-2.txt"], cutFileList: [{ name: "2.txt" }] });
});

test("nothing moves while nobody knows which names are taken, and the member hears of it", async () => {
  const file = fileOf("1.txt");
  const { page, methods } = await openOperations([file], {
    answer(method, args) {
      // Without the names in the target folder a clash can't be ruled out, so the move has to stop
      // here.
      if (method === "FileManager.getNamesakes") throw -1;
      return drive(method, args);
    },
  });
  // The failure is told by the result and not by a rejected promise.
  expect(await page.actions.pasteOrMoveFile({ id: [file.id], dest_id: "s_d2", spaceId: "s" })).toBe(false);
  expect([methods().includes("move"), document.body.textContent]).toEqual([false, expect.stringContaining("操作失败")]);
});

test("a file that another program holds is neither moved nor deleted", async () => {
  const file = fileOf("1.txt");
  const { page, methods } = await openOperations([file], {
    answer: (method, args) => (method === "MoveCompat.checkFileItemListLocked" ? true : drive(method, args)),
  });
  // Both operations are only started; the expectations look at the message and at what has been
  // asked by then.
  void page.actions.deleteMixinOperation([file]);
  void page.actions.pasteOrMoveFile({ id: ["id-1.txt"], dest_id: "s_d2", spaceId: "s" });
  await flushPromises();
  expect(document.body.textContent).toContain("文件正在使用");
  // The lock has to be checked before the request: no deletion or move may reach the service.
  expect(methods().filter((name) => name === "delete" || name === "move")).toEqual([]);
});

test("a file that gets another name between copy and paste is copied by the server all the same", async () => {
  const file = fileOf("1.txt", withCopy);
  // Part of each local path, so changing it later makes the same id lie somewhere else.
  let folder = "drive";
  const { page, asked, bridge } = await openOperations([file], {
    answer: (method, [ids]) =>
      method === "FileManager.getLocalPaths" ? (ids as string[]).map((id) => `/${folder}/${id}`) : undefined,
    pasted: ["/drive/id-1.txt"],
  });
  await page.actions.copyMixinOperation([file]);
  // The clipboard still holds "/drive/id-1.txt", while a new look at the local paths would give
  // "/renamed/id-1.txt".
  folder = "renamed";
  await page.actions.pasteMixinOperation();
  // The old path still has to be recognised as the copied file. Comparing it with the new path
  // would fail, and the file would be taken for one of another program and uploaded.
  expect([sentTo(asked, "upload"), sentTo(asked, "copy")]).toEqual([[], [[["id-1.txt"], "8", "s_d1", "s"]]]);
  await page.actions.deleteMixinOperation([file]); // else the next paste would send up what is no longer there
  expect(bridge.sent).toContainEqual(["windowsPlatformApi.copyFileListToClipBoard", ["Nimbra:Empty"]]);
});

test("who copies a file that still goes up learns that it was not copied: a paste would bring what was copied before", async () => {
  const [before, early] = [fileOf("1.txt"), fileOf("2.txt", { transformSubState: 10 })];
  const { page, store } = await openOperations([before, early]);
  await page.actions.copyMixinOperation([before]);
  await page.actions.copyMixinOperation([early]);
  // The earlier copy stays in place, which is why the message matters: without it the member would
  // expect 2.txt and get 1.txt.
  expect([store.state.folder.copyFileIdList, document.body.textContent]).toEqual([
    ["id-1.txt"],
    expect.stringContaining("操作失败，请稍候重试"),
  ]);
});
