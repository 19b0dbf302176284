/*
 * Sends the main window what other windows, links and notices ask of it, and checks where it goes,
 * what it says and what the left bar shows. Requests come in through the bridge or the bus, and
 * the service answers from the variable "spaces", which a test changes before the window asks
 * again. Notices take effect after a delay, so the timers are fake and moved by hand, each time
 * followed by flushPromises.
 */
import { flushPromises } from "@vue/test-utils";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { SpaceInfo } from "@/common/contract/roomManager";
import { NoticeType } from "@/common/wire/notices";
import { busKey, type Bus } from "@/renderer/bus/bus";
import { corps, later, mine, openMainWindow, serviceWith, space } from "@/renderer/pages/index/mainWindow.fixture";
import type { FakeService } from "@/renderer/platform/fakeService";

let spaces: readonly SpaceInfo[];
/**
 * serviceWith is called anew for each request and reads "spaces" only then, so an assignment
 * within a test counts from the next request on.
 */
const service: FakeService = (method, args) => serviceWith(() => spaces)(method, args);
const account = { corpId: "8", vid: "5" };

const open = async (answer: FakeService = service) => {
  const page = await openMainWindow(answer, { modules: { loginAccount: account } });
  // A test stands outside the components and can't inject, so it takes the bus from what the app
  // provides.
  const bus = page.app._context.provides[busKey as symbol] as Bus;
  // A function, so that each look searches again, and in the whole document, since dialogs need
  // not lie within the root of the page.
  return { ...page, bus, dialogs: () => [...document.querySelectorAll("[role=alertdialog], [role=dialog]")] };
};

beforeEach(() => {
  // Only these two are fake. Promises go on as usual, so flushPromises still works between the
  // steps of the clock.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  spaces = [mine, space("a"), space("b")];
});
afterEach(() => void vi.useRealTimers());

test("what another window wants of a file is done once, when its folder is on view", async () => {
  // Keeps the folder of the file from showing, so that the time between request and arrival can be
  // looked at.
  const listing = later<object>();
  const { bus, bridge, openName } = await open((method, args) => {
    if (method.startsWith("FileListFetcher.") && args[1] === "folder") return listing.promise;
    return service(method, args);
  });
  const wishes: unknown[] = [];
  bus.on("file_fileOperationClick", (key, files) => void wishes.push([key, files[0]?.id]));

  const file = { topId: "a", id: "file", parentId: "folder" };
  bridge.emit("jumpToFilePosByOtherWindow", file, "previewOpenAction");
  await flushPromises();
  // The window is in the space already, but the wish waits until the listing of the folder is
  // there.
  expect([openName(), wishes]).toEqual(["空间 a", []]);

  listing.resolve({ fileList: [], parentSegments: [{ topId: "a", folderid: "folder", name: "合同" }], ret: 0 });
  await flushPromises();
  expect([openName(), wishes]).toEqual(["合同", [["openWithProgram", "file"]]]);

  // The same place again, this time without an action: the earlier wish must not be repeated.
  bridge.emit("jumpToFilePosByOtherWindow", file);
  await flushPromises();
  expect(wishes).toHaveLength(1);
});

test("a place that the member left again before it was there gets no surprise later", async () => {
  const listing = later<object>();
  const { bus, bridge, click } = await open((method, args) =>
    method.startsWith("FileListFetcher.") && args[0] === "a" ? listing.promise : service(method, args),
  );
  const wishes: unknown[] = [];
  bus.on("file_showSpaceAuthDialog", () => void wishes.push("members"));
  bridge.emit("jumpToSpaceFromFileAuthDialog", { topId: "a" }, "openSpaceAuthDialog");
  await flushPromises();
  // Leaving before the listing has come gives up the wish. Coming back to "a" later is a visit
  // like any other and opens nothing.
  await click("空间 b");
  listing.resolve({ fileList: [], parentSegments: [], ret: 0 });
  await click("空间 a");
  expect(wishes).toEqual([]);
});

test("of two places asked for at once the later one is shown, whichever the server answers for first", async () => {
  // The check of "a" is held while that of "b" is answered at once, so the older request is the
  // last to get its answer.
  const validity = later<object>();
  const { bridge, openName } = await open((method, args) =>
    method === "RoomManager.checkRoomIdIsValid" && args[0] === "a" ? validity.promise : service(method, args),
  );
  for (const topId of ["a", "b"]) bridge.emit("jumpToSpaceOrFileFromHalyx", { corpid: "8", topId, id: "", folderid: "" });
  await flushPromises();
  // This late "valid" must not take the window away from "b".
  validity.resolve({ isValid: true, message: "", showMessage: false });
  await flushPromises();
  expect(openName()).toBe("空间 b");
});

test("a space that can't be opened is said, once, and the window stays where it is", async () => {
  const { bridge, openName, dialogs } = await open((method, args) =>
    method === "RoomManager.checkRoomIdIsValid"
      ? { isValid: false, message: "你已不在该空间", showMessage: true }
      : service(method, args),
  );
  bridge.emit("jumpToSpaceOrFileFromHalyx", { corpid: "8", topId: "x", id: "", folderid: "" });
  await flushPromises();
  expect(dialogs().map((dialog) => dialog.textContent)).toEqual([expect.stringContaining("你已不在该空间")]);
  expect(openName()).toBe("我的文件");

  for (let times = 0; times < 2; times++) bridge.emit("showErrorMessageFromMainProcess", "打开空间失败", "业务异常，请稍后重试");
  await flushPromises();
  // One dialog from the refused space, still open, and one for the two equal messages.
  expect(dialogs()).toHaveLength(2);
});

test("links make a document in the member's own list, once each, and open the window of documents", async () => {
  const made: unknown[] = [];
  const { bridge } = await open((method, args) => {
    if (method !== "FileOperator.createWord") return service(method, args);
    // Only the third and fourth arguments are kept. The 5 in "d.5.c" is the vid of the account
    // that the window was opened with.
    made.push(args.slice(2, 4));
    return { doc_id: "w2_1", doc_url: "https://drive.test/cgi-bin/doc/scrivo/word?docid=w2_1", name: "无标题文档" };
  });
  for (const request of ["create_lettrio", "create_lettrio", "open_lettrio_list_page"]) bridge.emit(request);
  await flushPromises();
  // The second of two equal requests, sent while the first is under way, makes no second document.
  expect(made).toEqual([["d.5.c", "d.5.c"]]);
  const asked = bridge.sent.map(([name]) => name);
  // Other calls go over the bridge as well, so only the presence of these two is checked, not
  // their order.
  expect(asked).toEqual(
    expect.arrayContaining(["LettrioSchemaProtocolController.openlettrio", "LettrioWindowController.insureMainWinowMoveTop"]),
  );
});

/**
 * The outer msg_detail is a JSON string, and the object within it has a msg_detail of its own
 * beside the type.
 */
const notice = (type: number, msg_detail: object = {}) => ({ msg_detail: JSON.stringify({ type, msg_detail }) });

test.each([
  { name: "a new space", type: 101, roomId: "c", after: () => [mine, space("a"), space("b"), space("c")], want: ["a", "b", "c"] },
  { name: "a space that was disbanded", type: 102, roomId: "a", after: () => [mine, space("b")], want: ["b"] },
  {
    name: "a new name",
    type: 108,
    roomId: "a",
    after: () => [mine, space("a", { name: "空间 z" }), space("b")],
    want: ["z", "b"],
  },
  {
    name: "a space pinned elsewhere",
    type: 109,
    roomId: "b",
    after: () => [mine, space("a"), space("b", { top_pos: 1 })],
    want: ["b", "a"],
  },
])("$name shows in the left bar a moment after the notice", async ({ type, roomId, after, want }) => {
  const { bridge, names } = await open();
  const before = names();
  // The service has the new list before the notice is sent. What holds the change back is thus the
  // window's own delay and not a late answer.
  spaces = after();
  bridge.emit("receiveNoticeInfo", roomId, 1, notice(type), false);
  // After 900 ms nothing has changed, and after 1100 ms the change is there: the delay lies
  // between the two.
  vi.advanceTimersByTime(900);
  await flushPromises();
  expect(names()).toEqual(before);
  vi.advanceTimersByTime(200);
  await flushPromises();
  // The first two names are the recent files and the member's own, which these notices leave
  // alone.
  expect(names().slice(2)).toEqual(want.map((id) => `空间 ${id}`));
});

test("several new spaces stand in the server's order", async () => {
  spaces = [mine, space("a", { pos: 1 }), space("b", { pos: 2 })];
  const { bridge, names } = await open();
  // The place in the array gives the pos: z 1, y 2, x 3, a 4, b 5.
  spaces = [mine, ...["z", "y", "x", "a", "b"].map((id, at) => space(id, { pos: at + 1 }))];
  // The notices come as x, y, z, so a window that put in each new space as it was told would end
  // up with another order.
  for (const id of ["x", "y", "z"]) bridge.emit("receiveNoticeInfo", id, 1, notice(NoticeType.spaceAdded), false);
  vi.advanceTimersByTime(1_100);
  await flushPromises();
  expect(names().slice(2)).toEqual(["z", "y", "x", "a", "b"].map((id) => `空间 ${id}`));
});

test("rights that change while the member makes a space show, those of the new space and of others", async () => {
  const made = later<SpaceInfo>();
  // One answer for each space, held so that the rights arrive only after the new space has been
  // made.
  const asked = { a: later<SpaceInfo>(), new: later<SpaceInfo>() };
  const { bus, bridge, store } = await open((method, args) => {
    if (method === "RoomManager.createRoomForAuthResult") return made.promise;
    if (method === "RoomManager.updateRoomInfoByRoomIdForAuthResult") return asked[args[0] as "a"].promise;
    return service(method, args);
  });
  bus.emit("leftbar_createSpaceFormAdpterEvent", { party_id: "1", space_name: "new" });
  // The notice about "new" comes while createRoomForAuthResult is still waiting, so at that time
  // the list has no such space to update.
  for (const id of ["a", "new"]) bridge.emit("receiveNoticeInfo", id, 1, notice(NoticeType.spaceRightsChanged), false);
  vi.advanceTimersByTime(1_100);
  await flushPromises();
  made.resolve(space("new"));
  await flushPromises();
  for (const id of ["a", "new"] as const) asked[id].resolve(space(id, { operatorAuth: 1 }));
  await flushPromises();
  const rights = store.state.folder.spaceList.map(({ id, operatorAuth }) => [id, operatorAuth]);
  // "b" had no notice and keeps its 2. The 1 of "new" must outlast the rights that came with its
  // creation.
  expect(Object.fromEntries(rights)).toMatchObject({ a: 1, b: 2, new: 1 });
});

test("a space that the member has left elsewhere goes at once, and what can't be read changes nothing", async () => {
  const { bridge, names, openName, click } = await open();
  await click("空间 a");
  // A lone brace is not valid JSON. It must neither change the list nor keep the next notice from
  // being heard.
  bridge.emit("receiveNoticeInfo", "a", 1, { msg_detail: "{" }, false);
  spaces = [mine, space("b")];
  // The oper_vid is the number 5, the account's vid the string "5", and they must count as the
  // same member. No timer is moved here: this notice takes effect without the delay of the others.
  bridge.emit("receiveNoticeInfo", "a", 1, notice(107, { oper_vid: 5 }), false);
  await flushPromises();
  expect(names()).toEqual(["最近浏览", "我的文件", "空间 b"]);
  // Here the window goes on to the next shared space, and not to the recent files.
  expect(openName()).toBe("空间 b");
});

test("the place to start with next time is the last one that the member has gone to", async () => {
  const kept: unknown[] = [];
  const { click, bridge } = await open((method, args) => {
    if (method === "CorpManager.updateCurFocusRoom") kept.push(args[0]);
    return service(method, args);
  });
  await click("空间 a");
  bridge.emit("jumpToFilePosByOtherWindow", { topId: "b" });
  await flushPromises();
  // Now both visited spaces are gone, and the window has to leave "b" by itself. That is not the
  // member's choice, so it adds nothing to "kept".
  spaces = [mine];
  bridge.emit("node_svr_restart");
  await flushPromises();
  expect(kept).toEqual(["a", "b"]);
});

// "b" is the id of a space in the list, while "corp_space" and "my_space" stand for a kind of
// place. "gone" fits neither and leads to the recent files.
test.each([
  { name: "the space of the last run", kept: "b", want: "空间 b" },
  { name: "the first shared space", kept: "corp_space", want: "空间 a" },
  { name: "the member's own", kept: "my_space", want: "我的文件" },
  { name: "recent files, for a space that is gone", kept: "gone", want: "最近浏览" },
])("the window starts with $name", async ({ kept, want }) => {
  // Only the stored company gets another focusRoomId. The list of spaces stays the usual one, with
  // "a" as its first shared space.
  const { openName } = await open((method, args) =>
    method === "CorpManager.getLocalCorpInfoByCorpId" ? { ...corps, focusRoomId: kept } : service(method, args),
  );
  expect(openName()).toBe(want);
});

test("each change of page asks what the products are called, and waits for no answer", async () => {
  const answer = later<object>();
  const { click, openName, bridge, dialogs } = await open((method, args) =>
    method === "NimbraPipeIpc.customName" ? answer.promise : service(method, args),
  );
  await click("空间 a");
  // The names are still on their way, yet the page has changed.
  expect(openName()).toBe("空间 a");
  answer.resolve({ nimbraName: "云盘", lettrioName: "" });
  // Waits for modules that are loaded on demand, which flushPromises alone need not cover.
  await vi.dynamicImportSettled();
  await flushPromises();
  bridge.emit("jumpToNimbraHomepageFromOtherAccount");
  await flushPromises();
  // The text holds "云盘", the name that the late answer gave.
  expect(dialogs().at(-1)?.textContent).toContain("非本账号的云盘");
});
