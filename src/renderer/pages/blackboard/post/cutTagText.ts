/** What signs outside of Latin count. */
const wideSign = 2;
const mostUnits = 16;

/** As much of a tag's text as there is room for: 16 Latin signs, or 8 Chinese ones. */
export function cutTagText(text: string): string {
  let units = 0;
  let kept = "";
  for (const sign of text) {
    units += /^[\u0020-\u00ff]$/.test(sign) ? 1 : wideSign;
    if (units > mostUnits) break;
    kept += sign;
  }
  return kept;
}
