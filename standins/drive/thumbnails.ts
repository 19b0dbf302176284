/*
 * Describes and draws small pictures for files, with everything derived from the digits that end
 * an id. `describeThumbnail` gives address and size, `drawThumbnail` the SVG; both take the size
 * from `sizeOf`, so they agree without shared state.
 */
import { setTimeout as delay } from "node:timers/promises";
import type { Entry } from "../company/space";
import type { World } from "../world";

const pictured = /\.(jpe?g|png|gif|bmp|psd|mp4|mov)$/i;
export const colours = ["#3370ff", "#34a853", "#f5a623", "#e5484d", "#8e4ec6", "#0091ff", "#12a594", "#ad7f58"];
const sizes = [[1600, 900], [1200, 1600], [1000, 1000], [2400, 800]] as const; // prettier-ignore
/** Of so many, one is slow and one is broken. */
const oneOf = 19;
const slowMs = 3_000;

/**
 * An id may have more digits than a number holds exactly, so the remainder is taken as a BigInt
 * first. Without digits at the end it is 0.
 */
const numberOf = (id: string): number => Number(BigInt(/\d+$/.exec(id)?.[0] ?? 0) % 1_000_003n);
const sizeOf = (id: string): readonly [width: number, height: number] => sizes[numberOf(id) % sizes.length] ?? sizes[0];

/** Pictures and videos have a small picture at an address of its own. */
export function describeThumbnail({ origin }: World, { id, isFolder, facts: { name, docId } }: Entry): object {
  if (isFolder || docId || !pictured.test(name)) return { thumb: "" };
  const [width, height] = sizeOf(id);
  const address = `${origin}/disk/thumbnail/${encodeURIComponent(id)}.svg`;
  return { thumb: address, thumb_big: address, width, height };
}

export async function drawThumbnail(id: string): Promise<string> {
  const place = numberOf(id);
  // Id number 20 is slow, as 20 % 19 is 1; number 21 gets a picture that breaks off.
  if (place % oneOf === 1) await delay(slowMs);
  if (place % oneOf === 2) return "<svg";
  const [width, height] = sizeOf(id);
  const colour = colours[place % colours.length];
  return (
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width / 10}" height="${height / 10}" viewBox="0 0 ${width} ${height}">` +
    `<rect width="100%" height="100%" fill="${colour}" opacity=".25"/><circle cx="70%" cy="30%" r="9%" fill="${colour}"/>` +
    `<path d="M0 ${height}L${width * 0.4} ${height * 0.45}L${width * 0.8} ${height}z" fill="${colour}" opacity=".7"/></svg>`
  );
}
