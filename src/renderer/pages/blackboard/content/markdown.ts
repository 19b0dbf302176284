import MarkdownIt, { type MarkdownIt as Parser, type StateInline, type Token } from "markdown-it";
import { findLinks } from "@/renderer/pages/blackboard/content/findLinks";

/** Of a bot's cards: all of Markdown but pictures and raw HTML. */
export const botMarkdown = new MarkdownIt("default", { html: false, breaks: true }).disable("image");

/** Of what members write. */
export const postMarkdown = new MarkdownIt("zero").enable(["backticks", "escape", "emphasis", "blockquote", "list"]);
emphasizeByTurns(postMarkdown, /\*\*?|__?/y);

/** Without the complex styles: code and bold alone. */
export const plainMarkdown = new MarkdownIt("zero").enable(["backticks", "emphasis"]);
emphasizeByTurns(plainMarkdown, /\*\*/y);

/** Nothing for a text whose quotes and lists lie too deep in one another: their innermost words would be missing. */
export function parseMarkdown(markdown: Parser, source: string): readonly Token[] | undefined {
  const deepest = (markdown.options.maxNesting ?? 0) - 1;
  const tokens = markdown.parse(source, {});
  return tokens.some(({ level }) => level >= deepest) ? undefined : tokens;
}

/** Where the text stands that a parser is in, and what is open there. */
type Line = {
  readonly addresses: ReadonlyArray<{ readonly start: number; readonly end: number }>;
  /** Of those, how many lie before it. */
  passed: number;
  end: number;
  open: Set<number>;
};

/**
 * The first mark of a line opens, the next one closes, whatever signs stand beside them: Chinese has no spaces by which Markdown
 * could tell. A single mark and a double one take turns apart from each other.
 */
function emphasizeByTurns(markdown: Parser, marks: RegExp): void {
  const lines = new WeakMap<StateInline, Line>();

  const readMark = (state: StateInline, silent: boolean): boolean => {
    if (silent) return false;
    const { src, pos } = state;
    marks.lastIndex = pos;
    const mark = marks.exec(src)?.[0];
    if (!mark) return false;
    const isWithinWord =
      mark.startsWith("_") && /[a-z\d]/i.test(src[pos - 1] ?? "") && /[a-z\d]/i.test(src[pos + mark.length] ?? "");

    let line = lines.get(state);
    if (!line) lines.set(state, (line = { addresses: findAddresses(src), passed: 0, end: -1, open: new Set() }));
    if (pos > line.end) {
      const end = src.indexOf("\n", pos);
      line.end = end < 0 ? src.length : end;
      line.open = new Set();
    }

    while ((line.addresses[line.passed]?.end ?? Infinity) <= pos) line.passed++;
    const isWithinAddress = (line.addresses[line.passed]?.start ?? Infinity) < pos;

    const token = state.push("text", "", 0);
    token.content = mark;
    state.pos += mark.length;
    if (isWithinWord || isWithinAddress) return true;
    const isOpen = line.open.delete(mark.length);
    if (!isOpen) line.open.add(mark.length);
    state.delimiters.push({
      marker: mark.charCodeAt(0),
      length: mark.length,
      token: state.tokens.length - 1,
      end: -1,
      open: !isOpen,
      close: isOpen,
    });
    return true;
  };

  const drawPairs = ({ delimiters, tokens }: StateInline): void => {
    for (const { end, token, length } of delimiters) {
      const closer = delimiters[end];
      if (!closer) continue;
      const tag = length === 2 ? "strong" : "em";
      for (const [at, nesting] of [
        [token, 1],
        [closer.token, -1],
      ] as const)
        Object.assign(tokens[at]!, { type: `${tag}_${nesting === 1 ? "open" : "close"}`, tag, nesting, content: "" });
    }
  };

  markdown.inline.ruler.at("emphasis", readMark);
  markdown.inline.ruler2.at("emphasis", drawPairs);
}

/** Marks within an address are part of it; at its end they belong to the text around it. */
const findAddresses = (text: string): Line["addresses"] =>
  findLinks(text).map(({ start, end }) => ({ start, end: start + text.slice(start, end).replace(/[*_]+$/, "").length }));
