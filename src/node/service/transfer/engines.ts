import type { IncomingHttpHeaders } from "node:http";
import type { Events } from "@/common/events";
import type { FileState } from "@/node/service/disk/Stats";
import type { Download } from "@/node/service/transfer/Download";
import type { Upload } from "@/node/service/transfer/Upload";
import type { PieceCipher } from "@/node/service/transfer/pieceCipher";

// What the mission manager needs of those who move the bytes. A failure's `errorCode` is one of `MissionErrorCode`.

export type TransferFailure = Error & {
  readonly errorCode?: number;
  /** The drive server's answer, when that was the reason. */
  readonly cgiErrorCode?: number;
  /** The connection has ended in the middle of an answer. */
  readonly isCutOff?: boolean;
};

export type BlockFailure = TransferFailure & {
  /** Without it, nobody has answered. */
  readonly reply?: { readonly status: number; readonly headers: IncomingHttpHeaders };
};

export type DownloadEvents = {
  /** It has its turn. */
  Start: (mission: Download) => void;
  /** So many plain bytes are there. */
  Download: (mission: Download, byteCount: number) => void;
  /** The plain content lies complete at the mission's `finishedPath`, written through to the disk. */
  Complete: (mission: Download) => void;
  Error: (mission: Download, error: TransferFailure) => void;
};

/** Takes missions in sub-state DownloadPending. Its files are `downloadTmpPath` and names that begin with it. */
export type DownloadEngine = Pick<Events<DownloadEvents>, "on"> & {
  /** Goes on where an earlier attempt has ended. A mission that has just been cancelled may be added again at once. */
  add(mission: Download): void;
  /** Pauses it: no event follows. Completes when nothing of the run touches its files any more. */
  cancel(mission: Download): Promise<void>;
};

/** A file that is to go up. */
export type NewUpload<Raw = Upload> = {
  /** Of the owner. Without one the file gets an id of its own. */
  readonly id?: number;
  readonly path: string;
  readonly size: number;
  /** Sixteen bytes as Base64 text, where the content is enciphered. */
  readonly contentKey?: string;
  /** One of many that come together. */
  readonly isBulk?: boolean;
  /** A link that the member has chosen stands for what it leads to. One that has come to a file's place could be anybody's. */
  readonly followsLinks?: boolean;
  /** The owner's own record, handed back untouched. */
  readonly raw: Raw;
};

/** An upload that was registered before, with what was noted of it then. */
export type EarlierUpload<Raw = Upload> = NewUpload<Raw> & {
  readonly name: string;
  readonly sha: string;
  readonly md5: string;
  /** `UploadedFile.source`, as the row keeps it. After a restart the digests are computed anew all the same, and must be equal. */
  readonly source: string;
  readonly uploadDomain: string;
  /** The server's, not that of the content. */
  readonly fileKey: string;
  readonly fileId: string;
  readonly uploadedSize: number;
};

/** A file in the block uploader's hands. */
export type UploadedFile<Raw = Upload> = {
  readonly id: number;
  readonly name: string;
  /** Plain bytes, as found on the disk. */
  readonly size: number;
  readonly encry_size: number;
  readonly sha: string;
  readonly md5: string;
  /** `SourceState` as JSON text. */
  readonly source: string;
  /** Per cent of the file that has been read before it is sent. */
  readonly signPercent: number;
  readonly uploadedSize: number;
  /** The store id. */
  readonly fileId: string;
  /** The owner's own record, handed back untouched. */
  readonly raw: Raw;
};

/** Read before the first byte. The same after the last one: then the server has the file as it was. */
export type SourceState = FileState & {
  /** With which the content is stored: all its pieces need the same. */
  readonly cipher?: PieceCipher;
  /** Of the content's key: the file may have another one by the time when its upload goes on. */
  readonly keyDigest?: string;
};

export type Registration = {
  readonly domain: string;
  readonly fileKey: string;
  readonly fileId: string;
  /** The server has this content under this key already: no block is sent. */
  readonly isExist: boolean;
};

export type BlockUploadEvents<Raw = Upload> = {
  fileAdd: (file: UploadedFile<Raw>) => void;
  fileSign: (file: UploadedFile<Raw>, percent: number) => void;
  fileUpload: (percent: number, file: UploadedFile<Raw>) => void;
  /** Storage has it all, and the file is still the one that was read. */
  fileComplete: (file: UploadedFile<Raw>) => void;
  fileError: (file: UploadedFile<Raw>, error: TransferFailure) => void;
  /** A block request has failed. It may be repeated. */
  httpError: (error: BlockFailure) => void;
};

export type BlockUploader = Pick<Events<BlockUploadEvents>, "on"> & {
  /** Set by the owner. Called when a file's digests are known, and again when it has to begin anew. */
  createFile: (file: UploadedFile) => Promise<Registration>;
  add(files: readonly NewUpload[]): void;
  /** Begins anew, by `createFile`, when the file has changed since or storage takes the registration no more. */
  resumeUpload(file: EarlierUpload): void;
  /** Pauses it: no event follows. Fails when it does not hold the file. */
  cancel(id: number): void;
};

/** Downloads large files from colleagues' machines. What it can't get is the other engine's. */
export type PeerEngine = Pick<Events<DownloadEvents & { Prepare: (mission: Download) => void }>, "on"> & {
  createDownloadTaskWithMissionItem(mission: Download): void;
  suspendDownloadWithMissionItem(mission: Download): Promise<void>;
};
