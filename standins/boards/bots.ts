/*
 * Holds a fixed table of bots and writes the cards with which they answer. A command leads to the
 * bot's `answer`, which builds the content of a post through `writeCard` or, for visitors, in a
 * second layout. After a click `markUsed` returns a copy of such content with the member noted on
 * the button. It leaves its input alone, so the caller has to store the result.
 */
import type { BotAction, BotAttachment, BotCommand, BotSections, PostContent, RichMessage } from "@/common/contract/boardRecords";
import { boards } from "@/common/packageFacts";

/** Bots have ids of kind 39. */
const vidOfBot = (number: number): string => String((39n << 48n) + BigInt(number));

/**
 * A bot is found by `vid` as a member of a board and by `webhookid` in a command. Both have to be
 * unique in the table, since a search takes the first match.
 */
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

/**
 * The name also serves as the value. `more` is spread last and wins over the defaults, as the
 * border colour of "hold" does.
 */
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

/** To a page that wants to know who comes. */
const signInLink =
  `https://${boards.botSignIn}/signin/authorize?` +
  `redirect_uri=${encodeURIComponent("https://www.example.com/approve")}#talkora_redirect`;

/**
 * The buttons of the first attachment lie in `attachment_result`, those of the second directly in
 * `actions`; `markUsed` covers both places. The end time is in seconds and counted anew for each
 * card, 30 × 86 400 = 2 592 000 after it is built.
 */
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
      actions: [
        action("comment", 1, "写评论"),
        action("approve", 2, "登录后审批", { link_url: signInLink }),
        action("log", 2, "查看日志", { link_url: "https://www.example.com/build/318" }),
      ],
    },
  );

/**
 * A command without a day brings an empty text, which `||` replaces with "今天"; `??` would let it
 * through.
 */
const onCall = (day: string): PostContent =>
  writeCard(`值班：${day || "今天"}`, `${day || "今天"}值班：王工，电话 8800。`, {
    type: 1,
    callback_id: "hint",
    text_area: { content: "> 夜间请先打电话" },
  });

/** In the second layout. */
const visitorCard = (): PostContent => {
  const title = "访客：Frau Krüger，明天 10:00";
  // The buttons share one `interaction_type` and differ in `interaction_data` alone, so marking
  // has to compare both.
  const button = (text: string, data: string) => ({
    text,
    border_color: "3370ff",
    text_color: "#3370ff",
    interaction: { interaction_type: "visitor", interaction_data: data, replace_text: `已${text}` },
  });
  const layout: BotSections = {
    sections: [{ content: `**${title}**`, actions: [button("接待", "meet"), button("婉拒", "decline")] }],
  };
  // The layout is stored as JSON text inside the card, so a change to it means parsing and writing
  // it again.
  const card = { content: title, sections_message: { msg_json: JSON.stringify(layout) } };
  return { messages: [{ contenttype: 80, [body]: card }], message_title: title };
};

/**
 * The number in `vidOfBot` makes the ids differ: bot 1 is 39 × 2^48 + 1 = 10977524091715585. That
 * is above 2^53, which is why ids are reckoned as BigInt and kept as text.
 */
const bots: readonly Bot[] = [
  {
    vid: vidOfBot(1),
    name: "构建机器人",
    webhookid: "build",
    commands: [
      { cmd: "/build", cmd_parm: "[分支]", description: "构建一个分支", type: 0 },
      { cmd: "/构建", cmd_parm: "main", description: "构建主分支", type: 0, ori_cmd: "/build" },
      { cmd: "/report", cmd_parm: "[版本]", description: "打开版本报告", type: 1, url: "https://www.example.com/report" },
    ],
    answer: (_command, branch) => buildCard(branch || "main"),
    urlShared: "builds.example.com",
  },
  {
    vid: vidOfBot(2),
    name: "值班助手",
    webhookid: "oncall",
    commands: [{ cmd: "/值班", cmd_parm: "[日期]", description: "查询谁在值班", type: 0 }],
    answer: (_command, day) => onCall(day),
    urlShared: "",
  },
  { vid: vidOfBot(3), name: "访客登记", webhookid: "visitors", commands: [], answer: visitorCard, urlShared: "" },
];

/**
 * Undefined for people, which callers use to tell bots from other members.
 */
export const findBot = (vid: string): Bot | undefined => bots.find((bot) => bot.vid === vid);
export const findWebhook = (id: string): Bot | undefined => bots.find(({ webhookid }) => webhookid === id);
export const botVids: readonly string[] = bots.map(({ vid }) => vid);

/** One that understands nothing has a single entry without a command. */
export const commandsOf = ({ vid, name, webhookid, commands }: Bot): BotCommand[] =>
  (commands.length > 0 ? commands : [{}]).map((command) => ({ vid, name, webhookid, ...command }));

/** The card once a member has used a button of it. One of the second layout is known by what it reports. */
export function markUsed(
  content: PostContent,
  callbackId: string,
  used: Pick<BotAction, "name" | "value">,
  vid: string,
): PostContent {
  // Adds the member behind those already there, on a copy. Two clicks by the same member give two
  // entries.
  const mark = <One extends Pick<BotAction, "clicked_on_blackboard">>(one: One): One => ({
    ...one,
    clicked_on_blackboard: [...(one.clicked_on_blackboard ?? []), { vid }],
  });
  const markAction = (one: BotAction): BotAction => (one.name === used.name ? mark(one) : one);
  const markAttachment = (one: BotAttachment): BotAttachment => {
    const { callback_id, actions, attachment_result: result } = one;
    // Attachments of one card may have buttons of the same name, so the callback id decides first
    // and the name second.
    if (callback_id !== callbackId) return one;
    return {
      ...one,
      ...(actions && { actions: actions.map(markAction) }),
      ...(result && { attachment_result: { ...result, actions: result.actions.map(markAction) } }),
    };
  };
  // The callback id plays no part here. For a click with name "visitor" and value "meet" the
  // button "接待" is marked and "婉拒" stays as it was.
  const markSections = (json: string): string => {
    const { sections, ...others } = JSON.parse(json) as BotSections;
    const marked = sections.map(({ actions = [], ...section }) => ({
      ...section,
      actions: actions.map(({ interaction, ...action }) => ({
        ...action,
        interaction:
          interaction.interaction_type === used.name && interaction.interaction_data === used.value
            ? mark(interaction)
            : interaction,
      })),
    }));
    return JSON.stringify({ ...others, sections: marked });
  };
  const markMessage = (message: RichMessage): RichMessage => {
    const card = message[body];
    // Messages that are not cards pass through unchanged.
    if (!card) return message;
    const { attachments = [], sections_message: sections } = card;
    // A card with sections is marked there alone, and its attachments stay untouched.
    const marked = sections
      ? { ...card, sections_message: { msg_json: markSections(sections.msg_json) } }
      : { ...card, attachments: attachments.map(markAttachment) };
    return { ...message, [body]: marked };
  };
  return { ...content, messages: content.messages.map(markMessage) };
}
