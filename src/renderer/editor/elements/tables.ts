import type { Attribute, Extensions } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { Table, TableCell, TableHeader, TableRow } from "@tiptap/extension-table";

/** In columns and rows. Whoever lays a table out counts them one by one: a million would stop the window for seconds. */
const widestCell = 100;

const widestTable = 1000;

/** Throws when a table would stop the windows of all its readers. */
export function checkTables(document: Node): void {
  document.descendants((node) => {
    if (node.type.name !== "tableRow") return;
    const width = node.children.reduce((columns, { attrs }) => columns + Number(attrs["colspan"]), 0);
    if (width > widestTable) throw new RangeError("a table is too wide");
  });
}

const span = (name: "colspan" | "rowspan"): Attribute => ({
  default: 1,
  parseHTML: (element) => Math.min(Math.max(Number.parseInt(element.getAttribute(name) ?? "", 10) || 1, 1), widestCell),
  validate(value) {
    if (!Number.isInteger(value) || value < 1 || value > widestCell) throw new RangeError(`no cell is ${value} wide or high`);
  },
});
const spans = { colspan: span("colspan"), rowspan: span("rowspan") };

export const tables: Extensions = [
  Table,
  TableRow,
  TableCell.extend({ addAttributes: () => spans }),
  TableHeader.extend({ addAttributes: () => spans }),
];
