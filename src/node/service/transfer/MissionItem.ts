import { TransformState, TransformSubState, VersionState } from "@/common/constants/fileItem";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";
import { readState, type TransferState } from "@/node/service/transfer/TransferState";

const {
  DownloadPending,
  Downloading,
  DownloadFail,
  DownloadSuccess,
  UploadPending,
  UploadSigning,
  Uploading,
  UploadFail,
  UploadSuccess,
} = TransformSubState;

type ServedFile = Pick<MissionItem, "fileItemRemoteId" | "storeId" | "parentId" | "name" | "fileInfoEncryKey">;

/**
 * One file on its way up or down. Manager, engines and listener share the object and change it in place. It holds the key of the
 * content: windows and logs get a `MissionRecord`.
 */
export class MissionItem {
  readonly fileItemId: number;
  fileItemRemoteId: string;
  storeId: string;
  roomId: string;
  parentId: string;
  name: string;
  /** Of the plain content, in bytes. */
  size: number;
  mtime: number;
  versionState: number;
  /** Its place below the drive folder; empty while that is not known. */
  drivePath: string;

  // Digests of the plain content. A download has only the one that the server gives.
  md5: string;
  sha: string;
  fileInfoMD5: string;
  /** Sixteen bytes as Base64 text; empty when the content lies in the clear. */
  fileInfoEncryKey: string;
  /** Bytes as stored; 0 while not known. */
  transferSize: number;

  transformState: number;
  transformSubState: number;
  /** Plain bytes that are through. A transfer goes on from there. */
  syncByteCount: number;
  /** The engine's latest count; becomes `syncByteCount` with the next message to the pages. */
  currentSyncByteCount = 0;
  signingProgress = 0;
  speed = 0;
  transmitTime: number;
  transmitErrorCode: number;

  /** What has come so far lies there. */
  downloadTmpPath = "";
  uploadFilePath: string;
  /** State of the local file when it was read. */
  uploadSource: string;
  // The upload as the server has registered it.
  uploadDomain: string;
  uploadFileKey: string;
  uploadFileId: string;
  /** As decimal text, as the row keeps it; empty when the file was never sent from here. */
  uploadSize: string;
  /** The file that the server made of the upload. */
  newFileInfo: Vorlix_FileInfo | undefined;
  /** The colleague's file, when both have changed it. */
  conflictFileInfo: Vorlix_FileInfo | undefined;
  /** A new version of a file that the server has. */
  isOverrideUpload: boolean;
  /** The version that it was made from. */
  overideUploadStoreId: string;
  batchUpload = false;
  isClientUpload = false;
  /** Begun together with many others: nobody waits for it in particular. */
  isBulk = false;

  autoOpenAfterDownload = false;
  autoQuickLookAfterDownload = false;
  isSaveAsMission: boolean;
  /** Where a copy for the member goes. */
  saveAsPath: string;
  isOutOfDateDownload = false;
  cargonDownload = false;
  isP2PDownload = false;
  isP2PDownloading = false;
  /** All bytes are through, and the file is not in its place yet. */
  isArriving = false;
  /** Its row is not written any more: whoever deleted the mission has done so. */
  isDeleteWithoutSave = false;

  // By `performance.now()`.
  readonly createdAt = performance.now();
  /** 0 before. */
  endedAt = 0;

  /** While it is there nobody may touch the mission: the server has taken the upload, or the file is on the way to its place. */
  unStoppablePromise?: Promise<void>;
  unStoppablePromiseResolve: () => void = () => {};
  /** Ends the wait of a complete download for a program that is saving in its place. */
  stopWaiting: () => void = () => {};

  constructor(row: FileItem) {
    this.fileItemId = row.local_id!;
    this.fileItemRemoteId = row.file_id;
    this.storeId = row.store_id;
    this.roomId = row.space_id;
    this.parentId = row.father_id;
    this.name = row.name;
    this.size = Number(row.size);
    this.mtime = row.mtime;
    this.versionState = row.versionState;
    this.drivePath = row.drivePath;
    this.md5 = row.uploadMD5;
    this.sha = row.uploadSHA;
    this.fileInfoMD5 = row.md5;
    this.fileInfoEncryKey = row.encry_key;
    this.transferSize = row.encry_key === "" ? Number(row.size) : row.encry_size;
    this.transformState = row.transformState;
    this.transformSubState = row.transformSubState;
    this.syncByteCount = row.syncByteCount;
    this.transmitTime = row.transmitTime;
    this.transmitErrorCode = row.transmitErrorCode;
    this.uploadFilePath = row.uploadFilePath;
    this.uploadSource = row.uploadSource;
    this.uploadDomain = row.uploadDomain;
    this.uploadFileKey = row.uploadFileKey;
    this.uploadFileId = row.uploadFileId;
    this.uploadSize = row.uploadSize;
    this.isOverrideUpload = row.file_id !== "";
    this.overideUploadStoreId = row.replacedStoreId || row.baseStoreId;
    this.isSaveAsMission = row.isSaveAs === 1;
    this.saveAsPath = row.saveAsPath;
  }

  /** Where a download leaves the plain content when it is complete. */
  get finishedPath(): string {
    return `${this.downloadTmpPath}.plain`;
  }

  beginUnstoppable(): void {
    this.unStoppablePromise ??= new Promise((resolve) => {
      this.unStoppablePromiseResolve = () => {
        this.unStoppablePromise = undefined;
        resolve();
      };
    });
  }

  /** What its row says of it: a transfer is done only when the file is in its place, and the program may end before. */
  get storedSubState(): number {
    if (!this.isArriving) return this.transformSubState;
    return this.isDownload() ? Downloading : Uploading;
  }

  get state(): TransferState {
    const direction = this.isDownload() ? "down" : "up";
    const { step } = readState(this.transformSubState);
    const isHeld = this.unStoppablePromise !== undefined && !this.isUnderWay() && step !== "stopped";
    return { direction, step: isHeld ? "arriving" : step };
  }

  /** Whether the server knows this upload already, so that it can go on. */
  shouldResumeUpload(): boolean {
    return ![this.sha, this.md5, this.uploadDomain, this.uploadFileKey, this.uploadFileId].includes("");
  }

  /** Its file can't get to its place for now: it counts as under way. */
  turnBack(): void {
    this.isArriving = false;
    this.transformSubState = Downloading;
    this.unStoppablePromiseResolve();
  }

  /** Its file is in its place, and called as the server has it. What the upload needed goes: finished missions stay for long. */
  follow(row: FileItem): void {
    const { name, file_id: fileItemRemoteId, store_id: storeId, father_id: parentId, versionState, drivePath } = row;
    Object.assign(this, { name, fileItemRemoteId, storeId, parentId, versionState, drivePath });
    Object.assign(this, { sha: row.sha, md5: row.md5, uploadFilePath: "", newFileInfo: undefined, conflictFileInfo: undefined });
    this.isArriving = false;
    this.forgetRegistration();
    this.endedAt = performance.now();
  }

  /** Whether the file of a failed download is in its place all the same: then there is nothing to fetch. */
  noteCopy({ versionState, baseStoreId, store_id }: FileItem): boolean {
    const isHere = this.isDownloadFail() && versionState === VersionState.Synced_UpToDate && baseStoreId === store_id;
    if (isHere) this.transformSubState = DownloadSuccess;
    return isHere;
  }

  /** The server has made a file of an earlier state of this one. */
  becomeVersionOf({ fileItemRemoteId, storeId, parentId, name, fileInfoEncryKey }: ServedFile): void {
    Object.assign(this, { fileItemRemoteId, storeId, parentId, name, fileInfoEncryKey });
    Object.assign(this, { isOverrideUpload: true, overideUploadStoreId: storeId, syncByteCount: 0 });
    this.forgetRegistration();
  }

  private forgetRegistration(): void {
    Object.assign(this, { uploadDomain: "", uploadFileKey: "", uploadFileId: "", uploadSource: "" });
  }

  isDownload(): boolean {
    return this.transformState === TransformState.Downloading;
  }

  isDownloadingMission(): boolean {
    return this.transformSubState === DownloadPending || this.transformSubState === Downloading;
  }

  isUploadingMission(): boolean {
    return ([UploadPending, UploadSigning, Uploading] as number[]).includes(this.transformSubState);
  }

  isUnderWay(): boolean {
    return this.isDownloadingMission() || this.isUploadingMission();
  }

  /** It failed, or was stopped. */
  hasEndedEarly(): boolean {
    return !this.isUnderWay() && !this.isDownloadSuccess() && !this.isUploadSuccess();
  }

  isDownloadFail(): boolean {
    return this.transformSubState === DownloadFail;
  }

  isDownloadSuccess(): boolean {
    return this.transformSubState === DownloadSuccess;
  }

  isUploadFail(): boolean {
    return this.transformSubState === UploadFail;
  }

  isUploadSuccess(): boolean {
    return this.transformSubState === UploadSuccess;
  }
}
