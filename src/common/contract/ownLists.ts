import { Call } from "@/common/contract/call";
import type { FileRow } from "@/common/contract/fileRow";

// The lists that a member has for themselves, over all spaces. `isLocal`: what is stored already; else the server's list.

export const RecentFileManager = {
  /** What the member has used, the last first. `from` "preview": only what the preview window can show. */
  getRecentFiles: new Call<(corpId: string, isLocal: boolean, from?: string) => Promise<readonly FileRow[]>>(),
  /** The files themselves stay. */
  deleteRecentFileItem: new Call<(fileIds: string | readonly string[]) => Promise<void>>(),
  /** `operation` is a `Vldiskfilecomm_OpType`; `storeId` names the content when it was an earlier one. */
  recordOperation: new Call<(fileId: string, operation: number, storeId?: string) => Promise<void>>(),
  recordFileOpenOpToRecent: new Call<(fileId: string) => Promise<void>>(),
};

/** The stored list in an order of the page's. */
type SortedStarFiles = (corpId: string, isAscending: boolean) => Promise<readonly FileRow[]>;

export const StarFileListFetcher = {
  listStarFiles: new Call<(corpId: string, isLocal: boolean) => Promise<readonly FileRow[]>>(),
  getStartFileItemsOrderByFileName: new Call<SortedStarFiles>(),
  getStartFileItemsOrderByFileSize: new Call<SortedStarFiles>(),
  getStartFileItemsOrderByModifyTime: new Call<SortedStarFiles>(),
  getStartFileItemsOrderByCreateTime: new Call<SortedStarFiles>(),
  getStartFileItemsOrderByCreaterName: new Call<SortedStarFiles>(),
  getStartFileItemsOrderByOpenTime: new Call<SortedStarFiles>(),
};
