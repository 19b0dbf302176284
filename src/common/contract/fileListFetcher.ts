import { Call, impatient, listing } from "@/common/contract/call";
import type { PathSegment } from "@/common/contract/fileManager";
import type { FileRow } from "@/common/contract/fileRow";

/** Rows of one folder in the order that was asked for. */
export type FolderRows = {
  readonly roomId: string;
  readonly dirId: string;
  readonly fileList: readonly FileRow[];
};

/** A folder as the file browser shows it. */
export type FolderListing = FolderRows & {
  /** The space is listed page by page. */
  readonly pageRequest: boolean;
  /** The server's list of it has come to its end once. Until then other lists, such as that of recent files, may have named some of its files. */
  readonly isWhole: boolean;
  readonly recentFileList: readonly FileRow[];
  /** The way to it, the space first. */
  readonly parentSegments: readonly PathSegment[];
  /** 0, or why the server's list could not be had: the rows are then those of an earlier visit. */
  readonly ret: number;
};

/** 1 name, 2 size, 3 modification time, 4 who changed it, 5 opening time, 6 creation time: `FILELIST_SORTTYPE`. */
type Order = [sortType?: number, isAscending?: boolean];
/** A `pageSize` of 0 is the whole folder. */
type Page = [offset?: number, pageSize?: number];

/** The server's record of a deleted file or folder, as far as pages need it. */
export type TrashItem = {
  readonly file_id: string;
  readonly file_type: number;
  readonly name: string;
  readonly size: string;
  readonly thumb: string;
  /** When it was deleted, in seconds, by whom and in which space. */
  readonly oper_time: number;
  readonly recycle_del_vid: string;
  readonly recycle_ori_space_id: string;
};

/**
 * Folders of spaces. The space's own id stands for its top. `isLocal`: what is stored already; else after the server.
 * `isActiveFetchList`: a member waits for it. Nothing is answered without ids.
 */
export const FileListFetcher = {
  listFileInDirByOrderType: new Call<
    (
      spaceId: string,
      folderId: string,
      isLocal: boolean,
      ...rest: [...Page, ...Order, onlyFolders?: boolean, isActiveFetchList?: boolean]
    ) => Promise<FolderListing | undefined>
  >({ ...impatient, ...listing }),
  /** The same from the store alone. Another function, so that it never ends a call that waits for the server. */
  listFileInDirByOrderTypeInLocalDB: new Call<
    (spaceId: string, folderId: string, ...rest: [...Page, ...Order]) => Promise<FolderListing | undefined>
  >(listing),
  /** For pickers, beside the listing of the page behind them. */
  listFileForPopUpSelection: new Call<
    (spaceId: string, folderId: string, isLocal: boolean, ...rest: [...Page, ...Order]) => Promise<FolderListing | undefined>
  >(listing),
  /** The first `loadedSize` rows, or as many more as it takes to hold the file named. */
  listFileInDirByOrderTypeAfterFileChange: new Call<
    (
      spaceId: string,
      folderId: string,
      isLocal: boolean,
      ...rest: [...Order, loadedSize?: number, fileId?: string, isActiveFetchList?: boolean]
    ) => Promise<FolderRows | undefined>
  >(listing),
  /** What the preview window steps through. */
  listFileInDirByOrderTypeAndFilterType: new Call<
    (spaceId: string, folderId: string, ...rest: [...Page, ...Order, onlyFiles?: boolean]) => Promise<FolderRows | undefined>
  >(listing),
  listFileRemoteIdByParentIdAndCondition: new Call<(folderId: string, ...order: Order) => Promise<readonly string[]>>(),
  /** Brings the stored list of a folder up to date. The company is the member's, whatever is named. With `isLocal` only the rows. */
  listFilesInDir: new Call<
    (
      corpId: string,
      spaceId: string,
      folderId: string,
      isLocal?: boolean,
      unused?: boolean,
      ...rest: [...Page, isActiveFetchList?: boolean]
    ) => Promise<(FolderRows & { readonly totalCount?: number }) | undefined>
  >(listing),
  /** Whether searches find all files of the company. What is missing is listed by and by. */
  hasListedAll: new Call<() => Promise<boolean>>(),
  /** Those that are gone, or lie below the folder. */
  checkFilesRemovedInDir: new Call<
    (fileIds: readonly string[], folderIds: string | readonly string[]) => Promise<readonly string[]>
  >(),
  /** What lies in the company's trash. */
  getTrashList: new Call<() => Promise<readonly TrashItem[]>>(),
  updateFileInfoFromServer: new Call<(fileId: string) => Promise<FileRow | null>>(),
  /** Keeps nothing of it. */
  fetchFileInfoFromServer: new Call<(fileId: string) => Promise<FileRow>>(),
};

type SortedFolder = (folderId: string, isAscending: boolean) => Promise<readonly FileRow[]>;

/** A whole folder as it is stored. */
export const FileLocalManager = {
  listFilesByParentIdOrderByFileName: new Call<SortedFolder>(listing),
  listFilesByParentIdOrderByFileSize: new Call<SortedFolder>(listing),
  listFilesByParentIdOrderByModifyTime: new Call<SortedFolder>(listing),
  listFilesByParentIdOrderByCreateTime: new Call<SortedFolder>(listing),
  listFilesByParentIdOrderByCreaterName: new Call<SortedFolder>(listing),
  listFilesByParentIdOrderByOpenTime: new Call<SortedFolder>(listing),
};
