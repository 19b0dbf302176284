import type { BotAction, BotAttachment, BotCommand, PostContent, RichMessage } from "@/common/contract/boardRecords";

/** Bots have ids of kind 39. */
const vidOfBot = (number: number): string => String((39n << 48n) + BigInt(number));

type Bot = {
  readonly vid: string;
  readonly name: string;
  readonly webhookid: string;
  readonly commands: ReadonlyArray<Omit<BotCommand, "vid" | "name" | "webhookid">>;
  /** What it says to a command. */
  readonly answer: (command: string, parameter: string) => PostContent;
  /** Addresses that it explains in the boards where it is. */
  readonly urlShared: string;
};

const body = "hx_richmessage_bb.MARKDOWN_MESSAGE";

export const writeCard = (title: string, content: string, ...attachments: readonly BotAttachment[]): PostContent => ({
  messages: [{ contenttype: 80, [body]: { content, attachments } }],
  message_title: title,
});

const action = (name: string, type: number, text: string, more: Partial<BotAction> = {}): BotAction => ({
  name,
  value: name,
  type,
  text,
  replace_text: "",
  border_color: "#3370ff",
  text_color: "3370ff",
  ...more,
});

const buildCard = (branch: string): PostContent =>
  writeCard(
    `构建完成：${branch}`,
    `**构建完成** \`${branch}\`\n\n- 耗时 4 分 12 秒\n- 318 个测试通过`,
    {
      type: 0,
      callback_id: "release",
      attachment_result: {
        actions: [
          action("release", 0, "发布", { replace_text: "已选择发布" }),
          action("hold", 0, "暂缓", { replace_text: "已选择暂缓", border_color: "#d54941", text_color: "#d54941" }),
        ],
        attachment_end_time: Math.floor(Date.now() / 1000) + 30 * 86_400,
        robot_id: vidOfBot(1),
        blackboard_id: "",
      },
    },
    {
      type: 0,
      callback_id: "more",
      actions: [action("comment", 1, "写评论"), action("log", 2, "查看日志", { link_url: "https://www.example.com/build/318" })],
    },
  );

const onCall = (day: string): PostContent =>
  writeCard(`值班：${day}`, `${day || "今天"}值班：<@lead>，电话 8800。`, {
    type: 1,
    callback_id: "hint",
    text_area: { content: "> 夜间请先打电话" },
  });

const bots: readonly Bot[] = [
  {
    vid: vidOfBot(1),
    name: "构建机器人",
    webhookid: "build",
    commands: [
      { cmd: "build", cmd_parm: "[分支]", description: "构建一个分支", type: 0 },
      { cmd: "构建", cmd_parm: "main", description: "构建主分支", type: 0, ori_cmd: "build" },
      { cmd: "report", cmd_parm: "[版本]", description: "打开版本报告", type: 1, url: "https://www.example.com/report" },
    ],
    answer: (_command, branch) => buildCard(branch || "main"),
    urlShared: "builds.example.com",
  },
  {
    vid: vidOfBot(2),
    name: "值班助手",
    webhookid: "oncall",
    commands: [{ cmd: "值班", cmd_parm: "[日期]", description: "查询谁在值班", type: 0 }],
    answer: (_command, day) => onCall(day),
    urlShared: "",
  },
  { vid: vidOfBot(3), name: "访客登记", webhookid: "visitors", commands: [], answer: () => buildCard("main"), urlShared: "" },
];

export const findBot = (vid: string): Bot | undefined => bots.find((bot) => bot.vid === vid);
export const findWebhook = (id: string): Bot | undefined => bots.find(({ webhookid }) => webhookid === id);
export const botVids: readonly string[] = bots.map(({ vid }) => vid);

/** One that understands nothing has a single entry without a command. */
export const commandsOf = ({ vid, name, webhookid, commands }: Bot): BotCommand[] =>
  (commands.length > 0 ? commands : [{}]).map((command) => ({ vid, name, webhookid, ...command }));

/** The card once a member has used one of its buttons. */
export function markUsed(content: PostContent, callbackId: string, name: string, vid: string): PostContent {
  const mark = (one: BotAction): BotAction =>
    one.name === name ? { ...one, clicked_on_blackboard: [...(one.clicked_on_blackboard ?? []), { vid }] } : one;
  const markAttachment = (one: BotAttachment): BotAttachment =>
    one.callback_id === callbackId
      ? {
          ...one,
          ...(one.actions && { actions: one.actions.map(mark) }),
          ...(one.attachment_result && {
            attachment_result: { ...one.attachment_result, actions: one.attachment_result.actions.map(mark) },
          }),
        }
      : one;
  const markMessage = (message: RichMessage): RichMessage => {
    const card = message[body];
    return card ? { ...message, [body]: { ...card, attachments: (card.attachments ?? []).map(markAttachment) } } : message;
  };
  return { ...content, messages: content.messages.map(markMessage) };
}
