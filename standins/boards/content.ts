/*
 * Checks the content that clients write and reads facts out of it, and builds the plain text posts
 * of the sample. A post holds messages, each with one body, and only a rich text body holds items.
 * readContent enforces that shape; the other readers rely on it and check nothing again. writeText
 * and textContent go the other way and make rich text messages out of strings and ready items.
 */
import type { PostContent, RichMessage, RichMessageItem } from "@/common/contract/boardRecords";
import { parseWithTextIds } from "@/common/bigIntSafeJson";
import { refuse } from "../company/refusal";
import { notUnderstood } from "../drive/form";

/**
 * The contenttype that belongs to each body. Rich text has undefined, since its messages may leave
 * the number out.
 */
const bodies = {
  "hx_richmessage_bb.RICH_MESSAGE": undefined,
  "hx_richmessage_bb.LINK_MESSAGE": 13,
  "hx_richmessage_bb.FILE_MESSAGE": 19,
  "hx_richmessage_bb.MARKDOWN_MESSAGE": 80,
} as const;
/**
 * The property that an item of each content_type has to carry; readContent refuses an item without
 * it.
 */
const itemBodies: Readonly<Record<number, string>> = { 0: "text_msg", 3: "text_msg", 5: "at_msg", 73: "link_msg" };

/** What a client has written. Refuses whatever no page could draw. */
export function readContent(json: string): PostContent {
  let content: PostContent;
  try {
    content = parseWithTextIds(json) as PostContent;
  } catch {
    return refuse(notUnderstood, "the content is no JSON");
  }
  if (!Array.isArray(content?.messages) || content.messages.length === 0)
    return refuse(notUnderstood, "a post has at least one message");
  for (const message of content.messages as readonly RichMessage[]) {
    const found = Object.entries(bodies).filter(([name]) => name in message);
    // The default keeps the destructuring from failing when no body was found, so that the next
    // line can refuse the message.
    const [[, type] = [undefined, undefined]] = found;
    if (found.length !== 1) refuse(notUnderstood, "a message has exactly one body");
    // Rich text passes with no contenttype or with 2; the other bodies need their exact number, so
    // a file body with 13 is refused.
    if (message.contenttype !== type && !(type === undefined && message.contenttype === 2))
      refuse(notUnderstood, `a body of another kind than ${message.contenttype}`);
    for (const item of itemsOf(message))
      if (!((itemBodies[item.content_type] ?? "") in item)) refuse(notUnderstood, `no item of kind ${item.content_type}`);
  }
  return content;
}

/**
 * Messages with another body yield no items, so whatever builds on itemsIn passes over cards and
 * pictures.
 */
const itemsOf = (message: RichMessage): readonly RichMessageItem[] => message["hx_richmessage_bb.RICH_MESSAGE"]?.messages ?? [];
const itemsIn = ({ messages }: PostContent): RichMessageItem[] => messages.flatMap(itemsOf);

/**
 * A mention counts one more than its name, so "Anna" makes 5. An item of kind 3 counts 1 however
 * long its text is, and a link counts by its title.
 */
const lengthOf = (item: RichMessageItem): number => {
  if (item.content_type === 5) return item.at_msg.name.length + 1;
  if (item.content_type === 73) return item.link_msg.title.length;
  return item.content_type === 3 ? 1 : item.text_msg.content.length;
};

/** As the editor counts them. */
export const countWords = (content: PostContent): number => itemsIn(content).reduce((sum, item) => sum + lengthOf(item), 0);

export const hasAttachment = ({ messages }: PostContent): boolean =>
  messages.some(({ contenttype }) => contenttype === 13 || contenttype === 19);

/** "0" is everybody. */
export const mentionedIn = (content: PostContent): string[] =>
  itemsIn(content).flatMap((item) => (item.content_type === 5 ? [String(item.at_msg.uin)] : []));

export const picturesIn = ({ messages }: PostContent): string[] =>
  messages.flatMap((message) => message["hx_richmessage_bb.FILE_MESSAGE"]?.file_id ?? []);

const shareAddress = /https?:\/\/[^\s<>"]+[?&](?:k|scode|form_id)=[\w-]+/g;

/** Addresses of shared files, spaces and documents. */
export const linksIn = (content: PostContent): string[] => [
  ...content.messages.flatMap((message) => message["hx_richmessage_bb.LINK_MESSAGE"]?.link_url ?? []),
  ...itemsIn(content).flatMap((item) => (item.content_type === 0 ? (item.text_msg.content.match(shareAddress) ?? []) : [])),
];

type Piece = string | RichMessageItem;

/**
 * Leaves contenttype out, which readContent accepts for rich text. Strings become items of kind 0,
 * and ready items go in as they are.
 */
export const writeText = (...pieces: readonly Piece[]): RichMessage => ({
  "hx_richmessage_bb.RICH_MESSAGE": {
    messages: pieces.map((piece) => (typeof piece === "string" ? { content_type: 0, text_msg: { content: piece } } : piece)),
  },
});

export const textContent = (...pieces: readonly Piece[]): PostContent => ({ messages: [writeText(...pieces)] });
