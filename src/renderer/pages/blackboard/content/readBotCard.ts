/*
 * Turns a bot's card message into blocks, each of either drawable text or buttons. A card comes in
 * one of two layouts: JSON text holding sections, or content with attachments. The JSON is tried
 * first, and the other layout is read only when that yields no block. Both send their texts
 * through the same reader for Markdown, links and mentions, and take the look of their buttons
 * from the same helper, which needs the signed-in member's id.
 */
import { parseWithTextIds } from "@/common/bigIntSafeJson";
import type { BotAction, BotSections, RichMessage, UserIds } from "@/common/contract/boardRecords";
import type { ContentNode } from "@/renderer/pages/blackboard/content/contentNode";
import { readLinks } from "@/renderer/pages/blackboard/content/findLinks";
import { botMarkdown, parseMarkdown, plainMarkdown } from "@/renderer/pages/blackboard/content/markdown";
import { readTokens } from "@/renderer/pages/blackboard/content/readTokens";

/** What a click on a bot's button does. The bot knows by `callbackId` which part of its card was meant. */
export type BotDeed = {
  readonly kind: "pick" | "comment" | "link";
  readonly name: string;
  readonly value: string;
  /**
   * Empty for the buttons of a sections layout.
   */
  readonly callbackId: string;
  readonly url?: string;
  /** Where the card itself says it; else the post does. */
  readonly botId?: string;
  readonly boardId?: string;
};

type BotButton = {
  readonly label: string;
  /** The signed-in member has used it. */
  readonly isUsed: boolean;
  readonly borderColor?: string;
  readonly color?: string;
  /** After that it can't be used any more. */
  readonly endMs?: number;
  readonly deed: BotDeed;
};

/** A bot's card, from top to bottom. */
type BotBlock = { readonly nodes: readonly ContentNode[] } | { readonly buttons: readonly BotButton[] };

export function readBotCard(message: RichMessage, me: string): readonly BotBlock[] {
  const card = message["hx_richmessage_bb.MARKDOWN_MESSAGE"];
  const sections = readSecondLayout(card?.sections_message?.msg_json, me);
  if (sections.length > 0) return sections;

  const users = message["hx_richmessage_bb.extra_datas_json"]?.["hx_richmessage_bb.USERID_MAPPING"]?.items ?? [];
  const attachments = card?.attachments ?? [];
  // An attachment without a result of its own borrows the bot's and board's ids from the last one
  // that has a result. If none has, both stay out of the deed.
  const lastResult = attachments.findLast((one) => one.attachment_result)?.attachment_result;
  return [
    { nodes: readBotText(card?.content, users) },
    ...attachments.flatMap(({ type, callback_id, actions, attachment_result, text_area }): readonly BotBlock[] => {
      if (type === 1) return [{ nodes: readBotText(text_area?.content, users) }];
      if (type !== 0) return [];
      const source = attachment_result ?? lastResult;
      const from = { callbackId: callback_id, ...(source && { botId: source.robot_id, boardId: source.blackboard_id }) };
      // Seconds become milliseconds: 1700 gives 1700000. A missing or zero time gives undefined,
      // so that the button has no end. An attachment that lists its own actions gets no end
      // either.
      const endMs = actions ? undefined : (attachment_result?.attachment_end_time ?? 0) * 1000 || undefined;
      const buttons = (actions ?? attachment_result?.actions ?? []).map((action) => ({
        ...readLook(action, action, me),
        ...(endMs && { endMs }),
        deed: { ...from, kind: kinds[action.type] ?? "pick", name: action.name, value: action.value, url: action.link_url },
      }));
      return [{ buttons }];
    }),
  ];
}

/**
 * A type that is not listed here counts as "pick" where this is read.
 */
const kinds: Readonly<Record<number, BotDeed["kind"]>> = { 0: "pick", 1: "comment", 2: "link", 5: "pick" };

function readSections({ sections, userid_mapping }: BotSections, me: string): readonly BotBlock[] {
  return sections.flatMap(({ content, actions = [] }) => [
    { nodes: readBotText(content, userid_mapping?.item ?? []) },
    {
      buttons: actions.map((action) => {
        const { interaction_type: name, interaction_data: value, url } = action.interaction;
        // The colours and label stand on the action itself, but the replacing label and the list
        // of clicks on its interaction.
        return { ...readLook(action, action.interaction, me), deed: { kind: "pick", name, value, url, callbackId: "" } };
      }),
    },
  ]);
}

/** Nothing when the bot has sent something else than its layout. */
function readSecondLayout(json: string | undefined, me: string): readonly BotBlock[] {
  // The reading stands within the try as well: valid JSON without a list of sections throws there,
  // and the card falls back to its other layout.
  try {
    return json ? readSections(parseWithTextIds(json) as BotSections, me) : [];
  } catch {
    return [];
  }
}

type Look = Pick<BotAction, "text" | "border_color" | "text_color">;
function readLook(
  { text, border_color, text_color }: Look,
  { replace_text, clicked_on_blackboard = [] }: Pick<BotAction, "replace_text" | "clicked_on_blackboard">,
  me: string,
): Omit<BotButton, "deed"> {
  const isUsed = clicked_on_blackboard.some(({ vid }) => String(vid) === me);
  const [borderColor, color] = [readColor(border_color), readColor(text_color)];
  // The replacing label needs both a click by this member and a text that isn't empty.
  return { label: (isUsed && replace_text) || text, isUsed, ...(borderColor && { borderColor }), ...(color && { color }) };
}

/** Hexadecimal, with or without "#". Anything else would be a style of its own. */
const readColor = (text: string | undefined): string | undefined => {
  // Three or six digits: "f80" becomes "#f80", while five digits give undefined.
  const [, digits] = /^#?((?:[\da-f]{3}){1,2})$/i.exec(text ?? "") ?? [];
  return digits && `#${digits}`;
};

/** Bots name members by their own ids: "<id>" or "<@id>". What is not on their list stays as it is. */
function readBotText(content: string | undefined, users: UserIds): readonly ContentNode[] {
  const text = content ?? "";
  const readMentions = (part: string): readonly ContentNode[] =>
    part.split(/(<@?[^\s<>]+>)/).map((piece) => {
      const [, name = "", id] = /^<(@?(.+))>$/.exec(piece) ?? [];
      const user = users.find(({ userid }) => String(userid) === id);
      return user ? { kind: "botMention", vid: String(user.vid), name } : piece;
    });
  // Markdown nested too deep gives undefined, and the text is then read as one inline run with
  // code and bold alone.
  const tokens = parseMarkdown(botMarkdown, text) ?? plainMarkdown.parseInline(text, {});
  return readTokens(tokens, {
    readText: (part) => readLinks(part, readMentions),
    readLiteral: (part) => [part],
  });
}
