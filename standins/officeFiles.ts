import { unzipSync } from "fflate";

// Texts of the files that people write with office programs: no pictures, no looks. Each reader fails for what is no such file.

export type Sheet = { readonly name: string; readonly rows: ReadonlyArray<readonly string[]> };

/** The paragraphs of a .docx. */
export function readDocument(file: Uint8Array): readonly string[] {
  return paragraphsOf(partsOf(file)("word/document.xml"), "w");
}

/** The paragraphs of a .pptx, slide by slide. */
export function readSlides(file: Uint8Array): ReadonlyArray<readonly string[]> {
  const part = partsOf(file);
  return targetsOf(part, "ppt", "presentation", "p:sldId").map(({ path }) => paragraphsOf(part(path), "a"));
}

/** The cells of an .xlsx, as they are written there: numbers without their form. */
export function readSheets(file: Uint8Array): readonly Sheet[] {
  const part = partsOf(file);
  const shared = elementsOf(part("xl/sharedStrings.xml", ""), "si").map(({ inner }) => textOf(inner, "t"));
  return targetsOf(part, "xl", "workbook", "sheet").map(({ path, attributes }) => ({
    name: attributeOf(attributes, "name"),
    rows: readRows(part(path), shared),
  }));
}

function readRows(sheet: string, shared: readonly string[]): ReadonlyArray<readonly string[]> {
  const rows: string[][] = [];
  for (const row of elementsOf(sheet, "row")) {
    const cells: string[] = [];
    for (const { attributes, inner } of elementsOf(row.inner, "c")) {
      const value = textOf(inner, "v");
      const text = { s: shared[Number(value)], inlineStr: textOf(inner, "t") }[attributeOf(attributes, "t")] ?? value;
      cells[columnOf(attributeOf(attributes, "r"), cells.length)] = text;
    }
    const place = Number(attributeOf(row.attributes, "r")) || rows.length + 1; // empty rows are left out
    rows[place - 1] = Array.from(cells, (cell) => cell ?? "");
  }
  return Array.from(rows, (row) => row ?? []);
}

/** "AB7" is the 28th column, from 0 on. */
function columnOf(cell: string, next: number): number {
  const [letters] = /^[A-Z]+/.exec(cell) ?? [];
  return letters ? Buffer.from(letters).reduce((sum, letter) => sum * 26 + letter - 64, 0) - 1 : next;
}

type Part = (path: string, absent?: string) => string;

function partsOf(file: Uint8Array): Part {
  const parts = unzipSync(file, { filter: ({ name }) => /\.(?:xml|rels)$/.test(name) });
  return (path, absent) => {
    const bytes = parts[path];
    if (!bytes && absent === undefined) throw new Error(`the file has no part "${path}"`);
    return bytes ? new TextDecoder().decode(bytes) : (absent as string);
  };
}

/** Slides and sheets in their order: the main part names them by ids, and a list beside it says where those lie. */
function targetsOf(part: Part, folder: string, main: string, tag: string) {
  const relations = new Map(
    elementsOf(part(`${folder}/_rels/${main}.xml.rels`), "Relationship").map(({ attributes }) => [
      attributeOf(attributes, "Id"),
      attributeOf(attributes, "Target"),
    ]),
  );
  return elementsOf(part(`${folder}/${main}.xml`), tag).map(({ attributes }) => {
    const target = relations.get(attributeOf(attributes, "r:id")) ?? "";
    return { attributes, path: target.startsWith("/") ? target.slice(1) : `${folder}/${target}` };
  });
}

const paragraphsOf = (xml: string, prefix: string): readonly string[] =>
  elementsOf(xml, `${prefix}:p`).map(({ inner }) => textOf(inner, `${prefix}:t`));

const textOf = (xml: string, tag: string): string =>
  elementsOf(xml, tag)
    .map(({ inner }) => decoded(inner))
    .join("");

/** As if elements of one kind never stood within each other: only text boxes do. */
const elementsOf = (xml: string, tag: string): ReadonlyArray<{ readonly attributes: string; readonly inner: string }> =>
  [...xml.matchAll(new RegExp(`<${tag}((?:\\s[^>]*?)?)(?:/>|>(.*?)</${tag}>)`, "gs"))].map(([, attributes = "", inner = ""]) => ({
    attributes,
    inner,
  }));

const attributeOf = (attributes: string, name: string): string =>
  decoded(new RegExp(`(?:^|\\s)${name}="([^"]*)"`).exec(attributes)?.[1] ?? "");

const signs: Readonly<Record<string, string>> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

const decoded = (text: string): string =>
  text.replace(/&(?:#x([\da-f]+)|#(\d+)|(\w+));/gi, (whole, hex: string, decimal: string, name: string) => {
    if (name) return signs[name] ?? whole;
    return String.fromCodePoint(hex ? Number.parseInt(hex, 16) : Number(decimal));
  });
