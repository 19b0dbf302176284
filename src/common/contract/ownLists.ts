import type { FileRow } from "@/common/contract/fileRow";

// The lists that a member has for themselves, over all spaces. `isLocal`: what is stored already; else the server's list.

export type RecentFileManagerCalls = {
  /** What the member has used, the last first. `from` "preview": only what the preview window can show. */
  "RecentFileManager.getRecentFiles": (corpId: string, isLocal: boolean, from?: string) => Promise<readonly FileRow[]>;
  /** The files themselves stay. */
  "RecentFileManager.deleteRecentFileItem": (fileIds: string | readonly string[]) => Promise<void>;
  /** `operation` is a `Vldiskfilecomm_OpType`; `storeId` names the content when it was an earlier one. */
  "RecentFileManager.recordOperation": (fileId: string, operation: number, storeId?: string) => Promise<void>;
  "RecentFileManager.recordFileOpenOpToRecent": (fileId: string) => Promise<void>;
};

export const recentFileManagerCallable: Readonly<Record<keyof RecentFileManagerCalls, true>> = {
  "RecentFileManager.getRecentFiles": true,
  "RecentFileManager.deleteRecentFileItem": true,
  "RecentFileManager.recordOperation": true,
  "RecentFileManager.recordFileOpenOpToRecent": true,
};

/** The stored list in an order of the page's. */
type SortedStarFiles = (corpId: string, isAscending: boolean) => Promise<readonly FileRow[]>;

export type StarFileListFetcherCalls = {
  "StarFileListFetcher.listStarFiles": (corpId: string, isLocal: boolean) => Promise<readonly FileRow[]>;
  "StarFileListFetcher.getStartFileItemsOrderByFileName": SortedStarFiles;
  "StarFileListFetcher.getStartFileItemsOrderByFileSize": SortedStarFiles;
  "StarFileListFetcher.getStartFileItemsOrderByModifyTime": SortedStarFiles;
  "StarFileListFetcher.getStartFileItemsOrderByCreateTime": SortedStarFiles;
  "StarFileListFetcher.getStartFileItemsOrderByCreaterName": SortedStarFiles;
  "StarFileListFetcher.getStartFileItemsOrderByOpenTime": SortedStarFiles;
};

export const starFileListFetcherCallable: Readonly<Record<keyof StarFileListFetcherCalls, true>> = {
  "StarFileListFetcher.listStarFiles": true,
  "StarFileListFetcher.getStartFileItemsOrderByFileName": true,
  "StarFileListFetcher.getStartFileItemsOrderByFileSize": true,
  "StarFileListFetcher.getStartFileItemsOrderByModifyTime": true,
  "StarFileListFetcher.getStartFileItemsOrderByCreateTime": true,
  "StarFileListFetcher.getStartFileItemsOrderByCreaterName": true,
  "StarFileListFetcher.getStartFileItemsOrderByOpenTime": true,
};
