import type { DocTemplate } from "@/common/contract/documentServices";

/** Templates of one category, in the server's order. */
export type TemplateGroup = { readonly label: string; readonly list: readonly DocTemplate[] };

/** The server's numbers come as text. */
const byOrder = (one: DocTemplate, other: DocTemplate): number => Number(one.order) - Number(other.order);

/** The categories of a kind, as the server numbers them: by their first template. */
export function groupTemplates(templates: readonly DocTemplate[], kind: number): readonly TemplateGroup[] {
  const sorted = templates.filter(({ type }) => type - 1 === kind).toSorted(byOrder);
  const labels = new Set(sorted.map(({ cata }) => cata));
  return [...labels].map((label) => ({ label, list: sorted.filter(({ cata }) => cata === label) }));
}
