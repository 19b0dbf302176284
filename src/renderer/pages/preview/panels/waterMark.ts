const drawing = "http://www.w3.org/2000/svg";
const [width, height] = [240, 320];
const fonts =
  "-apple-system,BlinkMacSystemFont,Helvetica Neue,PingFang SC,Segoe UI,Microsoft YaHei,Source Han Sans SC,Noto Sans CJK SC," +
  "WenQuanYi Micro Hei,sans-serif,Apple Color Emoji,Segoe UI Emoji";

/** Who looks at the file: the name, and the end of the phone number. Without either it is the program's own name. */
export const waterMarkText = (name: string | undefined, phone: string | undefined, programName: string): string =>
  phone === undefined ? name || programName : `${name ?? ""}${phone.slice(-4)}`;

function elementOf(name: string, attributes: Readonly<Record<string, string | number>>): Element {
  const element = document.createElementNS(drawing, name);
  for (const [key, value] of Object.entries(attributes)) element.setAttribute(key, String(value));
  return element;
}

/** One tile, as the address of a picture. A light and a dark line: one of them shows on whatever lies below. */
export function createSvg(text: string): string {
  const svg = elementOf("svg", { width, height, viewBox: `0 0 ${width} ${height}` });
  const group = elementOf("g", { transform: `rotate(-30 ${width / 2} ${height / 2})` });
  for (const [y, fill] of [
    [height / 4, "rgba(255, 255, 255, 0.2)"],
    [(height * 3) / 4, "rgba(000, 000, 000, 0.1)"],
  ] as const) {
    const place = { x: width / 2, y, "text-anchor": "middle", "dominant-baseline": "middle" };
    const line = elementOf("text", { ...place, fill, "font-size": 15, "font-weight": 300, "font-family": fonts });
    line.textContent = text;
    group.append(line);
  }
  svg.append(group);
  const bytes = new TextEncoder().encode(new XMLSerializer().serializeToString(svg));
  return `data:image/svg+xml;base64,${btoa(Array.from(bytes, (byte) => String.fromCodePoint(byte)).join(""))}`;
}
