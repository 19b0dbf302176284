import { Call, lasting, making } from "@/common/contract/call";
import type { FileRow } from "@/common/contract/fileRow";

/** A step of the path to a folder, the space first. */
export type PathSegment = { readonly topId: string; readonly name: string; readonly folderid: string };

/** What somebody did with a file. Names are the server's. */
export type FileHistoryRecord = {
  readonly oper_vid: string;
  readonly oper_type: number;
  readonly oper_time: number;
  readonly oper_name: string;
  readonly oper_avatar: string;
  readonly oper_corp_name: string;
  /** That company is a team without an organization. */
  readonly oper_is_personal: boolean;
  /** 1 for somebody of the consumers' messenger. */
  readonly id_type: number;
  readonly file_id: string;
  readonly file_name: string;
  readonly store_id: string;
  readonly file_size: string;
  readonly father_name: string;
  /** Of a changed link: who may use it. */
  readonly share_auth?: unknown;
  readonly ver: number;
  readonly content: string;
  readonly param_json: string;
};

type Ids = string | readonly string[];

/** Files are named by the server's ids but where it says otherwise. */
export const FileManager = {
  /** By the keys of the rows: takes their copies off this machine. What the server does not have yet stays, and goes up. */
  stopSyncFileItem: new Call<(ids: number | readonly number[]) => Promise<void>>(lasting),
  /**
   * By the keys of the rows: has edits go up, also those in folders. False when some are not on the server yet: whoever deletes the entries
   * now won't find these edits in the recycle bin.
   */
  sendEdits: new Call<(ids: readonly number[]) => Promise<boolean>>(lasting),
  reportFileMarkNotSync: new Call<(fileIds: readonly string[]) => Promise<void>>(lasting),
  /** Halyx asks to whom. */
  shareFileItemsToHalyx: new Call<(fileIds: readonly string[]) => Promise<void>>(),
  /** One entry for each file, in their order. */
  getHxStoreId: new Call<
    (
      fileIds: Ids,
      useNewFileCard?: boolean,
    ) => Promise<{ readonly hxStoreId: readonly string[]; readonly fileForwardInfos: readonly object[] }>
  >(lasting),
  queryRelativePathByFileId: new Call<(fileId: string) => Promise<FileRow | null>>(),
  getAllParentSegments: new Call<(folderId: string) => Promise<readonly PathSegment[]>>(),
  /** Also of a space; empty when there is none. */
  getLocalPathByFileRemoteId: new Call<(id: string) => Promise<string>>(lasting),
  /** Of the files that have a copy here, in the order of the ids. */
  getLocalPaths: new Call<(fileIds: readonly string[]) => Promise<readonly string[]>>(lasting),
  /** Copies them into the folder on this machine, from where they go up. */
  moveFileByFilePaths: new Call<(paths: Ids, folderId: string) => Promise<void>>(making),
  /** Too many entries for one upload. */
  checkUploadFilesIsOverlimit: new Call<(paths: readonly string[]) => Promise<boolean>>(lasting),
  /** Files that are too large to be sent up, also those inside of the folders. */
  getTooLargePaths: new Call<(paths: readonly string[]) => Promise<readonly string[]>>(lasting),
  /** Which of these are folders. */
  getFolderPaths: new Call<(paths: readonly string[]) => Promise<readonly string[]>>(lasting),
  /**
   * What is stored of a folder, or of the top of a space, under one of the names. Letter case does not count. Of a folder `store_id` stands for
   * all that is in it.
   */
  getNamesakes: new Call<(folderId: string, names: readonly string[]) => Promise<readonly FileRow[]>>(lasting),
  newUploadFileWithPaths: new Call<
    (paths: Ids, spaceId: string, folderId: string, source: string) => Promise<{ readonly fileItemLocalIds: readonly number[] }>
  >(making),
  /** A `VirusFlag`. */
  getFileCheckVirus: new Call<(fileIds: readonly string[]) => Promise<number>>(lasting),
  getDocPathInDrive: new Call<
    (docId: string) => Promise<{ readonly doc_path_list: { readonly items: readonly object[] } } | 0>
  >(),
  getDocPathListByDocId: new Call<(docId: string) => Promise<readonly FileRow[]>>(lasting),
  getHistoryFiles: new Call<(fileId: string) => Promise<readonly FileHistoryRecord[]>>(lasting),
  /** Makes a file of a web address; answers its path. */
  writeFileByContent: new Call<(url: string) => Promise<string>>(lasting),
  getFileIdsByFileRemoteIds: new Call<(fileIds: readonly string[]) => Promise<readonly number[]>>(),
  getFileInfoByFileId: new Call<(fileId: string) => Promise<FileRow | null>>(),
  /** With the key of the content, for forwarding to Halyx alone. In the order of the ids. */
  getFileInfoByFileIds: new Call<
    (fileIds: readonly string[]) => Promise<ReadonlyArray<FileRow & { readonly encry_key: string }>>
  >(lasting),
  getFileItemByFileRemoteIds: new Call<(fileIds: readonly string[]) => Promise<readonly FileRow[]>>(),
  /**
   * Another local file for uploads that have a row, by its key. `replacedStoreId` names the version that the member had before them
   * when they chose to replace it.
   */
  updateUploadMission: new Call<
    (
      changes: ReadonlyArray<{ readonly fileItemId: number; readonly filePath: string; readonly replacedStoreId?: string }>,
    ) => Promise<void>
  >(lasting),
  /** Width and height with a "*" between them. */
  setImageResolutionByFileId: new Call<(fileId: string, resolution: string) => Promise<void>>(),
};

/** Whether another program holds one of the files. */
export const MoveCompat = {
  checkFileItemListLocked: new Call<(fileIds: readonly string[]) => Promise<boolean>>(lasting),
};
