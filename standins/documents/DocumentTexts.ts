import { applySplice, spliceAfter, spliceBetween, type Splice } from "./splices";

type DocumentText = { readonly text: string; readonly revision: number };

export type FormAnswer = { readonly vid: string; readonly answers: readonly string[] };

type Kept = { text: string; readonly changes: Array<Splice & { readonly id: string }> };

/** What online documents hold. The rows of a sheet are lines, its cells stand between tabs. */
export class DocumentTexts {
  private readonly kept = new Map<string, Kept>();

  /** What members have filled in. */
  private readonly answers = new Map<string, FormAnswer[]>();

  answersTo(formId: string): readonly FormAnswer[] {
    return this.answers.get(formId) ?? [];
  }

  answer(formId: string, answer: FormAnswer): void {
    this.answers.set(formId, [...this.answersTo(formId), answer]);
  }

  read(docId: string): DocumentText {
    const { text, changes } = this.find(docId);
    return { text, revision: changes.length + 1 };
  }

  /** Over whatever it held. */
  write(docId: string, text: string): void {
    const before = this.read(docId);
    this.change(docId, before.revision, "", spliceBetween(before.text, text));
  }

  /** To the text of that revision. A change that comes again, because its answer was lost, counts once. */
  change(docId: string, revision: number, id: string, splice: Splice): DocumentText {
    const kept = this.find(docId);
    if (id === "" || !kept.changes.some((known) => known.id === id)) {
      const now = kept.changes.slice(revision - 1).reduce(spliceAfter, splice);
      kept.text = applySplice(kept.text, now);
      kept.changes.push({ ...now, id });
    }
    this.kept.set(docId, kept);
    return this.read(docId);
  }

  private find(docId: string): Kept {
    return this.kept.get(docId) ?? { text: "", changes: [] };
  }
}
