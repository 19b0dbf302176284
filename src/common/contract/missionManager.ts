import { Call, lasting } from "@/common/contract/call";

/** A transfer as pages see it. It holds no key of the content. */
export type MissionRecord = {
  /** The key of the file's row. */
  readonly fileItemId: number;
  /** The server's id; empty until a new file is there. */
  readonly fileItemRemoteId: string;
  readonly roomId: string;
  readonly parentId: string;
  readonly name: string;
  /** Of the plain content, in bytes. */
  readonly size: number;
  /** Where the copy lies or will lie; of a "save as" its target. */
  readonly localPath: string;
  readonly versionState: number;
  /** `TransformState` and `TransformSubState`. */
  readonly transformState: number;
  readonly transformSubState: number;
  readonly syncByteCount: number;
  /** Per cent of the file that has been read before it is sent. */
  readonly signingProgress: number;
  /** Bytes a second. */
  readonly speed: number;
  /** Seconds: when it was added, or ended. */
  readonly transmitTime: number;
  /** 0, or a code of `MissionErrorCode`. */
  readonly transmitErrorCode: number;
  /** Begun in a window, not by the sync drive. */
  readonly isClientUpload: boolean;
  readonly isSaveAsMission: boolean;
  readonly isP2PDownloading: boolean;
  /** Of a finished upload: the file on the server. */
  readonly newFileInfo?: { readonly file_id: string };
};

export type MissionOptions = {
  /** 0 a download; anything else an upload. */
  readonly syncType?: number;
  readonly openAfterDownload?: boolean;
  readonly quickLookAfterDownload?: boolean;
  readonly isSaveAs?: boolean;
  /** The sync drive wants it: folders that the member does not keep are left out. */
  readonly isAutoSync?: boolean;
  /** From the server alone, never from a colleague's machine. */
  readonly cargonDownload?: boolean;
  /** Part of a large folder: what the member opens does not wait for it. */
  readonly isBulk?: boolean;
};

type Ids = number | readonly number[];

/** Uploads and downloads. Ids are the keys of file rows; folders stand for the files in them. */
export const MissionManager = {
  /** Answers the ids that can be started. `label` says who asks; pages are "Client". */
  add: new Call<(ids: Ids, options?: MissionOptions, label?: string) => Promise<readonly number[]>>(lasting),
  start: new Call<(ids: Ids, label?: string) => Promise<void>>(lasting),
  /** Pauses them. */
  stop: new Call<(ids: Ids) => Promise<void>>(lasting),
  cancel: new Call<(ids: Ids) => Promise<void>>(lasting),
  /** Forgets them. */
  del: new Call<(ids: Ids) => Promise<void>>(lasting),
  downloadDir: new Call<(folderIds: Ids, options?: MissionOptions, label?: string) => Promise<void>>(lasting),
  /** Puts a copy of a file or folder into a folder of the member's choice. The server's id, or the row's key. */
  saveAs: new Call<(fileId: string | number, folderPath: string) => Promise<void>>(lasting),
  getMissions: new Call<() => Promise<readonly MissionRecord[]>>(),
};
