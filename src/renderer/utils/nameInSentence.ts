const longest = 24;
const segmenter = new Intl.Segmenter();

/** A name of any length inside a sentence, which keeps its end in sight. */
export function nameInSentence(name: string): string {
  const signs = Array.from(segmenter.segment(name), ({ segment }) => segment);
  return signs.length > longest ? `${signs.slice(0, longest - 1).join("")}…` : name;
}
