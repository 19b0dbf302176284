import { Call, impatient } from "@/common/contract/call";
import type { FileRow } from "@/common/contract/fileRow";

/** A folder as the file browser shows it. */
export type FolderListing = {
  /** The space is listed page by page. */
  readonly pageRequest: boolean;
  readonly roomId: string;
  readonly dirId: string;
  readonly fileList: readonly FileRow[];
  readonly recentFileList: readonly FileRow[];
  /** The folders above it, the topmost first. */
  readonly parentSegments: readonly FileRow[];
};

export const FileListFetcher = {
  /**
   * `isLocal`: what is stored already; else after the server. `sortType`: 1 name, 2 size, 3 modification time, 4 who changed it,
   * 5 opening time, 6 creation time. A `pageSize` of 0 is the whole folder. Nothing without ids.
   */
  listFileInDirByOrderType: new Call<
    (
      spaceId: string,
      folderId: string,
      isLocal: boolean,
      offset: number,
      pageSize: number,
      sortType: number,
      isAscending: boolean,
      onlyFolders?: boolean,
      isActiveFetchList?: boolean,
    ) => Promise<FolderListing | undefined>
  >(impatient),
};
