/*
 * Runs the whole NotifyCenter page over a small server that lives in an array of messages. `open`
 * mounts the page and hands back that same array, so a test changes what the server knows by
 * writing to it, and the page learns of it only by asking again. Calls to the service are gathered
 * in `asked`, and messages to the main window in `sentToMain`. The tests click or emit shell
 * events, and then wait for the page, since each answer comes asynchronously.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test, vi } from "vitest";
import type { ApplyCard, NotifyMessage, NotifyQuery } from "@/common/contract/notifyManager";
import NotifyCenter from "@/renderer/pages/notifyCenter/NotifyCenter.vue";
import { openTestPage } from "@/renderer/testPage.fixture";

type Sample = Partial<NotifyMessage>;
const server = "https://drive.test";

/** The window over a server with these messages, which a test may change. */
async function open(samples: readonly Sample[], approve: () => unknown = () => undefined) {
  // Ids and times follow the place in the array: the third sample gets id "2" and time 3. The
  // sample is spread last, so its own fields win over these.
  const messages = samples.map((sample, at): NotifyMessage => ({ msg_id: String(at), msg_time: at + 1, type: 0, ...sample }));
  const asked: Array<readonly [string, unknown]> = [];
  const answers: Readonly<Record<string, (query: NotifyQuery) => unknown>> = {
    "NotifyManager.getList": ({ ids, before, limit = 0 }) => {
      // Pages are cut from the newest end. With 30 messages and a limit of 20 the first page is 10
      // to 29 with more to come; asking before "10" gives end 10 and start 0, so 0 to 9 and no
      // more.
      const end = before === undefined ? messages.length : messages.findIndex(({ msg_id }) => msg_id === before);
      const start = Math.max(end - limit, 0);
      const items = ids ? messages.filter(({ msg_id }) => ids.includes(msg_id)) : messages.slice(start, end);
      return { items, has_more: start > 0, unread: 0 };
    },
    "NotifyManager.getRedPoint": () => ({ unread: 0 }),
    "FileAuthManager.approveNotifyCardFileAuth": approve,
    "RestManager.getAdminServerConfigBashUrl": () => server,
  };
  const service = (method: string, [query]: readonly unknown[]): unknown => {
    // Noted before the answer is worked out, so that a call whose answer throws is in the list as
    // well.
    asked.push([method, query]);
    return answers[method]?.(query as NotifyQuery);
  };
  const sentToMain: unknown[] = [];
  const getMainWindow = async () => ({ send: async (...message: unknown[]) => void sentToMain.push(message) });
  const shell = {
    modules: { windowManager: { getMainWindow: getMainWindow as never }, loginAccount: { vid: "1", corpId: "1" } },
  };
  const page = await openTestPage(NotifyCenter, { shell, service });
  // The list arrives after the mount, so a test starts only once a message or a state notice is
  // drawn.
  await vi.waitFor(() => expect(page.root.querySelectorAll("li, .nb_state")).not.toHaveLength(0));
  return { ...page, messages, asked, sentToMain };
}

const space = { row1: "", row2: "a.txt", row3: "", icon_url: "", file_id: "f", space_id: "s", dest_id: "d" };
const jump = (place: object): unknown => ["jumpToFilePosByOtherWindow", place];
const link = { store_info: { file_id: "f", name: "a.txt" }, link_info: { url: `${server}/a` } };
const mention = { title: "周报", content: "", image_url: "" };
const page = { title: "t", pic_url: "", pc_jump_url: "", app_jump_url: `${server}/app` };

/** What a click on the card, or on the link in it, leads to: an address, or a place in the main window. */
const cases: ReadonlyArray<{ readonly name: string; readonly message: Sample; readonly leadsTo?: unknown }> = [
  {
    name: "a file",
    message: { type: 3, card_message: { ...space, msgtype: 7 } },
    leadsTo: jump({ id: "f", topId: "s", folderid: "d" }),
  },
  { name: "a deleted file", message: { type: 3, card_message: { ...space, msgtype: 8 } } },
  {
    name: "a board's mention",
    message: { type: 13, white_board_card: { ...mention, space_id: "s" } },
    leadsTo: jump({ topId: "s" }),
  },
  {
    name: "a document's mention",
    message: { type: 5, at_message: { ...mention, doc_url: `${server}/doc` } },
    leadsTo: `${server}/doc`,
  },
  {
    name: "a forwarded file",
    message: { type: 11, share_approve_card: { ...space, msgtype: 0, file_forward_info: link } },
    leadsTo: `${server}/a`,
  },
  { name: "a refusal", message: { type: 11, share_approve_card: { ...space, msgtype: 0 } } },
  { name: "a page for phones", message: { h5_message: page }, leadsTo: `${server}/app` },
  {
    name: "a link in a text",
    message: { message: "看这里！", link_message: { begin_pos: 1, end_pos: 3, url: `${server}/b` } },
    leadsTo: `${server}/b`,
  },
  {
    name: "an empty link in a text",
    message: { message: "看这里！", link_message: { begin_pos: 1, end_pos: 1, url: `${server}/b` } },
  },
  { name: "a kind of tomorrow", message: { type: 77 }, leadsTo: `${server}/disk/downloadapp?from=1` },
  { name: "a card without its record", message: { type: 3, message: "x" }, leadsTo: `${server}/disk/downloadapp?from=1` },
];
test.each(cases)("$name leads where it says", async ({ message, leadsTo }) => {
  const { root, bridge, sentToMain } = await open([message]);
  const buttons = [...root.querySelectorAll<HTMLElement>("li button")];
  // A case without `leadsTo` must offer nothing to click at all.
  expect(buttons).toHaveLength(leadsTo ? 1 : 0);
  buttons[0]?.click();
  // Places go to the main window as a command with its arguments, while addresses are looked for
  // among the calls over the bridge.
  if (typeof leadsTo !== "string") return vi.waitFor(() => expect(sentToMain).toEqual(leadsTo ? [leadsTo] : []));
  await vi.waitFor(() => expect(bridge.sent.flat()).toContain(leadsTo));
});

const apply: ApplyCard = {
  title: "何天宇 申请访问「<b>.xlsx」",
  description: "",
  reason: "",
  image_url: "",
  apply_corp_name: "",
  task_id: "7",
  approve_text: "授予权限",
  menu: [{ key: "4", text: "仅预览" }],
  finish: false,
  finish_info: "",
};
const press = (root: HTMLElement, text: string): void =>
  [...root.querySelectorAll<HTMLElement>("li button")].find((one) => one.textContent?.trim() === text)?.click();
/**
 * Searched in the whole document and not in the page's root; no note on view reads as an empty
 * string.
 */
const notes = (): string => document.querySelector(".nb_toast, .nb_note")?.textContent ?? "";

test("a request for access is answered once, however often one clicks, and then says how", async () => {
  let finish = (): void => {};
  // Stays open until `finish` is called, which keeps the first request under way during the clicks
  // that follow.
  const answered = new Promise<void>((resolve) => (finish = resolve));
  const { root, messages, asked } = await open([{ share_apply_card: apply }], () => answered);
  press(root, "同意");
  press(root, "同意");
  await flushPromises();
  // The opposite answer is tried after the page has had time to react to the first click, and must
  // not be sent either.
  press(root, "拒绝");
  // The server's record changes before the request is let go, because the page reads the message
  // again once it is answered.
  messages[0] = { ...(messages[0] as NotifyMessage), share_apply_card: { ...apply, finish: true, finish_info: "我 已同意" } };
  finish();
  await vi.waitFor(() => expect(root.querySelector("li")?.textContent).toContain("我 已同意"));
  // The menu's only key is the text "4", and the request is expected to carry it as the number 4.
  // Calls for the list are filtered out.
  expect(asked.filter(([method]) => method.startsWith("FileAuth"))).toEqual([
    ["FileAuthManager.approveNotifyCardFileAuth", { taskid: "7", auth: 4 }],
  ]);
  expect(root.querySelectorAll("li button")).toHaveLength(0);
});

test("who answers second sees who was first, and hears of no failure; any other failure is told, and can be tried again", async () => {
  const { root, messages } = await open([{ share_apply_card: apply }], () => {
    throw -1;
  });
  press(root, "拒绝");
  await vi.waitFor(() => expect(notes()).toContain("操作失败"));
  // Taken away by hand, so that the check for an empty note at the end can only meet a new one.
  document.querySelector(".nb_toast, .nb_note")?.remove();

  // The request still throws, but the message now says that somebody else has finished it, which
  // is what tells this failure from the first.
  messages[0] = { ...(messages[0] as NotifyMessage), share_apply_card: { ...apply, finish: true, finish_info: "林晨曦 已拒绝" } };
  press(root, "同意");
  await vi.waitFor(() => expect(root.querySelector("li")?.textContent).toContain("林晨曦 已拒绝"));
  // Gives a late failure note the time to appear before its absence is checked.
  await flushPromises();
  expect(notes()).toBe("");
});

test("a change further back than the list goes adds nothing to its end, and after a break nothing is missing", async () => {
  const text = (at: number): Sample => ({ type: 1, message: `${at}` });
  const { root, bridge, messages, asked } = await open(Array.from({ length: 30 }, (_, at) => text(at)));
  // Each text is drawn inside a shadow root, which a query from the page does not enter, so its
  // last child is read there.
  const ids = (): string[] =>
    [...root.querySelectorAll(".nb_serverMarkup > div")].map((one) => one.shadowRoot?.lastChild?.textContent ?? "");
  const push = (msg_id: string): void =>
    bridge.emit("receiveNotifyCenterNoticeInfo", { notify_type: 20011, msg_detail: JSON.stringify({ msg_id }) });
  const numbers = (from: number, to: number): string[] => Array.from({ length: to - from }, (_, at) => String(from + at));
  expect(ids()).toEqual(numbers(10, 30));

  // Message 3 is older than 10, the first in the list, and the list knows that older ones exist,
  // so its change must be left out.
  push("3");
  await vi.waitFor(() => expect(asked).toContainEqual(["NotifyManager.getList", { ids: ["3"] }]));
  // The server gains 30 to 74, but only 30 is announced, as if the other notices were lost.
  for (let at = 30; at < 75; at++) messages.push({ msg_id: `${at}`, msg_time: at + 1, type: 1, message: `${at}` });
  push("30");
  await vi.waitFor(() => expect(ids()).toEqual(numbers(10, 31)));
  bridge.emit("nimbra_ws_connected");
  // Reading again asks for 21 at a time, as many as are listed: 54 to 74, 33 to 53, 12 to 32, then
  // 0 to 11. It stops there because 10, the oldest one listed before, is found.
  await vi.waitFor(() => expect(ids()).toEqual(numbers(0, 75)));
});
