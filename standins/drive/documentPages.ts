/*
 * Draws a file as a single HTML page. The suffix of the name picks an entry of `kinds`, whose
 * `draw` turns the bytes into markup and whose `look` becomes the class that `style` lays out;
 * `script` then exchanges messages with the host to zoom, turn or edit the page. Names and text
 * are escaped before they are joined into markup. Without a matching kind, without bytes or after
 * a failed drawing, the page shows the file's name and size.
 */
import { execFile } from "node:child_process";
import { mkdtemp, readFile, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { written, type Language } from "../languages";
import { readDocument, readSheets, readSlides } from "../officeFiles";
import { escapeMarkup } from "./pages";

/**
 * The promise rejects when the program is missing or exits with an error, which `drawDocument`
 * turns into the page with the name alone.
 */
const run = promisify(execFile);

/**
 * Escaping comes first, since the other order would turn the added anchors into plain text. The
 * pattern stops at `&`, so an escaped bracket right after an address isn't drawn into the link.
 */
const linked = (text: string): string =>
  escapeMarkup(text).replace(/https?:\/\/[^\s<>&]+/g, (address) => `<a href="${address}">${address}</a>`);

const paragraphs = (texts: readonly string[]): string => texts.map((text) => `<p>${linked(text)}</p>`).join("");

const table = (rows: ReadonlyArray<readonly string[]>): string => {
  const row = (cells: readonly string[]): string => `<tr>${cells.map((cell) => `<td>${linked(cell)}</td>`).join("")}</tr>`;
  return `<table>${rows.map(row).join("")}</table>`;
};

/** Without quotes that hold the sign between two cells. */
const readCsv = (text: string): ReadonlyArray<readonly string[]> =>
  text
    .trimEnd()
    .split(/\r?\n/)
    .map((line) => line.split(","));

const mostPages = 50;
const thatIsAll = written(
  `预览仅显示前 ${mostPages} 页，请下载后查看全部内容。`,
  `預覽僅顯示前 ${mostPages} 頁，請下載後檢視全部內容。`,
  `The preview ends after ${mostPages} pages. Download the file to see the rest.`,
);

/**
 * The converter reads and writes files, so each call gets a temporary folder of its own and two
 * drawings at once can't mix their pages.
 */
async function drawPdf(file: Uint8Array, language: Language): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), "nimbra-pdf-"));
  try {
    await writeFile(join(folder, "file.pdf"), file);
    // One page more than is shown gets drawn: a 51st picture tells that the file goes on, without
    // a separate count of its pages.
    await run("pdftocairo", ["-png", "-r", "110", "-l", String(mostPages + 1), join(folder, "file.pdf"), join(folder, "page")]);
    // `readdir` promises no order. Sorting as text gives the page order because the converter pads
    // page numbers with zeros to one width.
    const names = (await readdir(folder)).filter((name) => name.endsWith(".png")).sort();
    // The pictures are embedded as Base64, so the page no longer needs the folder, which is gone
    // by the time it is shown. `Promise.all` keeps the order of the names.
    const pictures = await Promise.all(names.slice(0, mostPages).map((name) => readFile(join(folder, name), "base64")));
    const note = names.length > mostPages ? `<p>${thatIsAll[language]}</p>` : "";
    return pictures.map((picture) => `<img alt="" src="data:image/png;base64,${picture}">`).join("") + note;
  } finally {
    // Runs after a failed conversion too, so no folder stays behind.
    await rm(folder, { recursive: true, force: true });
  }
}

type Draw = (file: Uint8Array, language: Language) => string | Promise<string>;
/**
 * Bytes that are not valid UTF-8 become replacement signs instead of an error, so text files in
 * other encodings still give a page.
 */
const textOf = (file: Uint8Array): string => new TextDecoder().decode(file);

/** What the page shows of each kind of file, and how that lies on it. */
const kinds: ReadonlyArray<{ readonly suffix: RegExp; readonly look: "sheet" | "table" | "pages"; readonly draw: Draw }> = [
  { suffix: /\.(?:txt|md|log|json|xml)$/i, look: "sheet", draw: (file) => `<pre>${linked(textOf(file))}</pre>` },
  { suffix: /\.csv$/i, look: "table", draw: (file) => table(readCsv(textOf(file))) },
  { suffix: /\.docx$/i, look: "sheet", draw: (file) => paragraphs(readDocument(file)) },
  {
    suffix: /\.xlsx$/i,
    look: "table",
    draw: (file) =>
      readSheets(file)
        .map(({ name, rows }) => `<h2>${escapeMarkup(name)}</h2>${table(rows)}`)
        .join(""),
  },
  {
    suffix: /\.pptx$/i,
    look: "pages",
    draw: (file) =>
      readSlides(file)
        .map((slide) => `<section>${paragraphs(slide)}</section>`)
        .join(""),
  },
  { suffix: /\.pdf$/i, look: "pages", draw: drawPdf },
];

/**
 * The class names are the values of `look` in `kinds`; a new look needs its rules here.
 */
const style = `
  body { margin: 0; font: 14px/22px "Noto Sans CJK SC", sans-serif; color: #1c2333; overflow-wrap: anywhere }
  main { transform-origin: 50% 0 }
  .sheet { box-sizing: border-box; max-width: 620px; min-height: 780px; margin: 20px auto; padding: 56px 64px; background: #fff }
  .pages { display: grid; gap: 16px; justify-items: center; padding: 20px }
  .pages > section { box-sizing: border-box; width: 720px; min-height: 405px; padding: 40px; background: #fff }
  .table { background: #fff }
  pre { margin: 0; white-space: pre-wrap }
  td { border: 1px solid #dfe2e8; padding: 4px 8px }
  table { border-collapse: collapse }
  h2 { margin: 0; padding: 8px; font-size: 13px }
  img { max-width: 100% }`;

/** The page's side of what a preview and its page say to each other. */
const script = `
  const tell = (func, data) => globalThis.sendToHost?.(JSON.stringify({ func, data }));
  const sheet = document.querySelector("main");
  let size = 1, angle = 0;
  const actions = {
    changeSize: ({ index }) => { size = index === 2 ? 1 : Math.min(4, Math.max(0.25, size * (index === 1 ? 1.25 : 0.8))); sheet.style.zoom = size; },
    rotate: () => { angle += 90; for (const page of sheet.children) page.style.rotate = angle + "deg"; },
    isEdit: ({ data }) => { document.body.contentEditable = String(data === true); },
  };
  addEventListener("message", ({ data }) => actions[data?.func]?.(data));
  addEventListener("click", (event) => {
    const link = event.target.closest?.("a[href]");
    if (!link) return;
    event.preventDefault();
    tell("isHref", { target: link.href });
  });
  tell("baseInfo", { engine: "stand-in" });
  tell("isFunc", { type: "changeSize", isFuncFlag: true });
  tell("isFunc", { type: "rotate", isFuncFlag: sheet.className === "pages" });
  tell("convertHtml", { convertHtmlFlag: true });`;

/** Whether the server makes a page of such a file at all. */
export const hasPage = (name: string): boolean => /\.(?:docx?|wps|xlsx?|et|csv|pptx?|pdf|txt|md|log|json|xml)$/i.test(name);

/** The file as a page; one that doesn't hold what its name says shows that name alone. */
export async function drawDocument(
  name: string,
  sizeBytes: number,
  file: Uint8Array | undefined,
  language: Language,
): Promise<string> {
  // Older formats such as .doc, .xls and .ppt pass `hasPage` but match no kind here, so they get
  // the page with name and size.
  const kind = kinds.find(({ suffix }) => suffix.test(name));
  // `draw` runs inside `then` so that an error thrown by a synchronous drawer is caught just like
  // a rejected promise. Either leaves `content` undefined.
  const content =
    kind &&
    file &&
    (await Promise.resolve(file)
      .then((bytes) => kind.draw(bytes, language))
      .catch(() => undefined));
  const title = escapeMarkup(name);
  // Only undefined falls back, so a document without any text stays an empty page. A size of
  // 1234567 is shown as 1,234,567 B.
  const shown = content ?? `<h1>${title}</h1><p>${sizeBytes.toLocaleString("zh-CN")} B</p>`;
  return (
    `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>${title}</title><style>${style}</style>` +
    `<body><main class="${content === undefined ? "sheet" : kind?.look}">${shown}</main><script>${script}</script></body></html>`
  );
}
