import { Call, change } from "@/common/contract/call";
import type { FileRow } from "@/common/contract/fileRow";

export type TopFile = { readonly id: string; readonly topId: string; readonly isPersonalSpace?: boolean };

/** What the member has pinned among the documents, in their own order. */
export const TopFileManager = {
  /**
   * What lies in the personal space comes as it was pinned. So does what can't be read now: pages don't show it, but save it again with
   * the list.
   */
  getTopFileList: new Call<() => Promise<ReadonlyArray<FileRow | TopFile>>>(),
  /** Replaces the whole list. */
  setTopFileList: new Call<(files: readonly TopFile[]) => Promise<object>>(change),
};
