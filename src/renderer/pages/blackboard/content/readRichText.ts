import type { RichMessageItem } from "@/common/contract/boardRecords";
import { findEmoji } from "@/common/emoji";
import type { ContentNode } from "@/renderer/pages/blackboard/content/contentNode";
import { readLinks } from "@/renderer/pages/blackboard/content/findLinks";
import { parseMarkdown, plainMarkdown, postMarkdown } from "@/renderer/pages/blackboard/content/markdown";
import { readTokens } from "@/renderer/pages/blackboard/content/readTokens";

type RichText = {
  readonly nodes: readonly ContentNode[];
  /** The web addresses in it, in their order. */
  readonly links: readonly string[];
};

/** Stands in the Markdown source for what is no text: the n-th one for the n-th of a list. */
const objectSign = "\ufffc";

/** What a member has written. `isPlain`: without the complex styles. */
export function readRichText(items: readonly RichMessageItem[], isPlain = false): RichText {
  const objects: ContentNode[] = [];
  const hold = (object: ContentNode): string => {
    objects.push(object);
    return objectSign;
  };
  // Each line becomes a paragraph. An empty one keeps its place by the break in it.
  const endLine = (): string => (isPlain ? "\n" : `${hold("\n")}\n\n`);
  const source = items
    .flatMap((item) => {
      const read = readItem(item);
      if (typeof read !== "string") return read ? [hold(read)] : [];
      return read.replaceAll(/\r?\n|\ufffc/g, (sign) => (sign === objectSign ? hold(sign) : endLine()));
    })
    .join("");

  const tokens = isPlain ? plainMarkdown.parseInline(source, {}) : parseMarkdown(postMarkdown, source);
  if (!tokens) return readRichText(items, true);

  const links: string[] = [];
  let objectsRead = 0;
  const nextObject = (): ContentNode => objects[objectsRead++] ?? "";
  let isComment = false;
  const readPlace = (text: string): readonly ContentNode[] =>
    text
      .split(/(\ufffc|\n)/)
      .filter(Boolean)
      .flatMap((part): readonly ContentNode[] => {
        if (part === objectSign) return [nextObject()];
        if (part === "\n") isComment = false;
        if (isComment) return [{ kind: "comment", text: part }];
        const start = part.search(/(?<![:/])\/\//); // an address that we don't open has them, too
        if (start < 0) return [part];
        isComment = true;
        return [part.slice(0, start), { kind: "comment", text: part.slice(start) }];
      });

  const nodes = readTokens(tokens, {
    startLine: () => (isComment = false),
    readLiteral: (text) => text.split(/(\ufffc)/).map((part) => (part === objectSign ? nextObject() : part)),
    readText: (text) => readLinks(text, readPlace, (url) => links.push(url)),
  });
  return { nodes, links };
}

/** Its text, or what stands between the texts. Other kinds than these show nothing. */
function readItem(item: RichMessageItem): ContentNode | undefined {
  switch (item.content_type) {
    case 0:
      return item.text_msg?.content ?? "";
    case 3: {
      const emoji = findEmoji(item.text_msg?.content);
      return emoji && { kind: "emoji", emoji };
    }
    case 5:
      return item.at_msg && { kind: "mention", vid: String(item.at_msg.uin), name: item.at_msg.name ?? "" };
    case 73: {
      const board = item.link_msg?.["hx_richmessage_bb.BLACKBOARDSHARE_MESSAGE"];
      return board && { kind: "board", id: String(board.black_id), name: board.theme || item.link_msg.title };
    }
    default:
      return undefined;
  }
}
