/**
 * Composes a face as SVG from short lists of colours and shapes. The number alone decides each
 * choice, so changing the length or order of a list gives existing members other faces.
 */
const grounds = ["#e3dcf3", "#cfdff2", "#d3eadf", "#f3dcd6", "#f6e6c4", "#dde5ea"];
const clothes = ["#5b3f98", "#2f6ab0", "#24705f", "#b23b4e", "#31425f", "#b9782a", "#66788a"];
const skins = ["#f3c9a5", "#efbd94", "#e3a983", "#c78c66"];
const hairColours = ["#20222e", "#33292a", "#4b3226", "#1d2a3a", "#8a5a33"];

const fringe = "M20 29c-1-12 5-17 12-17s13 5 12 17c-2-5-5-8-9-10-4 4-9 6-15 10z";
const crop = "M20 28c-2-11 4-17 12-17s14 6 12 17c-1-4-2-6-4-8-5 1-11 1-16 0-2 2-3 4-4 8z";
/** What lies behind the head, and what before it. */
const haircuts: ReadonlyArray<readonly [behind: string, before: string]> = [
  ["", crop],
  ["M17 31c0-14 6-21 15-21s15 7 15 21v16H17z", fringe],
  ["", "M20 28c-3-13 6-18 14-16 8-1 12 6 10 16-1-4-3-6-5-7-7 0-12-1-15-3-1 4-3 6-4 10z"],
  ["M17 30c0-13 6-20 15-20s15 7 15 20c0 5-1 8-3 10H20c-2-2-3-5-3-10z", crop],
  ["M26 9a6 6 0 1 1 12 0v4H26z", fringe],
];

/**
 * Wraps round at the end of the list. `place` must be whole and not negative: -1 % 5 stays -1,
 * where there is no element.
 */
const pick = <One>(among: readonly One[], place: number): One => among[place % among.length] as One;

/** A face for everybody in the sample company, always the same one for the same number. */
export function drawPortrait(number: number): string {
  const [behind, before] = pick(haircuts, number);
  // Different steps keep the features from changing in unison. For 10 the haircut is 10 % 5 = 0,
  // the skin (30 + 2) % 4 = 0 and the hair 5 % 5 = 0.
  const [skin, hair] = [pick(skins, number * 3 + (number >> 2)), pick(hairColours, number >> 1)];
  // SVG paints later shapes over earlier ones, so the order counts: ground, hair behind, clothes,
  // neck and face, then the hair in front.
  return (
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 64 64"><path fill="${pick(grounds, number >> 1)}" d="M0 0h64v64H0z"/>` +
    `<path fill="${hair}" d="${behind}"/>` +
    `<path fill="${pick(clothes, number)}" d="M8 64c0-12 9-17 24-17s24 5 24 17z"/>` +
    `<path fill="${skin}" d="M27 36h10v11c0 6-10 6-10 0z"/><ellipse fill="${skin}" cx="32" cy="27" rx="11.5" ry="13.5"/>` +
    `<path fill="${hair}" d="${before}"/></svg>`
  );
}
