/** Signs of East Asian scripts take the room of two. */
const widthOf = (sign: string): number => (/[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe6f\uff00-\uff60\u{1f300}-\u{1faff}]/u.test(sign) ? 2 : 1);

function takeWidth(signs: readonly string[], limit: number): string {
  let text = "";
  let width = 0;
  for (const sign of signs) {
    width += widthOf(sign);
    if (width > limit) break;
    text += sign;
  }
  return text;
}

/** A name that fits a tile: of a longer one beginning and end, where the extension is. */
export function shortenName(name: string, isSearch = false): string {
  const signs = [...name];
  const [limit, head] = isSearch ? [28, 16] : [24, 12];
  if (signs.reduce((width, sign) => width + widthOf(sign), 0) < limit) return name;
  const end = [...takeWidth(signs.toReversed(), 9)].reverse().join("");
  return `${takeWidth(signs, head)}...${end}`;
}
