/** No line ends before or after it. */
const joiner = "\u2060";

/** Signs of East Asian scripts take the room of two. */
const widthOf = (sign: string): number =>
  sign === joiner
    ? 0
    : /[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe6f\uff00-\uff60\u{1f300}-\u{1faff}]/u.test(sign)
      ? 2
      : 1;

const segmenter = new Intl.Segmenter();
const signsOf = (text: string): readonly string[] => Array.from(segmenter.segment(text), ({ segment }) => segment);

/** The first signs that fit into the width. */
function takeWidth(signs: readonly string[], limit: number): readonly string[] {
  let width = 0;
  const end = signs.findIndex((sign) => (width += widthOf(sign)) > limit);
  return end < 0 ? signs : signs.slice(0, end);
}

const isInWord = (sign = ""): boolean => widthOf(sign) === 1 && /[\p{L}\p{N}]/u.test(sign);

/** The first signs, without the word or number that they would break off in. Where that is most of them, it is cut. */
function endAtWord(signs: readonly string[], count: number): readonly string[] {
  let end = count;
  while (isInWord(signs[end - 1]) && isInWord(signs[end])) end--;
  return signs.slice(0, end > count / 2 ? end : count);
}

/** A name that fits a tile: of a longer one beginning and end, where the extension is. */
export function shortenName(name: string, isSearch = false): string {
  const signs = signsOf(name);
  const [limit, head] = isSearch ? [28, 16] : [24, 12];
  if (signs.reduce((width, sign) => width + widthOf(sign), 0) < limit) return name;
  const end = takeWidth(signs.toReversed(), 9).toReversed().join("");
  const beginning = endAtWord(signs, takeWidth(signs, head).length).join("");
  // What is looked for is marked in the text as it stands.
  return `${beginning}...${isSearch ? end : end.replaceAll("-", `-${joiner}`)}`;
}

const lineWidth = 12.5;
const capital = /\p{Lu}/u;

/** Whether a tile's lines, two or for the longer names of a search three, hold the text only when words are broken. */
export function hasToBreakWords(text: string, isSearch = false): boolean {
  let [lines, used] = [1, 0];
  // A line may end after a hyphen, but no line begins with a dot.
  for (const word of text.match(/[\u2e80-\uffef]|(?:[^\u2e80-\uffef\s-]|-(?=[.\u2060]))+-?\s*|[\s-]+/gu) ?? []) {
    const signs = signsOf(word.trimEnd());
    let width = signs.reduce((sum, sign) => sum + widthOf(sign) + (capital.test(sign) ? 0.25 : 0), 0);
    if (used > 0 && used + width > lineWidth) [lines, used] = [lines + 1, 0];
    for (; width > lineWidth; width -= lineWidth) lines++;
    used += width + word.length - word.trimEnd().length;
  }
  return lines > (isSearch ? 3 : 2);
}
