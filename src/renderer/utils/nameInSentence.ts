const longest = 24;
/** Of a file it is the number or date that tells it from others, and the extension. */
const endLength = 9;
const segmenter = new Intl.Segmenter();

/** A name of any length inside a sentence: both keep their ends in sight. */
export function nameInSentence(name: string): string {
  const signs = Array.from(segmenter.segment(name), ({ segment }) => segment);
  if (signs.length <= longest) return name;
  return `${signs.slice(0, longest - 1 - endLength).join("")}…${signs.slice(-endLength).join("")}`;
}
