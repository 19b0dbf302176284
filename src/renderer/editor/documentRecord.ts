import { Node, type Schema } from "@tiptap/pm/model";
import { Transform } from "@tiptap/pm/transform";
import { checkTables } from "@/renderer/editor/elements/tables";
import { emptyRecord, endOfText, type DocumentRecord } from "@/renderer/editor/storedDocument";
import { forEachUpload } from "@/renderer/editor/uploads/RunningUploads";
import { Logger } from "@/renderer/platform/Logger";

const logger = new Logger("renderer/editor/documentRecord");

const nameOfDocument = "document";

/** The text of each line, top down. */
export function linesOf(document: Node): readonly string[] {
  const lines: string[] = [];
  document.descendants((node, position, parent, index) => {
    if (node.isTextblock) lines.push(textOf(node));
    else if (node.isLeaf && parent) lines.push(node.type.spec["toText"]?.({ node, pos: position, parent, index }) ?? "");
    return !node.isTextblock;
  });
  return lines;
}

/** Of one line, up to a place in it. */
export const textOf = (line: Node, to = line.content.size): string =>
  line.textBetween(0, to, "", (node) => node.type.spec["toText"]?.({ node }) ?? "");

/** What was still going up when a text was kept has gone with its page, unless that is this one. */
function withoutUploads(document: Node, isOfPage: (uploadId: string) => boolean): Node {
  const change = new Transform(document);
  const places: number[] = [];
  forEachUpload(document, (id, place) => {
    if (!isOfPage(id)) places.push(place);
  });
  for (const place of places.reverse()) change.delete(place, place + 1);
  return change.doc;
}

export function writeRecord(document: Node): DocumentRecord {
  if (document.childCount === 1 && document.firstChild?.type.name === "paragraph" && document.firstChild.childCount === 0)
    return emptyRecord;
  const text = [...linesOf(document), endOfText].join("\n");
  return { text, attribs: `*0+${text.length}`, numToAttrib: [[nameOfDocument, JSON.stringify(document.toJSON())]] };
}

/** Of a record without a document, or with one that breaks the rules of ours, the text alone is left. */
export function readRecord(
  schema: Schema,
  { text = "", numToAttrib = [] }: Partial<DocumentRecord>,
  isOfPage: (uploadId: string) => boolean = () => false,
): Node {
  const stored = numToAttrib.find(([name]) => name === nameOfDocument)?.[1];
  if (stored !== undefined) {
    try {
      const document = schema.nodeFromJSON(JSON.parse(stored));
      document.check();
      checkTables(document);
      if (document.type === schema.topNodeType) return withoutUploads(document, isOfPage);
    } catch {
      logger.warn("a stored document breaks the rules: its text alone is shown"); // the reason would hold what somebody has written
    }
  }
  const [words = ""] = text.split(endOfText, 1);
  const lines = words.replace(/\n$/, "").split("\n");
  const paragraphs = lines.map((line) => schema.node("paragraph", null, line ? schema.text(line) : undefined));
  return schema.node(schema.topNodeType, null, paragraphs);
}
