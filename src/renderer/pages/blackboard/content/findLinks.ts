import type { ContentNode } from "@/renderer/pages/blackboard/content/contentNode";

/** A web address within a text, from `start` to `end`. `url` leads there also where people have left out the scheme. */
type FoundLink = { readonly start: number; readonly end: number; readonly url: string };

// Endings that are no files' names: "报价.md" is none of the web.
const endings = "com|net|org|edu|gov|info|biz|example|cn|hk|tw|io|eu|de|uk|fr|jp|kr|sg|us";
const begin = `https?://|(?<![\\w@./-])(?:www\\.|(?:[a-z\\d][a-z\\d-]{0,62}\\.){1,5}(?:${endings})(?![\\w@-]|\\.\\w))`;
/** Of Latin signs alone, as Chinese goes on without a space. What ends a sentence is not the last of them. */
const rest = String.raw`(?:[\w.?,;'\-[\]~/:*+()=&#!$%|@]{0,800}[\w\-~/*+=&#$%@()])?`;
const pattern = new RegExp(`(?:${begin})${rest}`, "gi");

export function findLinks(text: string): readonly FoundLink[] {
  return Array.from(text.matchAll(pattern), ({ 0: found, index: start }) => {
    const address = withoutLastBracket(found);
    return { start, end: start + address.length, url: /^https?:/i.test(address) ? address : `http://${address}` };
  }).filter(({ url }) => URL.canParse(url));
}

/** "(see https://a.example/b)": the last bracket belongs to the sentence. */
function withoutLastBracket(address: string): string {
  let end = address;
  while (end.endsWith(")") && end.split(")").length > end.split("(").length) end = end.slice(0, -1);
  return end;
}

/** A text with its web addresses as links, and `readRest` for what stands between them. */
export function readLinks(
  text: string,
  readRest: (rest: string) => readonly ContentNode[],
  tell: (url: string) => void = () => {},
): readonly ContentNode[] {
  const read: ContentNode[] = [];
  let at = 0;
  for (const { start, end, url } of findLinks(text)) {
    read.push(...readRest(text.slice(at, start)), { kind: "link", url, children: [text.slice(start, end)] });
    tell(url);
    at = end;
  }
  return [...read, ...readRest(text.slice(at))];
}
