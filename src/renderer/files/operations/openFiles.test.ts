/*
 * Drives the file actions of a page, such as open, preview, download, forward and copy link,
 * against a scripted service, and checks what reaches the service, the native bridge and the text
 * of the document. Each test builds its page with openOperations, whose answer callback plays the
 * server: a returned value is the reply, and a throw is a failed call. Where a question may come
 * up, the action is started without await, so that the test can read the page and press a button
 * while the action is still under way. What the bridge has sent adds up over a test, so later
 * expectations include earlier steps.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test, vi } from "vitest";
import { VersionState } from "@/common/constants/fileItem";
import { ErrorCode } from "@/common/error/errorMsgConfig";
import { OperationCodes } from "@/renderer/items/DriveConstants";
import { fileOf, openOperations, withCopy } from "@/renderer/files/operations/operations.fixture";

/**
 * Keeps the first argument of each message whose channel contains one of the two names and drops
 * the rest, in the order sent. A clipboard message therefore adds nothing, and an empty result
 * means that nothing was opened.
 */
const opened = (sent: ReadonlyArray<readonly unknown[]>): unknown[] =>
  sent.flatMap(([channel, path]) => (/openFileInSystem|openSchemeUrl/.test(String(channel)) ? [path] : []));
const previewOnly = [OperationCodes.kOperation_SpaceFilePreview];
/**
 * Default server for tests that need files to open: id-1.txt gets the path /drive/id-1.txt, an
 * added mission gets the id 1, which start must then receive, and the remaining methods get 0,
 * which the virus check takes as permission to open.
 */
const pathOf = (method: string, [id]: readonly unknown[]) =>
  method === "FileManager.getLocalPathByFileRemoteId" ? `/drive/${String(id)}` : method === "MissionManager.add" ? [1] : 0;

test("a file that is not here is checked, fetched and then opened; of files that are here the first one opens", async () => {
  const [far, near, next] = [fileOf("1.txt"), fileOf("2.txt", withCopy), fileOf("3.txt", withCopy)];
  const { page, asked, bridge } = await openOperations([], { answer: pathOf });
  await page.actions.open([far]);
  // Compares first arguments alone, because add also takes options, which are looked at separately
  // below. The order matters: the check has to come before the mission is added.
  expect(asked.map(([method, ...args]) => [method, args[0]])).toEqual([
    ["FileManager.getFileCheckVirus", ["id-1.txt"]],
    ["MissionManager.add", [1]],
    ["MissionManager.start", [1]],
  ]);
  // An entry of asked is the method followed by its arguments, so index 2 is the second argument
  // of add.
  expect(asked[1]?.[2]).toMatchObject({ openAfterDownload: true });
  // The mission has been started but no completion has been emitted, so nothing may open yet.
  expect(opened(bridge.sent)).toEqual([]);

  await page.actions.open([near, next]);
  // One path in the whole record proves two things: the earlier open of the absent file opened
  // nothing, and the second of the two local files was left alone.
  expect(opened(bridge.sent)).toEqual(["/drive/id-2.txt"]);
});

test("what the member may only look at never comes here, whichever way it is asked for, but can be looked at", async () => {
  const file = fileOf("1.txt");
  const { page, methods, showPreview } = await openOperations([], { allowed: [OperationCodes.kOperation_SpaceFilePreview] });
  await page.actions.open([file]);
  await page.actions.preview(file);
  // The same file twice: once because open falls back to the preview, once because preview was
  // asked for directly.
  expect(showPreview.mock.calls).toEqual([[file], [file]]);
  // Falling back to the preview must be quiet. The refusal may appear only after the explicit
  // download below, which is why this is read before that call.
  expect(document.body.textContent).not.toContain("当前权限无法下载");
  await page.actions.startDownload(file);
  // Neither a virus check nor a mission was requested by any of the three actions. Queries for
  // rights don't show up here, since the fixture leaves them out of its record.
  expect(methods()).toEqual([]);
  expect(document.body.textContent).toContain("当前权限无法下载");
});

test("of a copy that is out of date who may only look gets the preview, and the copy when nobody can tell", async () => {
  const file = fileOf("1.txt", { ...withCopy, versionState: VersionState.Synced_OutOfDate });
  let isAway = false;
  const { page, bridge, press, showPreview } = await openOperations([file], {
    allowed: previewOnly,
    answer(method, args) {
      // The fixture awaits this answer before it hands out rights, so a throw makes the query for
      // rights itself fail. Until the flag flips, the query succeeds with the preview as the sole
      // right.
      if (method === "FileAuthManager.getFileRoleInfo" && isAway) throw -5004;
      return pathOf(method, args);
    },
  });
  await page.actions.open([file]);
  // No dialog may be there: a member without the right to download must not be asked whether to
  // download again.
  expect([showPreview.mock.calls, document.querySelector("[role=dialog]")]).toEqual([[[file]], null]);
  isAway = true;
  void page.actions.open([file]);
  await expect.poll(() => document.body.textContent).toContain("是否重新下载");
  // Declining the new download is not giving up on the file: the outdated copy opens instead.
  press("取消");
  await expect.poll(() => opened(bridge.sent)).toEqual(["/drive/id-1.txt"]);
});

test("pictures open in the preview: those that are here at once, of those that arrive only what was opened, wherever the member is", async () => {
  const [here, far, other] = [fileOf("1.png", withCopy), fileOf("2.png"), fileOf("3.png")];
  const { page, bridge, showPreview, app } = await openOperations([here, far, other], { answer: pathOf });
  await page.actions.open([here]);
  await page.actions.open([far]);
  expect(showPreview.mock.calls).toEqual([[here]]);
  // Both files arrive, and the one nobody opened comes first, so a page that simply previewed
  // whatever arrives, or the first arrival, would fail.
  const arrived = [other, far].map(({ fileItemId }) => ({ fileItemId }));
  // The second round repeats the same event. The wish to open has to be used up by the first, or
  // the preview would pop up again.
  for (let times = 0; times < 2; times++) bridge.emit("MissionManagerComplete", arrived);
  expect(showPreview.mock.calls.slice(1)).toEqual([[far]]);
  await page.actions.open([other]);
  // The page is gone before the file arrives, and the preview must still come, so the wish can't
  // depend on the mounted component.
  app.unmount();
  for (let times = 0; times < 2; times++) bridge.emit("MissionManagerComplete", arrived);
  expect(showPreview.mock.calls.slice(2)).toEqual([[other]]);
});

test("rights that a manager has just given count at once, whatever was stored before", async () => {
  const file = fileOf("1.txt");
  // Stored rights hold the preview alone, while the server, by the default of allowed, grants
  // everything. Trusting the stored answer would refuse both the download and the rename.
  const { page, methods } = await openOperations([file], { stored: previewOnly, answer: pathOf });
  await page.actions.startDownload(file);
  expect(methods()).toEqual(["add", "start"]);
  // The command hands back nothing that the test awaits, hence the flush before the text is read.
  page.commands.fileOperationClick("rename", [file]);
  await flushPromises();
  // Looks for the bare word for rights, so that a refusal in any wording that contains it fails
  // the test.
  expect(document.body.textContent).not.toContain("权限");
});

test("while the server can't be reached, nobody is told that they lack a right, and what is here opens", async () => {
  const { page, bridge } = await openOperations([], {
    answer(method, args) {
      // Fails just the query that goes to the server. The stored one still answers, with the
      // preview alone, and that must neither turn into a refusal of the download nor keep the
      // local copy shut.
      if (method === "FileAuthManager.getFileRoleInfo" && !(args[1] as { isLocal: boolean }).isLocal) throw -5004;
      return pathOf(method, args);
    },
    stored: previewOnly,
  });
  await page.actions.startDownload(fileOf("1.txt"));
  expect(document.body.textContent).toContain("当前网络不可用");
  await page.actions.open([fileOf("2.txt", withCopy)]);
  expect(opened(bridge.sent)).toEqual(["/drive/id-2.txt"]);
  expect(document.body.textContent).not.toContain("当前权限");
});

/**
 * Possible outcomes of the check: 0 opens at once, 1 and a failed check ask first and open on
 * consent, and 2 leaves no way to open the file.
 */
const checks = [
  { name: "a clean file", answer: () => 0, says: "", opens: true },
  { name: "a suspect file", answer: () => 1, says: "仍要打开", opens: false },
  { name: "an infected file", answer: () => 2, says: "包含病毒或恶意程序", opens: false },
  { name: "a check that fails", answer: () => Promise.reject(-5004), says: "仍要打开", opens: false }, // prettier-ignore
];
test.each(checks)("$name", async ({ answer, says, opens }) => {
  const { page, bridge, press } = await openOperations([], {
    answer: (method, args) => (method.endsWith("getFileCheckVirus") ? answer() : pathOf(method, args)),
  });
  void page.actions.open([fileOf("1.txt", withCopy)]);
  await flushPromises();
  expect([opened(bridge.sent).length > 0, document.body.textContent?.includes(says)]).toEqual([opens, true]);
  // Pressing a button that isn't there does nothing, so one sequence serves all rows: the count
  // stays 1 for the clean file, stays 0 for the infected one, and goes from 0 to 1 for the other
  // two.
  press("仍要打开");
  await flushPromises();
  expect(opened(bridge.sent).length).toBe(says === "包含病毒或恶意程序" ? 0 : 1);
});

test("where documents open in the browser, an address of another kind starts nothing", async () => {
  const { page, bridge, store } = await openOperations([]);
  store.commit("updateOpenDocWithExternal", true);
  // Hides the global document within this test, so the page's text can't be read here by that
  // name.
  const document = (doc_url: string) => fileOf("1", { file_type: 20, doc_url });
  await page.actions.open([document("https://drive.test/scrivo/word?docid=1")]);
  void page.actions.open([document("file:///bin/sh")]);
  await flushPromises();
  // The https address from the first call is the whole record, so the file address led to no open
  // message of either kind.
  expect(opened(bridge.sent)).toEqual(["https://drive.test/scrivo/word?docid=1"]);
});

// Notes carry no file id and are matched by position, which works only if the counts agree. With
// two files and one note, giving it to the first file would be a guess, so both get an empty
// object.
test.each([
  { name: "as many notes as files", infos: [{ of: "1" }, { of: "2" }], sent: [{ of: "1" }, { of: "2" }] },
  { name: "fewer, and nobody knows whose", infos: [{ of: "2" }], sent: [{}, {}] },
])("Halyx gets the server's notes with the files that they are of: $name", async ({ infos, sent }) => {
  const files = [fileOf("1.txt"), fileOf("2.txt")];
  const { page, platform } = await openOperations(files, {
    answer: (method) => (method === "FileManager.getHxStoreId" ? { hxStoreId: [], fileForwardInfos: infos } : undefined),
  });
  const request = vi.spyOn(platform.AppIPC, "request").mockResolvedValue({});
  await page.actions.forwardHalyxMixinOperation(files);
  // Picks the request by its name, since others may go through the same channel. The payload with
  // the files is its second argument.
  const [, told] = request.mock.calls.find(([name]) => name === "halyx/forwardDocumentsToHalyx")!;
  const notes = (told as { files: ReadonlyArray<{ file_forward_infos: object }> }).files.map((file) => file.file_forward_infos);
  expect(notes).toEqual(sent);
});

test("what can't be forwarded is not passed over in silence", async () => {
  const [file, folder] = [fileOf("1.txt"), fileOf("a", { file_type: 1 })];
  const { page, platform } = await openOperations([file, folder], {
    answer(method) {
      // The folder depends on this call for its share address, while the plain file can be
      // forwarded without it. That makes one of the two fail and the other succeed.
      if (method === "ShareManager.getShareUrlsByFileIds") throw -1;
      return undefined;
    },
  });
  const request = vi.spyOn(platform.AppIPC, "request").mockResolvedValue({});
  const sent = () => request.mock.calls.filter(([name]) => name === "halyx/forwardDocumentsToHalyx");
  // With nothing left to send, the action rejects and makes no request. In the mixed case below it
  // resolves, sends what it can and tells that a part is missing.
  await expect(page.actions.forwardHalyxMixinOperation([folder])).rejects.toThrow();
  expect(sent()).toHaveLength(0);
  await page.actions.forwardHalyxMixinOperation([file, folder]);
  expect(sent()).toHaveLength(1);
  expect(document.body.textContent).toContain("部分文件未能转发");
});

test("without a Halyx nothing is forwarded, and the member reads why; administrators read of no forward", async () => {
  const files = [fileOf("1.txt")];
  const { page, platform } = await openOperations(files);
  // The message speaks of a time-out while the code says that Halyx is gone, so the text shown has
  // to follow the code.
  const gone = Object.assign(new Error("error: time out"), { code: ErrorCode.HalyxGone });
  const request = vi.spyOn(platform.AppIPC, "request").mockRejectedValue(gone);
  const record = vi.spyOn(platform.Api, "reportAdminLog");
  await page.actions.forwardHalyxMixinOperation(files);
  expect(document.body.textContent).toContain("请先打开并登录Halyx");
  expect(record).not.toHaveBeenCalled();
  // The same spy now succeeds. As the count of log entries spans both attempts, a single call
  // means that the failed forward was not reported.
  request.mockResolvedValue({});
  await page.actions.forwardHalyxMixinOperation(files);
  expect(record).toHaveBeenCalledOnce();
});

test("while the server says nothing, a note tells that the file is on its way, and takes the wish back", async () => {
  // Never settles, so whatever ends the wait has to come from the member and not from the service.
  const silence = new Promise(() => {});
  const { page, methods, press } = await openOperations([], {
    answer: (method) => (method.endsWith("getFileCheckVirus") ? silence : undefined),
  });
  const file = fileOf("1.txt");
  // The file is opened twice on purpose: both requests have to share one note and one check.
  const isDone = Promise.all([page.actions.open([file]), page.actions.open([file])]);
  const notes = () => [...document.querySelectorAll(".nb_note")].map((note) => note.textContent);
  await expect.poll(notes).toEqual(["正在打开“1.txt”取消"]);
  press("取消");
  // Both promises must settle although the check is still pending. If cancelling merely hid the
  // note, the test would hang here.
  await isDone;
  expect([notes(), methods()]).toEqual([[], ["getFileCheckVirus"]]);
});

test("who goes on to another space gets what they have asked for, checked as ever", async () => {
  const infected = fileOf("2.txt", withCopy);
  // A holder that starts with a function that does nothing, because the answers have to be defined
  // before the page exists, and the real cancel function comes with the page.
  const leave = { now: (): void => {} };
  const { page, methods, bridge, platform } = await openOperations([], {
    answer(method, args) {
      leave.now(); // while this very answer is on its way
      // The check receives a list of ids, and a list of one turns into that id as a string, so the
      // comparison works without unpacking it.
      return method.endsWith("getFileCheckVirus") && String(args[0]) === infected.id ? 2 : pathOf(method, args);
    },
  });
  leave.now = platform.invoke.cancel;
  await page.actions.open([fileOf("1.txt")]);
  // All three steps ran even though each answer was accompanied by a cancel, so the chain of calls
  // isn't tied to the space that was left.
  expect(methods()).toEqual(["getFileCheckVirus", "add", "start"]);
  void page.actions.open([infected]);
  await flushPromises();
  expect([opened(bridge.sent), document.body.textContent]).toEqual([[], expect.stringContaining("包含病毒或恶意程序")]);
});

test("a link that is copied on the way to another space has the member's name and the company's address", async () => {
  const leave = { now: (): void => {} };
  const { page, bridge, platform } = await openOperations([], {
    answer(method) {
      leave.now();
      if (method.endsWith("getShareUrlByFileId")) return { share_url: "https://drive.test/cgi-bin/disk/s?k=1" };
      // Whatever is neither the link nor the user is answered with the remote address, which also
      // covers the query for rights, whose answer the fixture discards.
      return method.endsWith("getUserInfo") ? { nickname: "李文博" } : { remote_address: "drive.example", remote_port: 443 };
    },
  });
  leave.now = platform.invoke.cancel;
  await page.actions.copyLinkMixinOperation(fileOf("1.txt"), "normalFile");
  // Without a clipboard message the text is undefined, and the expectation below fails instead of
  // the destructuring.
  const [, text] = bridge.sent.find(([channel]) => channel === "clipboard.writeText") ?? [];
  // A dot doesn't match a line break, so the name has to stand on the line directly before the
  // address. The host drive.test of the share link must have been replaced by drive.example:443.
  expect(text).toMatch(/李文博.*\n.*drive\.example:443/);
});

test("a file that a colleague has deleted is said to be gone, and not to be dangerous", async () => {
  const { page } = await openOperations([], {
    answer(method, args) {
      // A check that fails with -5004 offers to open the file anyway, as the table of checks
      // shows. This code has to lead to a different message.
      if (method.endsWith("getFileCheckVirus")) throw -9007;
      return pathOf(method, args);
    },
  });
  void page.actions.open([fileOf("1.txt")]);
  await flushPromises();
  expect(document.body.textContent).toContain("文件不存在");
  expect(document.body.textContent).not.toContain("病毒");
});

test("a look at a file on its way up neither begins it again nor speaks of rights", async () => {
  const { page, methods } = await openOperations([]);
  await page.actions.quickLook(fileOf("1.txt", { file_id: "", versionState: 2 }));
  // An empty list means that no mission was added or started for the file that is still being
  // uploaded.
  expect([methods(), document.body.textContent?.includes("当前权限无法下载")]).toEqual([[], false]);
});

test.each([
  { failure: "FileNotExist", says: "找不到文件 1.txt" },
  { failure: "EACCES: permission denied", says: "无法打开“1.txt”" },
])("a copy that can't be opened is said to be gone only when it is: $failure", async ({ failure, says }) => {
  const { page, platform } = await openOperations([], { answer: pathOf });
  // Fails the very last step, after the path has been found and the check passed, so the wording
  // can depend on nothing but the error's message.
  vi.spyOn(platform.Logic, "open").mockRejectedValue(new Error(failure));
  void page.actions.open([fileOf("1.txt", withCopy)]);
  await flushPromises();
  expect(document.body.textContent).toContain(says);
});
