/*
 * Drives the mounted message input as a member would, by typing, clicking and changing boards,
 * against a server whose answers the test holds back. That makes the time between sending and
 * arriving visible: what the field shows, what is listed as leaving, and what is kept as a draft.
 * Each test starts with `openInput`, looks at the requests in `asked`, and then answers or refuses
 * them in the order it needs. Member "7" and board "1" are the usual setting.
 */
import type { Editor } from "@tiptap/core";
import { flushPromises } from "@vue/test-utils";
import { h, shallowRef } from "vue";
import { expect, test, vi } from "vitest";
import type { BlackboardInfo, BlackboardPost, BotCommand } from "@/common/contract/boardRecords";
import { boardWindowKey, createBoardWindow, type BoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { messagesOf } from "@/renderer/pages/blackboard/components/messageEditor/editor/sendMessage";
import Input from "@/renderer/pages/blackboard/components/messageEditor/Input.vue";
import type { EditorData, InputProps } from "@/renderer/pages/blackboard/components/messageEditor/inputProps";
import { choosePictures, stubPictures } from "@/renderer/pictures.fixture";
import { openTestPage } from "@/renderer/testPage.fixture";

vi.mock("@/renderer/platform/keptTexts", () => import("@/renderer/platform/keptTexts.fixture"));
/**
 * Imported after the mock is set up, so that the `keptTexts` written to below is the replaced
 * module and not the real one.
 */
const { keptTexts } = await import("@/renderer/platform/keptTexts");
const { readLocalStorage, writeLocalStorage } = await import("@/renderer/pages/blackboard/components/messageEditor/drafts");

/**
 * The creator "2" is not the member "7", so the board is somebody else's.
 */
const board = (blackboard_id: string): BlackboardInfo =>
  ({ blackboard_id, name: "board", creator_vid: "2", is_private: 0, team_info: {} }) as unknown as BlackboardInfo;
const draft = (text: string): EditorData => ({ data: [{ children: [{ text }] }], imglist: [] });

/** A server that answers when the test says so. */
function heldServer() {
  // Holds only the calls that the pattern below lets through, in the order they were made;
  // `asked[0]` is the first message or bot command, whatever else was called before it.
  const asked: Array<{ method: string; record: unknown; answer: (body: unknown) => void; refuse: (ret: number) => void }> = [];
  const service = (method: string, [record]: readonly unknown[]): unknown => {
    // The creator "9" is what the test of the dragged document expects to find in its record.
    if (method === "BlackboardManager.batchGetShareUrlInfo") return { share_url_infos: [{ creater_vid: "9" }] };
    // Uploads are answered at once; in the picture tests it is the reading of the picture that is
    // held back.
    if (method.endsWith("uploadPic")) return { file_id: "f1" };
    if (!/^BlackboardManager\.(?:create|modify|report)/.test(method)) return undefined;
    // Stays open until the test calls `answer` or `refuse`, which may be long after the input has
    // moved on.
    return new Promise((answer, refuse) => asked.push({ method, record, answer, refuse }));
  };
  return { asked, service };
}

/** With a draft of the board; without one as it was left before. */
async function openInput(written: string | undefined, first: Partial<InputProps> = {}) {
  // Written before the page opens, so that the input finds it on its first look. An empty string
  // still writes an empty draft over an older one; only undefined leaves the storage as it is.
  if (written !== undefined) await writeLocalStorage("1", draft(written), "7", false);
  const { asked, service } = heldServer();
  const props = shallowRef<InputProps>({ from: "", blackInfo: board("1"), ...first });
  let boardWindow!: BoardWindow;
  const page = await openTestPage(() => h(Input, props.value) as never, {
    service,
    prepare({ app, platform }) {
      boardWindow = createBoardWindow(platform, () => {});
      // Set before the input is mounted, because drafts are stored by member and would otherwise
      // be looked for under another id.
      boardWindow.store.commit("setWHOAMI", "7");
      app.provide(boardWindowKey, boardWindow);
    },
  });
  // Until the field exists the left side is undefined, which is not "", so even a start without a
  // draft waits for the editor.
  await vi.waitFor(() => expect(document.querySelector(".ProseMirror")?.textContent).toBe(written ?? ""));
  const find = (selector: string): HTMLElement => document.querySelector<HTMLElement>(selector)!;
  return {
    asked,
    boardWindow,
    page,
    // Props that aren't named keep their values, so a change of board keeps the same `handleSend`.
    change: async (next: Partial<InputProps>) => {
      props.value = { ...props.value, ...next };
      await flushPromises();
    },
    text: () => find(".ProseMirror").textContent,
    type: async (text: string) => {
      // Inserts at the caret through the editor that hangs on its element. No key event is fired,
      // so the handler for Enter is not involved.
      (find(".ProseMirror") as HTMLElement & { readonly editor: Editor }).editor.commands.insertContent(text);
      await flushPromises();
    },
    /** What has left and not arrived. */
    leaving: () => [...document.querySelectorAll(".bb_leaving_text")].map(({ textContent }) => textContent),
    send: async () => {
      // Without an active button this throws, so a test can't go on as though it had sent
      // something.
      find(".btns_active").click();
      await flushPromises();
    },
    notes: () => document.querySelector(".nb_note")?.textContent?.trim(),
  };
}

test("a post leaves its field at once, shows as soon as it has arrived, and leaves no draft", async () => {
  const handleSend = vi.fn();
  const { asked, boardWindow, send, text } = await openInput("hello", { handleSend });
  const shown = vi.fn();
  boardWindow.$bus.on("CREATE_POST", shown);
  await send();
  expect(asked).toHaveLength(1);
  // Empty although the request is still open: the field doesn't wait for the answer.
  expect(text()).toBe("");
  expect(asked[0]?.record).toMatchObject({
    blackid: "1",
    post_json: { messages: [{ "hx_richmessage_bb.RICH_MESSAGE": { messages: [{ text_msg: { content: "hello" } }] } }] },
  });
  asked[0]?.answer({ postid: "12" });
  await vi.waitFor(() => expect(shown).toHaveBeenCalledWith({ blackid: "1", postid: "12" }));
  expect(handleSend).toHaveBeenCalledWith({ type: "post", isEdit: false, syncToMain: false });
  expect(await readLocalStorage("1", "7", false)).toBeUndefined();
});

test("an answer that comes after a change of board leaves the other board's text alone", async () => {
  const handleSend = vi.fn();
  // Board "2" has its own draft from the start, so a text cleared or overwritten by mistake would
  // show.
  await writeLocalStorage("2", draft("for two"), "7", false);
  const { asked, send, change, text } = await openInput("for one", { handleSend });
  await send();
  await change({ blackInfo: board("2") });
  await vi.waitFor(() => expect(text()).toBe("for two"));
  asked[0]?.answer({ postid: "12" });
  // The vanished draft is the sign that the late answer has been worked through; checked earlier,
  // the next two lines would prove nothing.
  await vi.waitFor(async () => expect(await readLocalStorage("1", "7", false)).toBeUndefined());
  expect(text()).toBe("for two");
  expect(handleSend).not.toHaveBeenCalled();
});

test("a draft comes back once, also when the board's record changes", async () => {
  const { change, text } = await openInput("hello");
  // The same id in a new object: a changed record alone must not count as a change of place.
  await change({ blackInfo: { ...board("1"), name: "renamed" } });
  await flushPromises();
  expect(text()).toBe("hello");
});

/**
 * Takes the first words of each request, so `{"content":"one"}` gives "one", and a record without
 * any gives undefined.
 */
const contentsOf = (asked: ReadonlyArray<{ readonly record: unknown }>): unknown[] =>
  asked.map(({ record }) => /"content":"([^"]*)"/.exec(JSON.stringify(record))?.[1]);
const tokenOf = (one?: { readonly record: unknown }): string => (one!.record as { readonly appinfo: string }).appinfo;

test("what is typed after Enter is the next message; refused, the first one stands again before it, and both wait", async () => {
  const { asked, send, type, text, leaving } = await openInput("one");
  await send();
  await type("two");
  await send();
  await type("three");
  // Two messages were sent but only "one" has been requested: "two" waits for its answer, both are
  // listed as leaving, and "three" is still in the field.
  expect([contentsOf(asked), leaving(), text()]).toEqual([["one"], ["one", "two"], "three"]);
  asked[0]?.answer({ postid: "12" });
  await vi.waitFor(() => expect(contentsOf(asked)).toEqual(["one", "two"]));
  // "three" now queues behind "two", which is the one on its way.
  await send();
  await type("four");
  asked[1]?.refuse(-1);
  // The refused "two", the waiting "three" and the typed "four" come together in the order they
  // were written, a line each.
  await vi.waitFor(() => expect(text()).toBe("two\nthree\nfour"));
  // "three" was not sent past the refused message, and nothing is left in the queue.
  expect([contentsOf(asked), leaving()]).toEqual([["one", "two"], []]);
});

test.each([
  { ret: -54016, says: "未达到发帖要求" },
  { ret: -1, says: "发送失败" },
])("what was refused with $ret stands there again", async ({ ret, says }) => {
  const { asked, send, text, notes } = await openInput("hello");
  await send();
  asked[0]?.refuse(ret);
  await vi.waitFor(() => expect(notes()).toContain(says));
  expect(text()).toBe("hello");
  await send();
  // The second request shows that a refusal frees the place again.
  expect(asked).toHaveLength(2);
});

test("what may have arrived stays a message of its own, also after a crash, and goes before what was typed since", async () => {
  const first = await openInput("收到");
  await first.send();
  // Unlike the codes in the test above, this one doesn't put the text back into the field: the
  // message stays in the leaving list under its own token.
  first.asked[0]?.refuse(-5004);
  await vi.waitFor(() => expect(first.notes()).toContain("发送失败"));
  expect([first.leaving(), first.text()]).toEqual([["收到"], ""]);
  await first.type("收到");
  await first.send(); // waits for the first one once more
  await vi.waitFor(() => expect(first.asked).toHaveLength(2));
  // Takes the page away without unmounting the component, so no cleanup gets the chance to save
  // anything, as in a crash.
  first.page.root.remove();

  // Opened without a draft, so all that shows comes from what the first window had stored.
  const { asked, send, leaving } = await openInput(undefined);
  await vi.waitFor(() => expect(leaving()).toEqual(["收到", "收到"]));
  // The field is empty here; the click sets the waiting messages going again.
  await send();
  // The same token as before the crash marks the request as a repetition of the first message and
  // not a new one.
  expect(tokenOf(asked[0])).toBe(tokenOf(first.asked[0]));
  asked[0]?.answer({ postid: "12" });
  await vi.waitFor(() => expect(contentsOf(asked)).toEqual(["收到", "收到"]));
  // Equal words don't make an equal message: the second "收到" was written separately and has a
  // token of its own.
  expect(tokenOf(asked[1])).not.toBe(tokenOf(asked[0]));
});

test("a message that an earlier version was sending is found again with its token", async () => {
  await writeLocalStorage("1", draft("+1"), "7", false);
  // The messages are serialised first and then stored as a string inside the outer record. Their
  // text equals that of the draft, and the message has to show once as leaving, not in the field
  // as well.
  await keptTexts.write("$7_storage_1_sending", JSON.stringify({ text: JSON.stringify(messagesOf(draft("+1"))), token: "t" }));
  const { asked, send, leaving } = await openInput(undefined);
  await vi.waitFor(() => expect(leaving()).toEqual(["+1"]));
  await send();
  expect(tokenOf(asked[0])).toBe("t");
});

test("a message goes with its picture also when its board has been left before that is up", async () => {
  // Collects the pictures being read; none is finished until the test calls its `onload` or
  // `onerror`.
  const pictures = stubPictures();
  const { asked, send, change, text } = await openInput("look");
  choosePictures(document, "a.png");
  await send();
  // The board is left while the picture is still unread, so the request can only be made from
  // elsewhere.
  await change({ blackInfo: board("2") });
  await vi.waitFor(() => expect(pictures).toHaveLength(1));
  pictures[0]?.onload?.(new Event("load"));
  await vi.waitFor(() => expect(JSON.stringify(asked[0]?.record)).toContain('"file_id":"f1"'));
  // The message belongs to the board where it was sent, not to board "2", which is showing by now.
  expect(asked[0]?.record).toMatchObject({ blackid: "1" });

  // This time nothing is sent: the picture chosen in board "2" is read only after the move to "3"
  // and has to end up in the draft of "2".
  choosePictures(document, "b.png");
  await change({ blackInfo: board("3") });
  await vi.waitFor(() => expect(pictures).toHaveLength(2));
  pictures[1]?.onload?.(new Event("load"));
  await vi.waitFor(async () => expect((await readLocalStorage("2", "7", false))?.imglist).toHaveLength(1));
  expect(text()).toBe("");
});

test("a message waits for a picture that is still being read, and stays when that can't be", async () => {
  const pictures = stubPictures();
  const { asked, send, text, notes } = await openInput("look");
  choosePictures(document, "a.png");
  await send();
  await vi.waitFor(() => expect(pictures).toHaveLength(1));
  pictures[0]?.onerror?.("");
  await vi.waitFor(() => expect(notes()).toContain("上传图片失败"));
  // No request was made without the picture, and the words are still there to be sent again.
  expect([asked.length, text()]).toEqual([0, "look"]);

  // A second try with a readable picture shows that the failed one doesn't block the field.
  choosePictures(document, "b.png");
  await send();
  await vi.waitFor(() => expect(pictures).toHaveLength(2));
  pictures[1]?.onload?.(new Event("load"));
  await vi.waitFor(() => expect(JSON.stringify(asked[0]?.record)).toContain('"file_id":"f1"'));
});

test.each([
  { name: "it is a colleague", found: [{ vid: "8", name: "谢佳" }], more: "", want: [], left: "看 @谢佳" },
  { name: "one writes on and sends", found: [{ vid: "8", name: "谢佳" }], more: " 一下", want: ["看 ", "@8", " 一下"], left: "" },
  { name: "nobody is called so", found: [], more: "", want: ["看 @谢佳"], left: "" },
])("Enter behind a name waits until it is known whose it is: $name", async ({ found, more, want, left }) => {
  const { asked, boardWindow, type, text } = await openInput("看 ");
  // Does nothing until the search has started and put its own `resolve` here, so `answer` has to
  // be called after Enter.
  let answer = (_found: { readonly persons: typeof found }): void => {};
  Object.assign(boardWindow.$utils, { searchContacts: () => new Promise((resolve) => (answer = resolve)) });
  const enter = async (): Promise<void> => {
    // A real key event instead of `send`, since the way through the editor's own key handling is
    // what is tested; the button would pass it by.
    const key = new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true });
    document.querySelector(".ProseMirror")?.dispatchEvent(key);
    await flushPromises();
  };
  await type("@谢佳");
  await enter();
  // The name is still being looked up, so Enter must neither send nor be forgotten.
  expect(asked).toEqual([]);
  if (more) {
    await type(more);
    await enter();
  }
  answer({ persons: found });
  // `want.length && 1` is the number of requests: three expected pieces still mean one message,
  // and an empty list means none.
  await vi.waitFor(() => expect([asked.length, text()]).toEqual([want.length && 1, left]));
  const sent = JSON.stringify(asked[0]?.record ?? {}).matchAll(/"content":"([^"]*)"|"uin":"(\d+)"/g);
  expect([...sent].map(([, words, vid]) => words ?? `@${vid}`)).toEqual(want);
});

test("Enter behind a word that is no name sends also when its board has been left by then", async () => {
  const { asked, boardWindow, change, type } = await openInput("");
  let answer = (_found: { readonly persons: readonly [] }): void => {};
  Object.assign(boardWindow.$utils, { searchContacts: () => new Promise((resolve) => (answer = resolve)) });
  await type("@all");
  const key = new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true });
  document.querySelector(".ProseMirror")?.dispatchEvent(key);
  // The board changes while the search is open, so the Enter is settled after its board has gone
  // from view.
  await change({ blackInfo: board("2") });
  answer({ persons: [] });
  await vi.waitFor(() => expect(contentsOf(asked)).toEqual(["@all"]));
  // The late message still goes to board "1", where Enter was pressed.
  expect(asked[0]?.record).toMatchObject({ blackid: "1" });
});

test("a command that the bot did not get stands there again", async () => {
  const bots: readonly BotCommand[] = [{ vid: "1", name: "bot", webhookid: "5", cmd: "/build", cmd_parm: "nightly" }];
  const { asked, send, text } = await openInput("/build nightly", { bots });
  await send();
  // The one line in the field has been split into the command and its parameter.
  expect(asked[0]?.record).toMatchObject({ robot_cmd: { cmd: "/build", cmd_parm: "nightly", webhookid: "5", blackid: "1" } });
  asked[0]?.refuse(-1);
  await flushPromises();
  expect(text()).toBe("/build nightly");
});

test("a document whose link names nobody goes with the id of whoever has made it", async () => {
  const { asked, boardWindow, send } = await openInput("see");
  // Has a title but no creator, so the id has to be asked for before the message goes.
  const link = { link_url: "https://drive.test/a", title: "Plan", "hx_richmessage_bb.NEW_GYDOC_MESSAGE": { title: "Plan" } };
  boardWindow.store.commit("setDragged", [{ contenttype: 13, "hx_richmessage_bb.LINK_MESSAGE": link }]);
  // Carries nothing itself: what is dragged inside the window was put into the store above, and
  // the drop only triggers its use.
  const dataTransfer = { types: [], files: [], getData: () => "" };
  const drop = Object.assign(new Event("drop", { bubbles: true }), { dataTransfer });
  document.querySelector(".ProseMirror")?.dispatchEvent(drop);
  await flushPromises();
  await send();
  // The empty object matches whatever the first message is; only the link behind it matters, with
  // the "9" that the server gave as creator.
  expect(asked[0]?.record).toMatchObject({
    post_json: {
      messages: [{}, { "hx_richmessage_bb.LINK_MESSAGE": { "hx_richmessage_bb.NEW_GYDOC_MESSAGE": { creator_id: "9" } } }],
    },
  });
});

test("a reply goes below its post, and to the board when the member says so", async () => {
  // A draft of a reply is stored under the id of its post, with `true` for a reply, and so is kept
  // apart from that of the board.
  await writeLocalStorage("12", draft("agreed"), "7", true);
  const postInfo = { blackid: "1", postid: "12" } as BlackboardPost;
  const { asked, boardWindow, send, text, change } = await openInput("for the board");
  await change({ from: "postDetail", postInfo });
  // The reply's draft takes the place of "for the board" as soon as the post is opened.
  await vi.waitFor(() => expect(text()).toBe("agreed"));
  const shown = vi.fn();
  boardWindow.$bus.on("CREATE_POSTREPLY", shown);
  document.querySelector<HTMLElement>(".nb_messageEditor_sync")?.click();
  await flushPromises();
  await send();
  // The click on the sync box above is what turns `reply_type` into 1.
  expect(asked[0]).toMatchObject({
    method: "BlackboardManager.createBlackBoardPostReply",
    record: { blackid: "1", postid: "12", reply_type: 1 },
  });
  expect(text()).toBe("");
  asked[0]?.answer({ postid: "12", replyid: "3" });
  await vi.waitFor(() => expect(shown).toHaveBeenCalledWith({ blackid: "1", postid: "12", replyid: "3" }));
  await vi.waitFor(async () => expect(await readLocalStorage("12", "7", true)).toBeUndefined());
});

/**
 * Has only the fields that an edit needs; post "3" on board "1" is what the requests below refer
 * to.
 */
const olderPost = (content: string): BlackboardPost => {
  const messages = [{ "hx_richmessage_bb.RICH_MESSAGE": { messages: [{ content_type: 0, text_msg: { content } }] } }];
  return { blackid: "1", postid: "3", content_json: { messages } } as unknown as BlackboardPost;
};

test("what is being written waits while an older post is changed, also in a board that was closed since", async () => {
  const { asked, boardWindow, change, send, text } = await openInput("new");
  boardWindow.store.commit("setEdtingMsg", olderPost("old"));
  await vi.waitFor(() => expect(text()).toBe("old"));
  // The same board now has a constraint on posting, yet the change of an older post must still go
  // through.
  await change({ blackInfo: { ...board("1"), post_constraint: { constraint_type: 1 } } });
  await send();
  // A modifying call with the post's id: no second post may come of an edit.
  expect(asked[0]).toMatchObject({ method: "BlackboardManager.modifyBlackBoardPost", record: { postid: "3" } });
  await change({ blackInfo: board("1") });
  asked[0]?.answer({ postid: "3" });
  // Sending the edit must not drop the board's own draft; "new" comes back as soon as the edit has
  // arrived.
  await vi.waitFor(() => expect(text()).toBe("new"));
});

test("another text for an older post stands there again after a look elsewhere, or when it was refused", async () => {
  const { asked, boardWindow, change, send, text, type } = await openInput("");
  const edit = (): void => boardWindow.store.commit("setEdtingMsg", olderPost("old"));
  edit();
  await vi.waitFor(() => expect(text()).toBe("old"));
  // Typed at the end of the post's text, "old" becomes "older", which is told apart easily from
  // the post as it stands.
  await type("er");
  await change({ blackInfo: board("2") });
  boardWindow.store.commit("setEdtingMsg", undefined);
  await change({ blackInfo: board("1") });
  // The unfinished edit belongs to the post: without an edit going on, the board's own field is
  // empty.
  expect(text()).toBe("");
  edit();
  // The kept edit wins over the post's own text, which would read "old".
  await vi.waitFor(() => expect(text()).toBe("older"));

  await send();
  expect(text()).toBe("");
  asked[0]?.refuse(-1);
  // A refused edit returns to the field in the same way as a refused new post.
  await vi.waitFor(() => expect(text()).toBe("older"));
  await send();
  asked[1]?.answer({ postid: "3" });
  await flushPromises();
  edit();
  await vi.waitFor(() => expect(text()).toBe("old")); // as the post reads by now
});
