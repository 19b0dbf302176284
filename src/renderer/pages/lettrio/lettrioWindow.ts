import { inject, type InjectionKey, type Ref } from "vue";
import type { DocumentSpaces } from "@/renderer/pages/lettrio/home/useDocumentSpaces";
import type { PinnedFiles } from "@/renderer/pages/lettrio/home/usePinnedFiles";
import type { CreateLettrioFile } from "@/renderer/pages/lettrio/parts";

/** What the window offers to all its pages. */
export type LettrioWindow = {
  readonly spaces: DocumentSpaces;
  readonly pinned: PinnedFiles;
  /** The ids of documents that have just been imported: the list chooses them as soon as it has them. */
  readonly ownImportOnceDocIds: Ref<readonly string[]>;
  readonly createLettrioFile: CreateLettrioFile;
};

export const lettrioWindowKey: InjectionKey<LettrioWindow> = Symbol("lettrioWindow");

export function useLettrioWindow(): LettrioWindow {
  const found = inject(lettrioWindowKey);
  if (!found) throw new Error("only the documents' window has these");
  return found;
}
