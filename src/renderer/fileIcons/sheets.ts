/*
 * Holds the drawings of the file icons as plain data, from which `fileIcons.ts` builds SVG
 * pictures and style rules. The keys are part of the contract: they become the ends of class
 * names, so `zip` is found as `nb_file_zip`, and renaming one means renaming the class wherever it
 * is used. Sheets, documents and folders become background images, while badges become masks over
 * a coloured box. Path strings and colours that several entries share are constants at the top.
 */
import type { FileClass } from "@/renderer/items/fileClasses";

/** Drawn on a grid of 24 by 24, as the `d` of paths: lines of 1.5, and what is filled. */
export type Mark = { readonly line?: string; readonly fill?: string };
/**
 * For sheets and documents the colour is written into the SVG itself, so it has to be a plain
 * value: a background image can't see the custom properties of the page. Badges are coloured
 * outside their image, through `var()`, and name a property instead. The mark of a document has to
 * be in `line`, since `drawDocument` passes on no `fill`.
 */
export type Sheet = Mark & { readonly colour: string };

/**
 * Names and values are paired by position: `orange` is third and gets `#d2742c`. Whoever inserts a
 * colour must do so at the same place on both sides, or those behind it shift. The `#` can stand
 * as it is, because `address` encodes the whole picture.
 */
const [blue, green, orange, red, grey] = ["#3f74dc", "#3c8f56", "#d2742c", "#cf4a4a", "#7a8598"];
const [slate, teal, violet, rose, ochre] = ["#56688c", "#2f9488", "#7d64d6", "#c65a82", "#a97a2c"];
const [sky, coral, leaf, pale] = ["#4b86b8", "#c65a5a", "#5c9f4e", "#98a1b2"];

/**
 * Three lines of writing, the last one shorter: they start at 8.25 and end at 15.75, 15.75 and
 * 12.75. The sheet and the online document for `word` share it. It must begin with a capital `M`,
 * because `drawDocument` appends it to the path of the edge, and a relative start would count from
 * where that ends.
 */
const text = "M8.25 11.75h7.5M8.25 14.5h7.5M8.25 17.25h4.5";
/**
 * A box from 7.75, 11 to 16.25, 18 with one upright and one level divider, shared by both `excel`
 * entries.
 */
const table = "M7.75 11h8.5v7h-8.5zM11.25 11v7M7.75 14.5h8.5";

/** Files: a sheet in the colour of their kind with a white mark. */
export const sheets: Readonly<Record<FileClass, Sheet>> = {
  txt: { colour: grey, line: "M8 11.75h8M8 14.5h8M8 17.25h8" },
  html: { colour: slate, line: "M10 11.75l-3 2.85l3 2.9M14 11.75l3 2.85l-3 2.9" },
  image: {
    colour: teal,
    fill: "M6.6 18.3l3.7-5.3c.3-.4.7-.4 1 0l2 2.8l.9-1.1c.3-.3.7-.3 1 0l2.2 3.6zM14.6 10.2a1.3 1.3 0 1 1 0 2.6a1.3 1.3 0 0 1 0-2.6",
  },
  audio: {
    colour: rose,
    line: "M10.4 17.3v-5.9l4.8-1.3v5.9",
    fill: "M9 15.8a1.7 1.7 0 1 1 0 3.4a1.7 1.7 0 0 1 0-3.4M13.8 14.5a1.7 1.7 0 1 1 0 3.4a1.7 1.7 0 0 1 0-3.4",
  },
  video: { colour: violet, fill: "M9.3 11.1c0-.6.6-.9 1.1-.6l5 3.3c.5.3.5.9 0 1.2l-5 3.3c-.5.3-1.1 0-1.1-.6z" },
  zip: {
    colour: ochre,
    line: "M10.25 14h3.5v4h-3.5z",
    fill: "M10.4 2H12v1.6h-1.6zM12 3.6h1.6v1.6H12zM10.4 5.2H12v1.6h-1.6zM12 6.8h1.6v1.6H12zM10.4 8.4H12V10h-1.6zM12 10h1.6v1.6H12z",
  },
  font: { colour: grey, line: "M8.5 18l3.5-8l3.5 8M9.7 15.4h4.6" },
  mail: { colour: sky, line: "M7.25 11h9.5v7h-9.5zM7.6 11.4L12 15l4.4-3.6" },
  xmind: { colour: coral, line: "M9 14.5h4M15.75 11.25H13v6.5h2.75", fill: "M8.5 12.8a1.7 1.7 0 1 1 0 3.4a1.7 1.7 0 0 1 0-3.4" },
  exe: { colour: slate, line: "M7.25 11h9.5v7.25h-9.5zM7.25 13.25h9.5" },
  excel: { colour: green, line: table },
  ppt: { colour: orange, line: "M11.25 11.25A3.7 3.7 0 1 0 15 15h-3.75z", fill: "M13.1 9.6a4 4 0 0 1 3.7 3.6h-3.7z" },
  word: { colour: blue, line: text },
  numbers: { colour: green, line: "M8.5 15.5v2.5M12 11.5V18M15.5 13.5V18" },
  key: { colour: sky, line: "M7.75 10.75h8.5v5h-8.5zM12 15.75v2.5M10 18.25h4" },
  pages: { colour: orange, line: "M7.5 11.5h4.5M7.5 14.5h2.5M7.5 17.5h1.5M11.7 17.9l.5-2.3l4-4a1.27 1.27 0 0 1 1.8 1.8l-4 4z" },
  cad: { colour: teal, line: "M8 10.9v7.35h7.35z", fill: "M9.9 15.1h1.3v1.3H9.9z" },
  cdr: { colour: leaf, line: "M7 11.75h10M8.5 18.25c0-4 .8-6.5 3.5-6.5s3.5 2.5 3.5 6.5" },
  sw: { colour: coral, line: "M12 10.25l3.9 2.2v4.2L12 18.9l-3.9-2.25v-4.2zM8.2 12.5L12 14.65l3.8-2.15M12 14.65v4" },
  psd: { colour: blue, line: "M12 10.25l4.3 2.45L12 15.15L7.7 12.7zM7.7 15.7l4.3 2.5l4.3-2.5" },
  ai: { colour: orange, line: "M12 9.75l2.9 4.7l-1.2 2.8h-3.4l-1.2-2.8zM12 10v4.5M10 19.25h4" },
  svg: { colour: ochre, line: "M8.4 17.3c0-3.6 2.4-5.9 6.9-6.1", fill: "M7.2 16.2h2.4v2.4H7.2zM14.4 10h2.4v2.4h-2.4z" },
  pdf: {
    colour: red,
    line: "M6.4 17.75v-5.5h1.2a1.65 1.65 0 0 1 0 3.3H6.4M10.9 12.25v5.5h.6c1.5 0 2.2-1.1 2.2-2.75s-.7-2.75-2.2-2.75zM15.9 17.75v-5.5h2.1M15.9 15h1.7",
  },
  sketch: { colour: ochre, line: "M7.75 13.75h4.5v4.5h-4.5zM10.8 12a2.75 2.75 0 1 1 3.2 3.2" },
  android: { colour: leaf, line: "M9.25 10.25h5.5v8h-5.5zM11.7 16.2h.6" },
  mac: { colour: grey, line: "M7.75 11.75h8.5v6h-8.5zM13.9 14.9h.1" },
  other: { colour: pale },
};

/** Online documents: the same sheet, light with a coloured edge. */
export const documents: Readonly<Record<"word" | "excel" | "form" | "other", Sheet>> = {
  word: { colour: blue, line: text },
  excel: { colour: green, line: table },
  form: { colour: violet, line: "M7.4 12l1 1l1.6-1.9M12.5 12.1h3.6M7.4 16.2l1 1l1.6-1.9M12.5 16.3h3.6" },
  other: { colour: pale },
};

/**
 * Two arrows side by side, the left one pointing up and the right one down.
 */
const exchange = "M9.7 17.2v-5.2M7.9 13.6l1.8-1.8l1.8 1.8M14.3 11.8V17M12.5 15.4l1.8 1.8l1.8-1.8";
/**
 * The order matters. The rule for `folder` matches any class that contains `nb_file_folder`, so it
 * also fits `nb_file_folder-doc24`. Both rules weigh the same and the later one wins, which is why
 * the longer names must come after the plain one.
 */
export const folders = {
  folder: {},
  "folder-private": { line: "M10.25 14v-1.2a1.75 1.75 0 0 1 3.5 0V14", fill: "M8.9 13.5h6.2v4.6H8.9z" },
  "folder-doc": { line: "M8.5 12.6h7M8.5 15.6h4.5" },
  "folder-trans": { line: exchange },
  station: { line: exchange },
} satisfies Readonly<Record<string, Mark>>;

/** What becomes of a file, on a grid of 16 by 16. Each takes its colour from the tokens. */
export const badges: Readonly<Record<string, Mark & { readonly colour: string }>> = {
  cloud: { colour: "--nb_ink_faint", line: "M4.3 12.5h7.4a2.6 2.6 0 0 0 .5-5.15a4.2 4.2 0 0 0-8-.4a2.8 2.8 0 0 0 .1 5.55z" },
  good: { colour: "--nb_good", line: "M8 1.9a6.1 6.1 0 1 1 0 12.2a6.1 6.1 0 0 1 0-12.2M5.3 8.2l1.9 1.9l3.5-3.8" },
  sync: { colour: "--nb_accent", line: "M2.3 6.6A6 6 0 0 1 13 4.9M13.7 9.4A6 6 0 0 1 3 11.1M2.4 3.1v3.5h3.5M13.6 12.9V9.4h-3.5" },
  warn: {
    colour: "--nb_danger",
    fill: "M7.1 1.9a1 1 0 0 1 1.8 0l6 11a1 1 0 0 1-.9 1.6H2a1 1 0 0 1-.9-1.6zM7.25 5.7v4h1.5v-4zM7.25 11v1.5h1.5V11z",
  },
  cancel: {
    colour: "--nb_ink_soft",
    fill: "M8 1.3a6.7 6.7 0 1 1 0 13.4a6.7 6.7 0 0 1 0-13.4M5.2 6.2L7 8L5.2 9.8l1 1L8 9l1.8 1.8l1-1L9 8l1.8-1.8l-1-1L8 7L6.2 5.2z",
  },
  download: { colour: "--nb_accent", line: "M8 2v8.3M4.5 7L8 10.5L11.5 7M2.5 13.75h11" },
  upload: { colour: "--nb_accent", line: "M8 10.5V2.2M4.5 5.5L8 2l3.5 3.5M2.5 13.75h11" },
  pause: { colour: "--nb_ink_soft", line: "M5.5 2.75v10.5M10.5 2.75v10.5" },
  complete: { colour: "--nb_good", line: "M2.5 8.7l3.5 3.5l7.5-8.2" },
};
