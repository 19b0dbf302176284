/** The first page of a template, small: by `type`, and another one each time that the next of a kind is drawn. */
export function drawCover(type: number, number: number): string {
  // Types 1 to 3 pick entries 0 to 2; a type outside them falls back to the first colour, so a
  // cover is still drawn.
  const colour = ["#8aa8e6", "#7cc0a0", "#b3a1e0"][type - 1] ?? "#8aa8e6";
  const bar = (x: number, y: number, width: number, fill = "#e3e7ee", height = 5): string =>
    `<rect x="${x}" y="${y}" width="${width}" height="${height}" rx="1.5" fill="${fill}"/>`;
  // The last line is always 62 wide, like the end of a paragraph. The others shrink in turn: with
  // `number` 1 they are 106, 100, 112, then 106 again.
  const lines = (from: number, count: number): string =>
    Array.from({ length: count }, (_line, at) =>
      bar(20, from + at * 11, at === count - 1 ? 62 : 112 - ((at + number) % 3) * 6),
    ).join("");
  const grid = (from: number): string =>
    Array.from({ length: 5 }, (_row, row) =>
      [20, 59, 98].map((x) => bar(x, from + row * 17, 34, row === 0 ? colour : "#e3e7ee", 12)).join(""),
    ).join("");
  const questions = (from: number): string =>
    [0, 1, 2, 3]
      .map(
        (at) =>
          bar(20, from + at * 27, 44 + ((at + number) % 3) * 12, "#c2c8d6") + bar(20, from + 9 + at * 27, 112, "#f0f2f6", 11),
      )
      .join("");
  const bodies = [lines(48, 4) + bar(20, 100, 40, "#c2c8d6") + lines(114, 5), lines(48, 2) + grid(80), questions(48)];
  // For type 1 an odd `number` picks the page with a small table, an even one plain text. Types
  // other than 1 and 2 get the questions.
  const body = type === 1 ? bodies[number % 2] : type === 2 ? grid(48) + lines(146, 2) : bodies[2];
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 152 172">${bar(20, 21, 64 + (number % 4) * 9, colour, 8)}${body ?? ""}</svg>`;
}
