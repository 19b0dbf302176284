import { Call, change, lasting, making, removal } from "@/common/contract/call";
import type { FileRow } from "@/common/contract/fileRow";
import { DriveResult } from "@/common/wire/results";

type Document = [name: string, corpId: string, spaceId: string, folderId: string, templateId?: string, templateLevel?: number];

/** Changes files on the server, then what is stored and lies on this machine. Files are named by the server's ids. */
export const FileOperator = {
  createDirectory: new Call<(name: string, corpId: string, spaceId: string, folderId: string) => Promise<FileRow>>({
    ...change,
    ...making,
  }),
  createWord: new Call<(...document: Document) => Promise<FileRow>>(making),
  createExcel: new Call<(...document: Document) => Promise<FileRow>>(making),
  /** The server may choose another name: a taken one gets a number. */
  rename: new Call<(fileId: string, corpId: string, name: string) => Promise<void>>(change),
  move: new Call<(fileIds: readonly string[], corpId: string, folderId: string, spaceId: string) => Promise<void>>(change),
  /** By the keys of the rows. */
  delete: new Call<(ids: readonly number[], corpId: string) => Promise<true>>(change),
  star: new Call<(fileId: string, corpId: string, isStar: boolean) => Promise<void>>(change),
  /** Notes here alone whether the file is shared. */
  link: new Call<(fileId: string, corpId: string, isShared: boolean) => Promise<void>>(lasting),
  restoreDirectoryOrFileInRecycle: new Call<(fileId: string) => Promise<true>>(removal(true, DriveResult.noSuchFile)),
  /** For good. Either one, or several with an empty `fileId`. */
  deleteDirectoryOrFileInRecycle: new Call<
    (
      fileId: string,
      fileIds?: readonly string[],
    ) => Promise<{ readonly no_auth_cnt: number; readonly affected: number; readonly req_cnt: number }>
  >(removal({ no_auth_cnt: 0, affected: 1, req_cnt: 1 }, DriveResult.noSuchFile)),
  /** Where it would come back, and whether that folder is deleted, too. */
  getRestorePathInRecycle: new Call<
    (fileId: string) => Promise<{ readonly restore_path: string; readonly father_delete: boolean }>
  >(),
};
