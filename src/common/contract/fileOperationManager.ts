import { Call, change, lasting, making } from "@/common/contract/call";

/** A long operation as its card shows it. */
export type OperationRecord = {
  readonly id: number;
  /** An `OPERATE_TYPE`. */
  readonly operateType: number;
  readonly operateTitle: string;
  /** An `OPERATION_STATUS`. */
  readonly fileStatus: number;
  /** 1 a folder, 2 a file: that of the name shown. */
  readonly fileType: number;
  readonly fileName: string;
  readonly fileCount: number;
  /** Why it has failed, as far as it is known: one of `MissionErrorCode`. */
  readonly errorCode?: number;
  /** It has failed, and another try may help. */
  readonly canRetry?: boolean;
  /** The name, and how many more there are. */
  readonly fileTitle: string;
  /** Large enough for a card of its own. Uploads and downloads always have one. */
  readonly showProgress?: boolean;
  /** Of uploads and downloads: the share that is done, as text between "0.00" and "1.00". */
  readonly percent?: string;
  /** Of a download that is done: the names of online documents, which are no files to copy. */
  readonly leftOut?: readonly string[];
};

/** What the server has left out of a copy, for the member may not have it. */
export type LeftOut = { readonly copy_fail_files: ReadonlyArray<{ readonly file_id: string; readonly name: string }> };

/** The entries whose place may be taken: their ids, with the versions that the member has been asked about, as `getNamesakes` tells them. */
export type Replaceable = Readonly<Record<string, string>>;

/** Names that were not replaced, for their files have changed since. Both stay. */
export type Kept = { readonly kept: readonly string[] };

/** By this machine's clock, and by the server's count of a space's changes as far as it is known here. */
export type Moment = { readonly atMs: number; readonly change: number };

type Onto = [fileIds: readonly string[], corpId: string, folderId: string, spaceId: string];

/** Operations that go on while the member does something else. Files are named by the server's ids but where it says otherwise. */
export const FileOperationManager = {
  upload: new Call<(paths: readonly string[], spaceId: string, folderId: string, source: string) => Promise<void>>(making),
  /**
   * The new folder takes the old one's place and name when all of it is there. Else both stay, and the member hears of it; also when others
   * have worked in the old one since the member was asked.
   */
  replaceFolder: new Call<
    (replacedId: string, path: string, spaceId: string, folderId: string, source: string, asked: Moment) => Promise<void>
  >(making),
  /** This one. The folder is on view. */
  getMoment: new Call<(spaceId: string, folderId: string) => Promise<Moment>>(lasting),
  /** Uploads that have a row already, by its key. */
  uploadByFileItemIds: new Call<(ids: readonly number[], source: string) => Promise<void>>(lasting),
  download: new Call<(fileIds: readonly string[], folderPath: string) => Promise<void>>(lasting),
  /** Begins to download all that is in them, by the keys of their rows. A card tells only of what stays out in the end. */
  keepFolders: new Call<(folderIds: readonly number[]) => Promise<void>>(lasting),
  // These answer when all is done, and fail with it.
  copy: new Call<(...onto: Onto) => Promise<LeftOut>>(making),
  move: new Call<(...onto: Onto) => Promise<void>>(change),
  /** By the keys of the rows. */
  delete: new Call<(ids: readonly number[], corpId: string) => Promise<void>>(change),
  // What has the same name in the target folder is replaced.
  copyReplace: new Call<(...args: [...onto: Onto, replaceable: Replaceable]) => Promise<LeftOut & Kept>>(making),
  cutReplace: new Call<(...args: [...onto: Onto, replaceable: Replaceable]) => Promise<LeftOut & Kept>>(change),

  /** For a page that starts late. */
  getTasks: new Call<() => Promise<readonly OperationRecord[]>>(),
  /** Of an upload or download: what is finished stays. */
  cancel: new Call<(id: number) => Promise<void>>(lasting),
  /** What has failed of an upload. */
  retry: new Call<(id: number) => Promise<void>>(lasting),
  /** Takes the card away. */
  remove: new Call<(id: number) => Promise<void>>(lasting),
};
