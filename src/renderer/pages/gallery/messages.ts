/*
 * Shows the notification centre with a list chosen by the "show" parameter of the page's address.
 * That name picks the samples, which get ids and times once at load, and answerList then serves
 * them in pages as the server would. The list is mutable state: asking for an unknown id adds a
 * message that later queries also return.
 */
import { h, type Component } from "vue";
import type { NotifyList, NotifyMessage, NotifyQuery } from "@/common/contract/notifyManager";
import { MessageType, SpaceEvent } from "@/common/wire/messages";
import { longName } from "@/renderer/pages/gallery/sampleTexts";
import NotifyCenter from "@/renderer/pages/notifyCenter/NotifyCenter.vue";

const nowS = Math.floor(Date.now() / 1000);
const card = { row1: "你已加入共享空间", row2: "桌面端 3.0 项目", row3: "陈思远 将你添加为可编辑成员", icon_url: "" };
const apply = {
  title: "林晨曦 申请访问「成本核算 2026Q3.xlsx」",
  description: "2026 年度预算（机密）/第三季度",
  reason: "核对外观件的报价，只看第二张表。",
  image_url: "",
  apply_corp_name: "北屿设计",
  task_id: "1",
  approve_text: "授予权限",
  menu: [
    { key: 4, text: "仅预览" },
    { key: 1, text: "可下载" },
  ],
  finish: false,
  finish_info: "",
};
const mention = {
  title_msg: { content: ["赵佳琪 在文档中提到了你"] },
  title: "用户访谈提纲（第二轮）",
  content: "@周雨桐 第 3 题的措辞请再看一下，访谈周四开始。",
  image_url: "",
  doc_url: "https://drive.test/scrivo/word?docid=w2_1",
};
const forwarded = {
  ...card,
  row1: "文件已转发给你",
  row2: "Quarterly Review.pptx",
  row3: "Emily Carter",
  msgtype: 0,
  file_forward_info: {
    store_info: { file_id: "5_f.1", name: "Quarterly Review.pptx" },
    link_info: { url: "https://drive.test/cgi-bin/disk/s?k=1" },
  },
};

/**
 * Leaves out id and time, which depend on the position in the list and are added when all is
 * built.
 */
type Sample = Omit<NotifyMessage, "msg_id" | "msg_time">;
const spaceCard = { ...card, msgtype: SpaceEvent.MT_BeAddMember, file_id: "", space_id: "5", dest_id: "" };
/**
 * Covers the different message shapes, two of them with no body: the recalled one and type 99. In
 * the text with a link, positions count from 0 and the end is exclusive: 12 to 16 covers the last
 * four characters. The application card appears twice, finished and still open.
 */
const kinds: readonly Sample[] = [
  { type: MessageType.spaceEvent, card_message: spaceCard },
  { type: MessageType.documentMention, at_message: mention },
  { type: MessageType.boardMention, white_board_card: { ...mention, doc_url: "", space_id: "5" } },
  { type: 0, share_apply_card: { ...apply, finish: true, finish_info: "周雨桐 已同意，可下载" } },
  { type: MessageType.recalled },
  { type: MessageType.text, message: "存储空间已使用 92%。查看用量", link_message: { begin_pos: 12, end_pos: 16, url: "" } },
  {
    type: MessageType.markdown,
    message: "<h2>本周更新</h2><ul><li>上传更快</li></ul><blockquote>谢谢</blockquote><pre>npm</pre>",
  },
  {
    type: MessageType.text,
    h5_message: { title: "春季发布会回顾", pic_url: "/missing.png", pc_jump_url: "a", app_jump_url: "" },
  },
  { type: MessageType.fileForwarded, share_approve_card: forwarded },
  { type: 99 },
  { type: 0, share_apply_card: apply },
];
const long: readonly Sample[] = [
  { type: MessageType.text, message: `<b>${longName}</b>` },
  { type: MessageType.spaceEvent, card_message: { ...spaceCard, row1: longName, row2: longName, row3: longName } },
  { type: MessageType.documentMention, at_message: { ...mention, title: longName, content: longName } },
  { type: 0, share_apply_card: { ...apply, title: longName, description: longName, apply_corp_name: longName } },
];
/**
 * The number of extra lines follows the remainder by 4, so heights vary: message 4 has none, 5 has
 * one and 7 has three.
 */
const texts = (length: number): readonly Sample[] =>
  Array.from({ length }, (_, at) => ({ type: MessageType.text, message: `${at}${"<br>……".repeat(at % 4)}` }));

/**
 * Keys serve both as values of "show" and as names in messageWindows, so an entry added here gets
 * its window automatically.
 */
const lists: Readonly<Record<string, readonly Sample[]>> = {
  messages: kinds,
  "messages-long": long,
  "messages-many": texts(90),
  "messages-thousands": texts(3_000),
  "messages-empty": [],
};
/**
 * Set apart from the lists themselves; a name without an entry counts 0 unread.
 */
const unread: Readonly<Record<string, number>> = { "messages-many": 50, "messages-thousands": 2_000 };
const shown = new URLSearchParams(location.search).get("show") ?? "";
/**
 * Oldest first, 3,000 seconds apart: of 90 messages the first is 270,000 seconds old and the last
 * 3,000. An unknown name gives an empty list.
 */
const all = (lists[shown] ?? []).map((sample, at, { length }): NotifyMessage => ({
  ...sample,
  msg_id: String(at),
  msg_time: nowS - (length - at) * 3_000,
}));

/** As the server does; an id that it has not had is that of a new message. */
function answerList({ before, limit = 20, ids = [] }: NotifyQuery): NotifyList {
  if (shown === "messages-failed") throw -1;
  // The check runs again for each id, so one that is repeated in a request is added once. A new
  // message is timed nowS and goes to the end, which keeps the order by time.
  for (const msg_id of ids)
    if (!all.some((known) => known.msg_id === msg_id)) all.push({ type: 1, msg_id, msg_time: nowS, message: `new ${msg_id}` });
  // Follows the order of the list, not that of the requested ids.
  const named = all.filter(({ msg_id }) => ids.includes(msg_id));
  // The message named by before is itself excluded, so the oldest id of one page can be passed to
  // get the next.
  const end = before === undefined ? all.length : all.findIndex(({ msg_id }) => msg_id === before);
  // With 90 messages and a limit of 20 the first page is 70 to 89; before "70" gives 50 to 69.
  // Near the beginning the start is held at 0, the page gets shorter and has_more turns false.
  const start = Math.max(end - limit, 0);
  return {
    items: ids.length > 0 ? named : all.slice(start, end),
    has_more: start > 0,
    unread: unread[shown] ?? 0,
  };
}

export const messageAnswers = {
  "NotifyManager.getList": (query: unknown) => answerList(query as NotifyQuery),
  "NotifyManager.getRedPoint": () => ({ unread: 0 }),
};

/** In its own size. */
const sample = (): unknown => h("div", { style: "width: 510px; height: 584px" }, [h(NotifyCenter)]);
/**
 * The names all map to the same component, since the content depends on the address and not on the
 * key. "messages-failed" is added by hand because it has no list and makes answerList throw.
 */
export const messageWindows: Readonly<Record<string, Component>> = Object.fromEntries(
  [...Object.keys(lists), "messages-failed"].map((name) => [name, sample as Component]),
);
