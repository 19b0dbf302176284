import { Call, change, listing } from "@/common/contract/call";
import type { FileRow } from "@/common/contract/fileRow";

// The lists that a member has for themselves, over all spaces. `isLocal`: what is stored already; else the server's list.

export const RecentFileManager = {
  /** What the member has used, the last first. `from` "preview": only what the preview window can show. */
  getRecentFiles: new Call<(corpId: string, isLocal: boolean, from?: string) => Promise<readonly FileRow[]>>(listing),
  /** The files themselves stay. */
  deleteRecentFileItem: new Call<(fileIds: string | readonly string[]) => Promise<void>>(change),
  /** `operation` is a `Vldiskfilecomm_OpType`; `storeId` names the content when it was an earlier one. */
  recordOperation: new Call<(fileId: string, operation: number, storeId?: string) => Promise<void>>(),
  recordFileOpenOpToRecent: new Call<(fileId: string) => Promise<void>>(),
};

/** The stored list in an order of the page's. */
type SortedStarFiles = (corpId: string, isAscending: boolean) => Promise<readonly FileRow[]>;

export const StarFileListFetcher = {
  listStarFiles: new Call<(corpId: string, isLocal: boolean) => Promise<readonly FileRow[]>>(listing),
  getStartFileItemsOrderByFileName: new Call<SortedStarFiles>(listing),
  getStartFileItemsOrderByFileSize: new Call<SortedStarFiles>(listing),
  getStartFileItemsOrderByModifyTime: new Call<SortedStarFiles>(listing),
  getStartFileItemsOrderByCreateTime: new Call<SortedStarFiles>(listing),
  getStartFileItemsOrderByCreaterName: new Call<SortedStarFiles>(listing),
  getStartFileItemsOrderByOpenTime: new Call<SortedStarFiles>(listing),
};
