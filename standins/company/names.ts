export const longestName = 255;

export function splitName(name: string): { stem: string; ending: string } {
  const dot = name.lastIndexOf(".");
  return dot > 0 ? { stem: name.slice(0, dot), ending: name.slice(dot) } : { stem: name, ending: "" };
}

/** The name, or the first one numbered after it that is not taken. `isTaken` gets names in lower case. */
export function freeName(
  isTaken: (name: string) => boolean,
  { stem, ending }: ReturnType<typeof splitName>,
  longest = longestName,
): string {
  for (let copy = 1; ; copy++) {
    const mark = copy === 1 ? "" : ` (${copy})`;
    const name = stem.slice(0, longest - ending.length - mark.length) + mark + ending;
    if (!isTaken(name.toLowerCase())) return name;
  }
}
