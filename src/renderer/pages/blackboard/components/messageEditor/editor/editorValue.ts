/*
 * Converts a message between three shapes: the value kept in drafts, the document of the editor,
 * and the items stored with a post. `documentOf` and `valueOf` lead into the editor and back,
 * `editorValueToRichMessages` and `richMessagesToEditorValue` do the same for stored items. The
 * remaining functions read a value for its length, its wording or a possible command, or pick the
 * parts out of a stored message. The functions are pure and share no state; they agree because
 * they walk the same list of children.
 */
import type { JSONContent } from "@tiptap/core";
import { REQUEST_ORIGIN } from "@/common/constants/driveHost";
import type { RichMessage, RichMessageItem } from "@/common/contract/boardRecords";

// What stands in the editor, as drafts keep it: one paragraph, whose line breaks are signs of its text.

type Atom<Type extends string, Field extends string> = Readonly<Record<Field, string>> & {
  /**
   * Tells the elements apart in every `switch` and lookup below, and doubles as the node name in
   * the editor's schema.
   */
  readonly type: Type;
  /**
   * `valueOf` fills it with one empty text; `documentOf` takes it off again, since the schema has
   * no such attribute.
   */
  readonly children?: readonly EditorText[];
};
/**
 * It has no `type`: the presence of `text` is what marks it.
 */
type EditorText = { readonly text: string };
type Mention = Atom<"mention", "character" | "uin">;
type BoardLink = Atom<"hash", "name" | "blackboardId" | "creator">;
export type Emoji = Atom<"image", "character">;
export type BotCommandWord = Atom<"botcommand", "cmd" | "cmdparm" | "webhookid">;
type EditorElement = Mention | BoardLink | Emoji | BotCommandWord;
export type EditorChild = EditorText | EditorElement;
export type EditorValue = ReadonlyArray<{ readonly children: readonly EditorChild[] }>;

/**
 * The same value `valueOf` gives for an empty paragraph, so an untouched editor and a fresh draft
 * look alike.
 */
export const EMPTY: EditorValue = [{ children: [{ text: "" }] }];

export const isText = (child: EditorChild): child is EditorText => "text" in child;
/**
 * Reads the first paragraph alone; a value without paragraphs, as `richMessagesToEditorValue` may
 * return, counts as having no children.
 */
export const childrenOf = (value: EditorValue): readonly EditorChild[] => value[0]?.children ?? [];
/**
 * Checked at run time because a draft can hold types the union doesn't list. A new kind of element
 * has to be added here too, or `documentOf` drops it.
 */
const isElement = (child: EditorChild): child is EditorElement =>
  !isText(child) && ["mention", "hash", "image", "botcommand"].includes(child.type);

/**
 * Blanks count as content here, although `getWordNumber` gives 0 for a text of blanks. A value
 * with no children is empty.
 */
export const isEmpty = (value: EditorValue): boolean => childrenOf(value).every((child) => isText(child) && child.text === "");

/** The editor's document. What it doesn't know is left out: older drafts hold elements that are gone. */
export function documentOf(value: EditorValue): JSONContent {
  const content = childrenOf(value).flatMap((child): JSONContent[] => {
    // ProseMirror refuses text nodes without text, so empty ones are left out; `valueOf` puts them
    // back where they are needed.
    if (isText(child)) return child.text === "" ? [] : [{ type: "text", text: child.text }];
    if (!isElement(child)) return [];
    const { type, children: _children, ...fields } = child;
    // Attributes reach the editor as strings, even where a draft holds an id as a number.
    const attrs = Object.fromEntries(Object.entries(fields).map(([name, field]) => [name, String(field)]));
    return [{ type, attrs }];
  });
  // The paragraph is there even with nothing in it, because the schema demands one.
  return { type: "doc", content: [{ type: "paragraph", content }] };
}

/** A text, if only an empty one, stands at both ends and between elements. */
export function valueOf(document: JSONContent): EditorValue {
  // A mention directly followed by an emoji becomes five children: empty text, mention, empty
  // text, emoji, empty text.
  const children: EditorChild[] = [];
  for (const { type, text, attrs } of document.content?.[0]?.content ?? []) {
    const isAfterText = children.length > 0 && isText(children.at(-1)!);
    if (type === "text") children.push({ text: text ?? "" });
    else {
      if (!isAfterText) children.push({ text: "" });
      children.push({ type, ...attrs, children: [{ text: "" }] } as unknown as EditorElement);
    }
  }
  // Covers the end of the message and also an empty paragraph, which yields a single empty text.
  if (children.length === 0 || !isText(children.at(-1)!)) children.push({ text: "" });
  return [{ children }];
}

/**
 * The id is encoded so that signs such as & or # in it can't cut the query short.
 */
const boardAddress = (id: string): string => `${REQUEST_ORIGIN}/board/channel?k=${encodeURIComponent(id)}`;

/** The text of a child without the blanks that lie at the ends of the whole. */
function trimEnds(text: string, at: number, count: number): string {
  // A sole child is first and last at once and loses both ends: "  hi " becomes "hi". When an
  // element stands first or last, no text is trimmed at that end.
  const rest = at === 0 ? text.trimStart() : text;
  return at === count - 1 ? rest.trimEnd() : rest;
}

export const editorValueToRichMessages = (value: EditorValue): readonly RichMessageItem[] =>
  childrenOf(value).flatMap((child, at, all): readonly RichMessageItem[] => {
    // A text that is empty after trimming still gives an item, so a message of blanks is sent as
    // one empty text.
    if (isText(child)) return [{ content_type: 0, text_msg: { content: trimEnds(child.text, at, all.length) } }];
    switch (child.type) {
      case "image":
        return [{ content_type: 3, text_msg: { content: child.character } }];
      case "mention":
        return [{ content_type: 5, at_msg: { uin: child.uin, name: child.character } }];
      case "hash": {
        const { name, blackboardId: black_id, creator } = child;
        const board = { black_id, creator, theme: name };
        const link_msg = {
          title: name,
          link_url: boardAddress(black_id),
          "hx_richmessage_bb.BLACKBOARDSHARE_MESSAGE": board,
        };
        return [{ content_type: 73, link_msg }];
      }
      case "botcommand":
        return [{ content_type: 0, text_msg: { content: `${child.cmd} ` } }]; // no bot has understood the rest
    }
  });

/**
 * Ids become strings, as the value's types require. Commands don't come back as elements: they
 * were stored as plain text and return as such. Items lacking the record their type needs are left
 * out, as are unknown types.
 */
export function richMessagesToEditorValue(items: readonly RichMessageItem[]): EditorValue {
  const children = items.flatMap((item): readonly EditorChild[] => {
    switch (item.content_type) {
      case 0:
        return [{ text: item.text_msg?.content ?? "" }];
      case 3:
        return [{ type: "image", character: item.text_msg?.content ?? "" }];
      case 5:
        return item.at_msg ? [{ type: "mention", uin: String(item.at_msg.uin), character: item.at_msg.name }] : [];
      case 73: {
        const board = item.link_msg?.["hx_richmessage_bb.BLACKBOARDSHARE_MESSAGE"];
        return board
          ? [{ type: "hash", name: board.theme, blackboardId: String(board.black_id), creator: String(board.creator) }]
          : [];
      }
      default:
        return [];
    }
  });
  // No paragraph at all when nothing was readable, which lets the caller tell this from an empty
  // text and put `EMPTY` in its place.
  return children.length === 0 ? [] : [{ children }];
}

/** What the limits of posts count. */
export const getWordNumber = (value: EditorValue): number =>
  childrenOf(value).reduce((sum, child, at, all) => {
    // Trimmed just as for sending, so the count fits the text that is posted.
    if (isText(child)) return sum + trimEnds(child.text, at, all.length).length;
    const counts = {
      // One more for the @, as `textOf` shows it; a board's # is counted likewise.
      mention: () => (child as Mention).character.length + 1,
      hash: () => (child as BoardLink).name.length + 1,
      botcommand: () => (child as BotCommandWord).cmd.length,
      image: () => 1,
    };
    // The fallback is for types a draft may hold beyond the union; they count nothing.
    return sum + (counts[child.type]?.() ?? 0);
  }, 0);

/** As it reads. */
export const textOf = (value: EditorValue): string =>
  childrenOf(value)
    .map((child) => {
      if (isText(child)) return child.text;
      const texts = {
        mention: () => `@${(child as Mention).character}`,
        hash: () => `#${(child as BoardLink).name}`,
        botcommand: () => `${(child as BotCommandWord).cmd} `,
        image: () => (child as Emoji).character,
      };
      return texts[child.type]?.() ?? "";
    })
    .join("");

/** What may be a command, or -1: mentions, emoji and links to boards are in none. */
export function getPlaintext(value: EditorValue): string | -1 {
  // A value without children gives "", which is falsy but not a refusal, so callers must compare
  // with -1.
  let text = "";
  for (const child of childrenOf(value)) {
    if (isText(child)) text += child.text;
    else if (child.type === "botcommand") text += `${child.cmd} `;
    else return -1;
  }
  return text;
}

type MessageParts = {
  /**
   * Null when no entry carries a text, which differs from a text with an empty list of items.
   */
  readonly RICH_MESSAGE: readonly RichMessageItem[] | null;
  readonly FILE_ARR: ReadonlyArray<NonNullable<RichMessage["hx_richmessage_bb.FILE_MESSAGE"]>>;
  readonly LETTRIO: RichMessage["hx_richmessage_bb.LINK_MESSAGE"] | null;
};

/** Text, pictures and card of a message: of several texts or cards the last one. */
export const getEditData = (messages: readonly RichMessage[]): MessageParts => ({
  RICH_MESSAGE:
    messages.findLast((entry) => entry["hx_richmessage_bb.RICH_MESSAGE"])?.["hx_richmessage_bb.RICH_MESSAGE"]?.messages ?? null,
  FILE_ARR: messages.flatMap(({ contenttype, "hx_richmessage_bb.FILE_MESSAGE": file }) =>
    contenttype === 19 && file ? [file] : [],
  ),
  LETTRIO:
    messages.findLast(
      ({ contenttype, "hx_richmessage_bb.LINK_MESSAGE": link }) =>
        contenttype === 13 && link?.["hx_richmessage_bb.NEW_GYDOC_MESSAGE"],
    )?.["hx_richmessage_bb.LINK_MESSAGE"] ?? null,
});

/** A board's name within a text. */
export const getElementStr = (name: string): string => (name.length > 9 ? `${name.slice(0, 10)}...` : name);
