/*
 * Reduces a post to a single line of plain text. postSummaryFirstLine picks the source: the tips
 * of a control post, a title, or the content itself. For content, the text items of the messages
 * are parsed into nodes, textOf flattens these, and the first line is joined with labels for
 * pictures and documents.
 */
import { PostKind, type BlackboardPost, type RichMessage, type RichMessageItem } from "@/common/contract/boardRecords";
import type { I18n } from "@/renderer/i18n/i18n";
import type { ContentNode } from "@/renderer/pages/blackboard/content/contentNode";
import { readRichText } from "@/renderer/pages/blackboard/content/readRichText";

type Translate = I18n["translate"];

/**
 * A message without a contenttype counts as text, like 0 and 2; others add no items.
 */
const itemsOf = (message: RichMessage): readonly RichMessageItem[] =>
  message.contenttype === undefined || message.contenttype === 0 || message.contenttype === 2
    ? (message["hx_richmessage_bb.RICH_MESSAGE"]?.messages ?? [])
    : [];

/** Without its Markdown; each block ends its line. */
function textOf(node: ContentNode, translate: Translate): string {
  if (typeof node === "string") return node;
  switch (node.kind) {
    case "element":
    case "link": {
      const text = node.children.map((child) => textOf(child, translate)).join("");
      if (node.kind === "link" || withinLine.has(node.tag)) return text;
      // A numbered item keeps its mark: mark "10." and text "8 月" give "10. 8 月" and a line end.
      return `${node.mark ? `${node.mark} ` : ""}${text}\n`;
    }
    case "comment":
      return node.text;
    case "emoji":
      return node.emoji.shortcut;
    case "board":
      return `#${node.name}`;
    default:
      return `@${node.vid === "0" ? translate("所有人") : node.name}`;
  }
}
const withinLine: ReadonlySet<string> = new Set(["strong", "em", "code"]);

/** The first line of a post, and what goes with it: "报价在表里[文档]报价测算". */
function postSummaryInline({ content_json }: BlackboardPost, translate: Translate): string {
  const messages = content_json?.messages ?? [];
  // Items of all messages are parsed as one text, so a line may run on from one message into the
  // next.
  const text = readRichText(messages.flatMap(itemsOf))
    .nodes.map((node) => textOf(node, translate))
    .join("");
  const others = messages.map((message) => {
    if (message.contenttype === 19) return translate("[图片]");
    const link = message.contenttype === 13 ? message["hx_richmessage_bb.LINK_MESSAGE"] : undefined;
    return link ? translate("[文档]") + (link["hx_richmessage_bb.NEW_GYDOC_MESSAGE"]?.title || link.title) : "";
  });
  // Leading blank lines go before the split; otherwise "\n同意" would yield an empty summary.
  return (text.trimStart().split(/\r?\n/, 1)[0] ?? "") + others.join("");
}

/** A post in one line, for lists and notifications. */
export function postSummaryFirstLine(post: BlackboardPost, translate: Translate): string {
  if (post.contenttype === PostKind.control) return post.content_tips_json?.tipslist[0]?.tips.replace(/^，/, "") ?? "";
  const title = post.content_json?.message_title;
  const first = post.content_json?.messages[0];
  // A title counts only if the post's own contenttype is absent or 0 and its first message is of
  // type 2 or 80.
  const isTitled = !post.contenttype && title && (first?.contenttype === 2 || first?.contenttype === 80);
  const copied = post.cc_quote_post_info?.cc_quote_post ? translate("[抄送的帖子]") : "";
  return (isTitled ? title : postSummaryInline(post, translate)) + copied;
}
