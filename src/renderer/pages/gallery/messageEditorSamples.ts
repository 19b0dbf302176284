/*
 * Shows the message editor in different states, each inside its own board window with its own
 * store. A sample stores the draft, creates and provides the window, fills its store and then
 * renders Input; an optional prepare step follows once Input is mounted. The table at the end
 * varies the props, the stored draft or that last step.
 */
import { defineComponent, h, provide, type Component } from "vue";
import type { BlackboardInfo, BlackboardPost, BotCommand } from "@/common/contract/boardRecords";
import { boardWindowKey, createBoardWindow, type BoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import Input from "@/renderer/pages/blackboard/components/messageEditor/Input.vue";
import { writeLocalStorage, type KeptDraft } from "@/renderer/pages/blackboard/components/messageEditor/drafts";
import type { EditorData, InputProps } from "@/renderer/pages/blackboard/components/messageEditor/inputProps";
import { usePlatform } from "@/renderer/platform/platform";

/**
 * The id is a string because a JavaScript number can't hold 19 digits exactly. The cast leaves
 * other fields of BlackboardInfo undefined.
 */
const board = {
  blackboard_id: "9223372036854775001",
  name: "手持终端 3.0 试产",
  creator_vid: "2",
  team_info: { teamid: "1", team_name: "终端产品部" },
} as unknown as BlackboardInfo;
const post = { blackid: board.blackboard_id, postid: "7001", content_json: { messages: [] } } as unknown as BlackboardPost;

const bot = { vid: "10977524091715585", webhookid: "11", name: "构建播报", type: 0 };
/**
 * The first two commands share one webhookid and the third has another, though vid is the same in
 * all three.
 */
const bots: readonly BotCommand[] = [
  { ...bot, cmd: "/发布", cmd_parm: "[版本号]", description: "把固件发布给试产设备" },
  { ...bot, cmd: "/构建", cmd_parm: "固件 nightly", description: "重新构建昨晚的固件" },
  { ...bot, name: "行政助手", webhookid: "12", cmd: "/排班", cmd_parm: "[日期]", description: "查看当天谁值班" },
];

/**
 * The first contact has the id "1", the same one that is committed as WHOAMI, so the writer is
 * among the recent contacts.
 */
const contacts = ["周雨桐", "李文博", "Anna Müller"].map((name, at) => ({ userId: String([1, 102, 103][at]), name }));
const others = ["手持终端 3.0 试产", "固件发布", "电池供应商协调与来料检验"].map((name, at) => ({
  info: { ...board, name, blackboard_id: String(9001 + at) },
}));

/** The editor at the foot of a page, in a window of boards. */
const sample = (
  props: Partial<InputProps> = {},
  {
    written,
    prepare = () => {},
  }: { readonly written?: KeptDraft; readonly prepare?: (window: BoardWindow, board: BlackboardInfo) => void } = {},
): Component =>
  defineComponent(() => {
    // Spreading the given board keeps its constraints while the id is replaced; Input below
    // therefore takes blackInfo after props, or the old id would win.
    const blackInfo = { ...(props.blackInfo ?? board), blackboard_id: String(Date.now()) }; // else an earlier draft comes back
    // Stored before Input exists, under the new board id. Samples without a draft pass undefined.
    void writeLocalStorage(blackInfo.blackboard_id, written, "1", false);
    const boardWindow = createBoardWindow(usePlatform(), () => {});
    // Has to run during setup, since Vue ties provide to the component being set up; Input, as a
    // descendant, can then inject the window.
    provide(boardWindowKey, boardWindow);
    boardWindow.store.commit("setWHOAMI", "1");
    boardWindow.store.commit("setRecentContacts", contacts);
    boardWindow.store.commit("setBlackboardList", others);
    const style = "display: flex; flex-direction: column; justify-content: flex-end; height: 100%; padding: 24px";
    // Lives in the setup closure, outside the render function, so it survives re-renders.
    let isPrepared = false;
    return () =>
      h("main", { style: `${style}; background: var(--nb_surface)` }, [
        h(Input, {
          from: "",
          bots,
          // The comma expression runs prepare and yields true, so a second mounting of the vnode
          // skips it. Running after mounting means that the commit reaches an editor already
          // there.
          onVnodeMounted: () => void (isPrepared ||= (prepare(boardWindow, blackInfo), true)),
          ...props,
          blackInfo,
        }),
      ]);
  });

const text = (content: string) => ({
  "hx_richmessage_bb.RICH_MESSAGE": { messages: [{ content_type: 0 as const, text_msg: { content } }] },
});

/**
 * The SVG stands unescaped in the URL, so colours must be names: the "#" of a hex colour would
 * start a fragment and cut the image short.
 */
const drawing = (colour: string): string =>
  `data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" width="88" height="66"><rect width="88" height="66" fill="${colour}"/></svg>`;
/**
 * Width and height repeat the 88 by 66 of the drawing; change them together.
 */
const picture = (file_id: string, colour: string) => ({
  file_id,
  file_name: "a.png",
  width: 88,
  height: 66,
  url: drawing(colour),
});
/**
 * Holds a single paragraph. The extra fields come last, so they can add pictures, a document or
 * messages still being sent.
 */
const draft = (content: string, more: Partial<EditorData> = {}): EditorData => ({
  data: [{ children: [{ text: content }] }],
  imglist: [],
  ...more,
});

/**
 * Every upload gets the same file_id, and writing a file returns the path it was given without
 * storing anything.
 */
export const messageEditorAnswers: Readonly<Record<string, (...args: readonly never[]) => unknown>> = {
  "BlackboardManager.uploadPic": () => ({ file_id: "1" }),
  "BlackboardManager.writeFileBase64Str": (path: string) => path,
};

/** Messages being written. */
export const messageEditorWindows: Readonly<Record<string, Component>> = {
  "message-editor": sample(),
  "message-editor-reply": sample({ from: "postDetail", postInfo: post }),
  "message-editor-rules": sample({
    blackInfo: { ...board, send_post_constraint: { type: 1, must_add_attachment: true, lest_word_num: 10 } },
  }),
  "message-editor-pictures": sample(
    {},
    {
      written: draft("样机照片，最后一张等会儿补。", {
        imglist: [picture("1", "lightsteelblue"), picture("2", "tan"), picture("3", "thistle")],
      }),
    },
  ),
  "message-editor-leaving": sample(
    {},
    { written: { ...draft("再补充一点："), sending: [{ ...draft("结论在这里，有不同意见直接写在表里。"), token: "1" }] } },
  ),
  "message-editor-document": sample(
    {},
    {
      written: draft("结论在这里，有不同意见直接写在表里。", {
        lettrioItem: {
          doc_url: "https://drive.example/cgi-bin/doc/scrivo/excel?docid=e2_1",
          name: "试产问题清单与责任人 2026Q3",
          share_code: "",
          creatorVid: "102",
          corpid: "1",
          type: 21,
          creatorName: "李文博",
        },
      }),
    },
  ),
  "message-editor-closed": sample({ blackInfo: { ...board, post_constraint: { constraint_type: 1 } } }),
  "message-editor-changed": sample(
    {},
    {
      // Takes the id made during setup, because post carries the id of the unchanged board and the
      // edited message would otherwise belong to a different one.
      prepare: ({ store }, { blackboard_id: blackid }) =>
        store.commit("setEdtingMsg", {
          ...post,
          blackid,
          content_json: { messages: [text("结论在这里，有不同意见直接写在表里。")] },
        }),
    },
  ),
};
