import { icons, type IconName } from "@/renderer/components/icons";
import { badges, documents, folders, sheets, type Mark, type Sheet } from "@/renderer/fileIcons/sheets";

const outline = "M6.5 2H14l6 6v11.5a2.5 2.5 0 0 1-2.5 2.5h-11A2.5 2.5 0 0 1 4 19.5v-15A2.5 2.5 0 0 1 6.5 2z";
const edge = "M6.5 2.75h7.2l5.55 5.55v11.2a1.75 1.75 0 0 1-1.75 1.75h-11a1.75 1.75 0 0 1-1.75-1.75v-15A1.75 1.75 0 0 1 6.5 2.75z";

const draw = ({ line, fill }: Mark, colour: string): string =>
  `${fill ? `<path d="${fill}" fill="${colour}" fill-rule="evenodd"/>` : ""}${
    line
      ? `<path d="${line}" fill="none" stroke="${colour}" stroke-width="1.5" stroke-linecap="round" stroke-linejoin="round"/>`
      : ""
  }`;

const drawSheet = (sheet: Sheet): string =>
  `<path d="${outline}" fill="${sheet.colour}"/><path d="M14 2v4.5A1.5 1.5 0 0 0 15.5 8H20z" fill="#fff" fill-opacity=".45"/>${draw(sheet, "#fff")}`;

const drawDocument = (sheet: Sheet): string =>
  `<path d="${edge}" fill="#fff"/><path d="${edge}" fill="${sheet.colour}" fill-opacity=".14"/>${draw(
    { line: `${edge}M13.75 3v3.5a1.5 1.5 0 0 0 1.5 1.5H19${sheet.line ?? ""}` },
    sheet.colour,
  )}`;

/** An arrow in the lower corner, with a gap around it that shows whatever lies behind. */
const drawLink = (sheet: Sheet): string =>
  `<mask id="m"><path d="M0 0h24v24H0z" fill="#fff"/><circle cx="5.6" cy="18.4" r="4.9"/></mask><g mask="url(#m)">${drawDocument(sheet)}</g>${draw(
    { line: "M3.3 20.7l4.3-4.3M4.4 16h3.6v3.6" },
    "#1b2230",
  )}`;

const drawFolder = (mark: Mark): string =>
  `<path d="M4 4h4.2c.7 0 1.3.2 1.8.7L11.3 6H20a2 2 0 0 1 2 2v4H2V6a2 2 0 0 1 2-2z" fill="#c98a26"/><rect x="2" y="8" width="20" height="12" rx="2" fill="#ecb352"/>${draw(mark, "#fff")}`;

const address = (viewBox: string, drawing: string): string =>
  `url("data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" viewBox="${viewBox}">${drawing}</svg>`)}")`;

/** The program's pictures of files, by the beginning of their class; a number behind it is the size. */
function listPictures(): ReadonlyArray<readonly [name: string, picture: string]> {
  const grid = "0 0 24 24";
  const { word, excel, form } = documents;
  return [
    ...Object.entries(sheets).map(([name, sheet]) => [`file_${name}`, address(grid, drawSheet(sheet))] as const),
    ...Object.entries(folders).map(([name, mark]) => [`file_${name}`, address(grid, drawFolder(mark))] as const),
    ...Object.entries(documents).flatMap(([name, sheet]) => [
      [`lettrio_${name}`, address(grid, drawDocument(sheet))] as const,
      // 60 of its 76 pixels, so that it stands in tiles as large as all others.
      [`lettrio_${name}WithPlaceholder`, address("-3.2 -3.2 30.4 30.4", drawDocument(sheet))] as const,
    ]),
    ["lettrio_lettrio_lnk", address(grid, drawLink(word))],
    ["lettrio_gridda_lnk", address(grid, drawLink(excel))],
    ["lettrio_pollaro_lnk", address(grid, drawLink(form))],
    ["lettrio_lettrioThumbnail", address(grid, drawDocument(word))],
  ];
}

const pictureRule = ([name, picture]: readonly [string, string]): string => {
  const family = name.slice(0, name.indexOf("_"));
  const preload = family === "file" ? `,.nb_preload[class*="${name.replace("file", "nb_preload")}"]` : "";
  return `.nb_${family}[class*="nb_${name}"]${preload}{background-image:${picture}}`;
};

const personal = "M12 12a4 4 0 1 0 0-8a4 4 0 0 0 0 8M4.5 20c.6-3.4 3.6-5 7.5-5s6.9 1.6 7.5 5";
const playMark = '<circle cx="12" cy="12" r="11" fill="#1b2230" fill-opacity=".55"/><path d="M9.5 7.5v9l7-4.5z" fill="#fff"/>';
const others: ReadonlyArray<readonly [name: string, picture: string]> = [
  ["other_personalSpace", address("0 0 24 24", draw({ line: personal }, "#4a5365"))],
  ["other_normalSpace", address("0 0 24 24", drawFolder({}))],
  ["other_videoPlay", address("0 0 24 24", playMark)],
];

/** Signs of the program, in the colour of the text around them unless they mean good or bad. */
const signs: Readonly<Record<string, { readonly icon: IconName; readonly colour?: string; readonly turn?: string }>> = {
  arrow_up: { icon: "sorted" },
  arrow_down: { icon: "sorted", turn: "180deg" },
  "breadcrumb-arrow": { icon: "forward" },
  successGreen: { icon: "done", colour: "--nb_good" },
  warnRed: { icon: "warning", colour: "--nb_bad" },
};
const signRule = ([name, { icon, colour, turn }]: readonly [string, (typeof signs)[string]]): string =>
  `.nb_common[class*="nb_common_${name}"]{background:${colour ? `var(${colour})` : "currentColor"};mask:${address("0 0 20 20", draw({ line: icons[icon] }, "#000"))} center/contain no-repeat${turn ? `;rotate:${turn}` : ""}}`;

/** One colour each, so that they follow the tokens. */
const badgeRule = ([name, badge]: readonly [string, (typeof badges)[string]]): string =>
  `.nb_file[class*="nb_file_${name}"]{width:16px;height:16px;background:var(${badge.colour});mask:${address("0 0 16 16", draw(badge, "#000"))} center/contain no-repeat}`;

const sizes = [...Array.from({ length: 43 }, (_, at) => 12 + 2 * at), 120];
const families = [".nb_file", ".nb_preload", ".nb_lettrio", ".nb_other", ".nb_common"];
/** Family by family: browsers find such rules by their class, and try one that begins with a choice on every element. */
const sizeRule = (size: number): string =>
  `${families.map((family) => `${family}:is([class$="${size}"],[class*="${size} "])`).join()}{width:${size}px;height:${size}px}`;

/** The style sheet behind the classes of `getFileIconClass`, `getDocIconClass` and their like, and of the badges of rows. */
export const fileIconStyles = (): string =>
  [
    ".nb_common{display:inline-block;flex:none;width:14px;height:14px;vertical-align:middle}",
    ".nb_file,.nb_preload,.nb_lettrio,.nb_other{display:inline-block;flex:none;width:24px;height:24px;vertical-align:middle;background:center/contain no-repeat}",
    ".nb_preload{opacity:.45}",
    ...[...listPictures(), ...others].map(pictureRule),
    ...Object.entries(signs).map(signRule),
    ...Object.entries(badges).map(badgeRule),
    ...sizes.map(sizeRule),
  ].join("\n");

/** Once for a page that shows files, from its entry. */
export function loadFileIcons(page: DocumentOrShadowRoot = document): void {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(fileIconStyles());
  page.adoptedStyleSheets.push(sheet);
}
