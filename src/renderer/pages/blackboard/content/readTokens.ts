import type { Token } from "markdown-it";
import type { ContentNode } from "@/renderer/pages/blackboard/content/contentNode";

/** What to make of the texts of a Markdown source. */
type TextReader = {
  /** Before each of its blocks, and before whatever begins a line. */
  readonly startLine?: () => void;
  readonly readText: (text: string) => readonly ContentNode[];
  /** Of code, and of links that the source itself makes. */
  readonly readLiteral: (text: string) => readonly ContentNode[];
};

export function readTokens(tokens: readonly Token[], reader: TextReader): readonly ContentNode[] {
  const top: ContentNode[] = [];
  const open = [top];
  let linkDepth = 0;
  for (const token of tokens) {
    if (token.hidden) continue; // the paragraphs of a dense list
    if (token.nesting < 0) {
      open.pop();
      if (token.type === "link_close") linkDepth--;
      continue;
    }
    const place = open.at(-1)!;
    const children: ContentNode[] = [];
    if (token.nesting > 0) {
      open.push(children);
      if (token.type === "link_open") linkDepth++;
    }
    switch (token.type) {
      case "inline":
        reader.startLine?.();
        place.push(...readTokens(token.children ?? [], reader));
        break;
      case "text":
        place.push(...(linkDepth > 0 ? reader.readLiteral(token.content) : reader.readText(token.content)));
        break;
      case "softbreak":
      case "hardbreak":
        place.push("\n");
        break;
      case "link_open":
        place.push({ kind: "link", url: String(token.attrGet("href") ?? ""), children });
        break;
      case "code_inline":
        place.push({ kind: "element", tag: "code", children: reader.readLiteral(token.content) });
        break;
      case "fence":
      case "code_block":
        place.push({ kind: "element", tag: "pre", children: reader.readLiteral(token.content) });
        break;
      default:
        if (token.tag) place.push({ kind: "element", tag: token.tag, ...readLook(token), children });
    }
  }
  return top;
}

/** Where a list begins to count, an entry's own mark, and how a table's column is aligned. */
function readLook(token: Token): { start?: number; mark?: string; align?: string } {
  const start = Number(token.attrGet("start"));
  const mark = token.attrGet("mark");
  const align = /^text-align:(left|center|right)$/.exec(String(token.attrGet("style")))?.[1];
  return { ...(start > 0 && { start }), ...(mark !== null && { mark: String(mark) }), ...(align && { align }) };
}
