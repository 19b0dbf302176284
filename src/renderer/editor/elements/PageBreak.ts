import { Node } from "@tiptap/core";

/** Where a printed text begins a new page. */
export const PageBreak = Node.create({
  name: "pageBreak",
  group: "block",
  parseHTML: () => [{ tag: "hr[data-page-break]" }],
  renderHTML: () => ["hr", { "data-page-break": "" }],
});
