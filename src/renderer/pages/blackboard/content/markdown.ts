import MarkdownIt, { type MarkdownIt as Parser, type StateInline, type Token } from "markdown-it";
import { findLinks } from "@/renderer/pages/blackboard/content/findLinks";

/** Of a bot's cards: all of Markdown but pictures and raw HTML. */
export const botMarkdown = new MarkdownIt("default", { html: false, breaks: true }).disable("image");

/**
 * Stars and underscores that mean something themselves, and are no marks. Where one could be either, it is a sign: a mark too many on view
 * does no harm, a sign that is missing does. Chinese has no spaces, so that letters on both sides of a star tell nothing.
 */
const signs = [
  String.raw`\*{4,}|_{3,}`, // what is hidden or to be filled in: "****1234", "签名：____"
  String.raw`(?<=\d)\*+(?=\d)`, // "138***1234", "2**10"
  String.raw`(?<=\d[^*\\,:;.，：；。、]{0,2}|[a-z)])\*(?= ?[(¥￥$]?\d)|(?<=\d)\*(?=[a-z(])`, // products: "80% * 3", "30厘米*20厘米", "2*(a+b)"
  String.raw`(?<![^\s/])\*(?=[\s/\\]|\ufffc?$)|(?<=/)\*\*(?=/)`, // alone, also in a path: "a * b", "*/5", "src/**/*.ts"
  String.raw`(?<![*_])(?:\*|_+)(?=\.[a-z\d])`, // before a suffix: "*.docx", "__init__.py"
  String.raw`(?<![^\s.])_+(?=[a-z\d]+_+[.(])|(?<=\^)_(?=\^)`, // before such a name: "__init__.py", "x.__init__()"; and in faces: "^_^"
  String.raw`(?<=[\p{L}\p{N})\]）】-]\\?)_+(?=[\p{L}\p{N}([（【-])`, // in names: "预算_2026_(终版)_2", "src\_parts"
].join("|");
const signHere = new RegExp(signs, "iuy");
const allSigns = new RegExp(signs, "giu");

/** Of what members write. */
export const postMarkdown = new MarkdownIt("zero").enable(["backticks", "escape", "emphasis", "blockquote", "list"]);
emphasizeByTurns(postMarkdown, /\*\*?|__?/y);
hideFewBackslashes(postMarkdown);
postMarkdown.core.ruler.push("own_marks", ({ tokens }) => {
  const lists: Array<{ readonly entries: Token[]; hasAmount: boolean }> = [];
  for (const [at, token] of tokens.entries()) {
    if (token.type.endsWith("_list_open")) lists.push({ entries: [], hasAmount: false });
    const list = lists.at(-1);
    if (!list) continue;
    if (token.type === "list_item_open") {
      list.entries.push(token);
      list.hasAmount ||= /^[¥￥$]?\d/.test(tokens[at + 2]?.content ?? "");
    }
    if (!token.type.endsWith("_list_close")) continue;
    lists.pop();
    for (const entry of list.entries) {
      const { info, markup } = entry;
      const isSign = markup === "+" || (markup === "-" && list.hasAmount); // "- 300": all its entries look alike
      if (info || isSign) entry.attrSet("mark", info + markup);
    }
  }
});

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
    signHere.lastIndex = marks.lastIndex = pos;
    let sign = signHere.exec(src)?.[0];
    let mark = sign ?? marks.exec(src)?.[0];
    if (!mark) return false;

    let line = lines.get(state);
    if (!line) lines.set(state, (line = { addresses: findAddresses(src), passed: 0, end: -1, open: new Set() }));
    if (pos > line.end) {
      const end = src.indexOf("\n", pos);
      line.end = end < 0 ? src.length : end;
      line.open = new Set();
    }

    while ((line.addresses[line.passed]?.end ?? Infinity) <= pos) line.passed++;
    const isWithinAddress = (line.addresses[line.passed]?.start ?? Infinity) < pos;

    const next = src[pos + mark.length] ?? "";
    if (line.open.has(2) && (sign === "**" || (sign === "****" && !/\d/.test(next)))) {
      sign = undefined; // the end of a bold phrase: "**Q1**2027", and "**a****b**", as documents are copied
      mark = "**";
    }
    const onlyBegins = mark.startsWith("_") && !/\S/.test(src[pos - 1] ?? "") && /\S/.test(next); // "_a_1.txt _b_2.txt"

    const token = state.push("text", "", 0);
    token.content = mark;
    state.pos += mark.length;
    if (sign || isWithinAddress) return true;
    const isOpen = !onlyBegins && line.open.delete(mark.length);
    if (!isOpen && /[、，；。,;)）】》]/.test(src[state.pos] ?? "")) return true; // no phrase begins so: "张**、李**"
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

/** A backslash shows, as in a path, unless it keeps a mark from acting: one that has a partner in its line, or begins a list or quote. */
function hideFewBackslashes(markdown: Parser): void {
  const paired = new WeakMap<StateInline, readonly string[]>();
  const findPaired = (text: string): readonly string[] => {
    const marks = text.replaceAll(allSigns, "");
    return ["*", "_", "`"].filter((mark) => marks.indexOf(mark) !== marks.lastIndexOf(mark));
  };

  markdown.inline.ruler.at("escape", (state, silent) => {
    const { src, pos } = state;
    if (src[pos] !== "\\") return false;
    signHere.lastIndex = pos + 1;
    if (signHere.test(src)) return false;
    if (!paired.has(state)) paired.set(state, findPaired(src));
    const mark = src[pos + 1] ?? "";
    const isBeforeList = /^(?:\\>|(?:\\[-+*]|\d{1,9}\\[.)])(?!\S))/.test(src) && src.indexOf("\\") === pos;
    if (!isBeforeList && !paired.get(state)?.includes(mark)) return false;
    if (!silent) state.pending += mark;
    state.pos += 2;
    return true;
  });
}

/** Marks within an address are part of it; at its end they belong to the text around it. */
const findAddresses = (text: string): Line["addresses"] =>
  findLinks(text).map(({ start, end }) => ({ start, end: start + text.slice(start, end).replace(/[*_]+$/, "").length }));
