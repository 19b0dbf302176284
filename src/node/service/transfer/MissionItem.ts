import { TransformState, TransformSubState, VersionState } from "@/common/constants/fileItem";
import type { MissionOptions } from "@/common/contract/missionManager";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";
import type { UploadedFile } from "@/node/service/transfer/engines";
import { readState, subStates, type TransferState } from "@/node/service/transfer/TransferState";
import type { UploadOutcome } from "@/node/service/transfer/UploadRequests";

const { UploadPending, UploadSigning, Uploading } = TransformSubState;

type ServedFile = Pick<MissionItem, "fileItemRemoteId" | "storeId" | "parentId" | "name" | "fileInfoEncryKey">;

/** How a transfer ends that nobody has brought to its end. */
export type EarlyEnd = "paused" | "cancelled" | "failed";

/**
 * One file on its way up or down. Manager, engines and listener share the object, and tell it what happens. It holds the key of the
 * content: windows and logs get a `MissionRecord`.
 */
export class MissionItem {
  readonly fileItemId: number;
  readonly fileItemRemoteId: string;
  readonly storeId: string;
  readonly roomId: string;
  readonly parentId: string;
  readonly name: string;
  /** Of the plain content, in bytes. */
  readonly size: number;
  readonly mtime: number;
  readonly versionState: number;
  /** Its place below the drive folder; empty while that is not known. */
  readonly drivePath: string;

  // Digests of the plain content. A download has only the one that the server gives.
  readonly md5: string;
  readonly sha: string;
  readonly fileInfoMD5: string;
  /** Sixteen bytes as Base64 text; empty when the content lies in the clear. */
  readonly fileInfoEncryKey: string;
  /** Bytes as stored; 0 while not known. */
  readonly transferSize: number;

  readonly transformState: number;
  readonly transformSubState: number;
  /** Plain bytes that are through. A transfer goes on from there. */
  readonly syncByteCount: number;
  /** The engine's latest count; becomes `syncByteCount` with the next message to the pages. */
  readonly currentSyncByteCount: number = 0;
  readonly signingProgress: number = 0;
  readonly speed: number = 0;
  readonly transmitTime: number;
  readonly transmitErrorCode: number;

  /** What has come so far lies there. */
  readonly downloadTmpPath: string = "";
  readonly uploadFilePath: string;
  /** State of the local file when it was read. */
  readonly uploadSource: string;
  // The upload as the server has registered it.
  readonly uploadDomain: string;
  readonly uploadFileKey: string;
  readonly uploadFileId: string;
  /** As decimal text, as the row keeps it; empty when the file was never sent from here. */
  readonly uploadSize: string;
  /** The file that the server made of the upload. */
  readonly newFileInfo: Vorlix_FileInfo | undefined;
  /** The colleague's file, when both have changed it. */
  readonly conflictFileInfo: Vorlix_FileInfo | undefined;
  /** A new version of a file that the server has. */
  readonly isOverrideUpload: boolean;
  /** The version that it was made from. */
  readonly overideUploadStoreId: string;
  readonly batchUpload: boolean = false;
  readonly isClientUpload: boolean = false;
  /** Begun together with many others: nobody waits for it in particular. */
  readonly isBulk: boolean = false;

  readonly autoOpenAfterDownload: boolean = false;
  readonly autoQuickLookAfterDownload: boolean = false;
  readonly isSaveAsMission: boolean;
  /** Where a copy for the member goes. */
  readonly saveAsPath: string;
  readonly isOutOfDateDownload: boolean = false;
  readonly cargonDownload: boolean = false;
  readonly isP2PDownload: boolean = false;
  readonly isP2PDownloading: boolean = false;
  /** All bytes are through, and the file is not in its place yet. */
  readonly isArriving: boolean = false;
  /** Its row is not written any more: whoever deleted the mission has done so. */
  readonly isDeleteWithoutSave: boolean = false;

  // By `performance.now()`.
  readonly createdAt = performance.now();
  /** 0 before. */
  readonly endedAt: number = 0;

  /** While it is there nobody may touch the mission: the server has taken the upload, or the file is on the way to its place. */
  readonly unStoppablePromise?: Promise<void>;
  readonly unStoppablePromiseResolve: () => void = () => {};
  /** Ends the wait of a complete download for a program that is saving in its place. */
  readonly stopWaiting: () => void = () => {};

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

  private change(values: Partial<MissionItem>): void {
    Object.assign(this, values);
  }

  // Its way from the wish to the end

  /** Somebody wants the file sent. It goes on where it was, or else from its beginning. */
  wantUpload(isClientUpload: boolean, batchUpload: boolean, isFromStart: boolean): void {
    this.change({ isClientUpload, batchUpload, transformState: TransformState.Uploading });
    this.renew(isFromStart);
  }

  /** The same of a file that is to come. */
  wantDownload(options: MissionOptions, isFromStart: boolean): void {
    this.change({
      isOutOfDateDownload: this.versionState === VersionState.Synced_OutOfDate,
      autoOpenAfterDownload: options.openAfterDownload ?? false,
      autoQuickLookAfterDownload: options.quickLookAfterDownload ?? false,
      cargonDownload: options.cargonDownload ?? false,
      isBulk: options.isBulk ?? false,
      transformState: TransformState.Downloading,
    });
    this.renew(isFromStart);
  }

  private renew(isFromStart: boolean): void {
    if (isFromStart || this.isDownloadSuccess()) this.change({ syncByteCount: 0 });
    this.change({ transformSubState: TransformSubState.Idle, transmitTime: Date.now() / 1000, transmitErrorCode: 0 });
  }

  /** From now on it is under way. */
  begin(isOneOfMany: boolean): void {
    this.change({ isBulk: this.isBulk || isOneOfMany, transmitErrorCode: 0, transformSubState: this.steps.waiting });
  }

  /** An engine has its turn with it. */
  run(): void {
    this.change({ transformSubState: this.steps.running });
  }

  noteBytes(currentSyncByteCount: number): void {
    this.change({ currentSyncByteCount });
  }

  /** Takes over what the engine has counted. Without a speed nothing moves any more. */
  noteProgress(speed = 0): void {
    this.change({ syncByteCount: this.currentSyncByteCount, speed });
  }

  /** All bytes are through. Until it is in its place nobody may touch it. */
  arrive(): void {
    this.beginUnstoppable();
    const [syncByteCount, transmitTime] = [this.size, Date.now() / 1000];
    this.change({ transformSubState: this.steps.done, isArriving: true, syncByteCount, transmitTime });
  }

  /** No engine has it any more. */
  end(how: EarlyEnd): void {
    this.change({ transformSubState: this.steps[how], isArriving: false });
  }

  /** The server won't have it, and nobody has ended it. */
  refuse(): void {
    this.change({ transformSubState: TransformSubState.Idle });
  }

  noteError(transmitErrorCode: number): void {
    this.change({ transmitErrorCode });
  }

  /** Nothing of it counts when it begins again. */
  cancel(): void {
    this.end("cancelled");
    this.change({ syncByteCount: 0 });
  }

  /** Of what `isUnsent` the row goes on telling that the server lacks it. */
  forget(isUnsent: boolean, isDeleteWithoutSave: boolean): void {
    this.change({ syncByteCount: 0, uploadFilePath: "", uploadFileId: "", isDeleteWithoutSave });
    if (isUnsent) this.end("failed");
    else this.change({ transformState: TransformState.Idle, transformSubState: TransformSubState.Idle });
  }

  beginUnstoppable(): void {
    if (this.unStoppablePromise) return;
    const unStoppablePromise = new Promise<void>((resolve) => {
      const unStoppablePromiseResolve = (): void => {
        this.change({ unStoppablePromise: undefined });
        resolve();
      };
      this.change({ unStoppablePromiseResolve });
    });
    this.change({ unStoppablePromise });
  }

  /** Its file is in its place, and called as the server has it. What the upload needed goes: finished missions stay for long. */
  follow(row: FileItem): void {
    const { name, file_id: fileItemRemoteId, store_id: storeId, father_id: parentId, versionState, drivePath, sha, md5 } = row;
    this.change({ name, fileItemRemoteId, storeId, parentId, versionState, drivePath, sha, md5 });
    this.change({ uploadFilePath: "", newFileInfo: undefined, conflictFileInfo: undefined });
    this.change({ isArriving: false, endedAt: performance.now() });
    this.forgetRegistration();
  }

  // What the server says of the file

  rename(name: string): void {
    this.change({ name });
  }

  /** The server has made the file of a new upload, whether or not it has said so to the upload. */
  noteFile(fileItemRemoteId: string): void {
    this.change({ fileItemRemoteId });
  }

  // Downloads

  /** Where a download leaves the plain content when it is complete. */
  get finishedPath(): string {
    return `${this.downloadTmpPath}.plain`;
  }

  /** Where its parts lie, and who gives them. */
  comeFrom(source: "server" | "peers", downloadTmpPath: string): void {
    this.change({ downloadTmpPath, isP2PDownload: source === "peers" });
  }

  notePeers(): void {
    this.change({ isP2PDownloading: true });
  }

  /** Colleagues do not have it: it begins anew, with the server. */
  leavePeers(): void {
    this.change({ isP2PDownload: false, isP2PDownloading: false, syncByteCount: 0, transformSubState: this.steps.waiting });
  }

  noteStoredSize(transferSize: number): void {
    this.change({ transferSize });
  }

  waitInPlace(stopWaiting: () => void): void {
    this.change({ stopWaiting });
  }

  /** Its file can't get to its place for now: it counts as under way. */
  turnBack(): void {
    this.change({ isArriving: false, transformSubState: this.steps.running });
    this.unStoppablePromiseResolve();
  }

  /** The copy for the member lies there, perhaps under another name. */
  noteSavedCopy(saveAsPath: string): void {
    this.change({ saveAsPath });
  }

  /** Whether the file of a failed download is in its place all the same: then there is nothing to fetch. */
  noteCopy({ versionState, baseStoreId, store_id }: FileItem): boolean {
    const isHere = this.isDownloadFail() && versionState === VersionState.Synced_UpToDate && baseStoreId === store_id;
    if (isHere) this.change({ transformSubState: this.steps.done });
    return isHere;
  }

  // Uploads

  /** Whether the server knows this upload already, so that it can go on. */
  shouldResumeUpload(): boolean {
    return ![this.sha, this.md5, this.uploadDomain, this.uploadFileKey, this.uploadFileId].includes("");
  }

  /** The versions before it have theirs, if there are any: members' programs know that. */
  takeKey(makeKey: () => string): void {
    if (this.fileInfoEncryKey === "") this.change({ fileInfoEncryKey: makeKey() });
  }

  sign(signingProgress: number): void {
    this.change({ signingProgress });
    if (this.transformSubState === UploadPending) this.change({ transformSubState: UploadSigning });
  }

  /** The server knows where its content goes. */
  register(
    { sha, md5, size, source }: UploadedFile,
    place: Pick<MissionItem, "uploadDomain" | "uploadFileKey" | "uploadFileId">,
  ): void {
    this.change({ ...place, sha, md5, size, uploadSize: String(size), uploadSource: source });
  }

  /** Storage has all of it. From here on it can't be stopped: the server may have it, whatever it answers. */
  noteSent({ fileId: uploadFileId, size, source }: UploadedFile): void {
    this.beginUnstoppable();
    this.change({ uploadFileId, size, syncByteCount: size, uploadSize: String(size), uploadSource: source });
  }

  noteOutcome({ file, conflict }: UploadOutcome): void {
    this.change({ newFileInfo: file, conflictFileInfo: conflict });
  }

  /** The server has made no file of it, and won't. */
  noteRefusal(): void {
    this.change({ uploadFileId: "" });
  }

  /** It takes the place of that version. */
  replaceVersion(overideUploadStoreId: string): void {
    this.change({ overideUploadStoreId });
  }

  /** The server has made a file of an earlier state of this one. */
  becomeVersionOf({ fileItemRemoteId, storeId, parentId, name, fileInfoEncryKey }: ServedFile): void {
    this.change({ fileItemRemoteId, storeId, parentId, name, fileInfoEncryKey });
    this.change({ isOverrideUpload: true, overideUploadStoreId: storeId, syncByteCount: 0 });
    this.forgetRegistration();
  }

  private forgetRegistration(): void {
    this.change({ uploadDomain: "", uploadFileKey: "", uploadFileId: "", uploadSource: "" });
  }

  // How it stands

  private get steps() {
    return subStates[this.isDownload() ? "down" : "up"];
  }

  get state(): TransferState {
    const { step } = readState(this.transformSubState);
    const isHeld = this.unStoppablePromise !== undefined && !this.isUnderWay() && step !== "stopped";
    return { direction: this.isDownload() ? "down" : "up", step: isHeld ? "arriving" : step };
  }

  /** What its row says of it: a transfer is done only when the file is in its place, and the program may end before. */
  get storedSubState(): number {
    return this.isArriving ? this.steps.running : this.transformSubState;
  }

  isDownload(): boolean {
    return this.transformState === TransformState.Downloading;
  }

  isDownloadingMission(): boolean {
    const { waiting, running } = subStates.down;
    return this.transformSubState === waiting || this.transformSubState === running;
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
    return this.transformSubState === subStates.down.failed;
  }

  isDownloadSuccess(): boolean {
    return this.transformSubState === subStates.down.done;
  }

  isUploadFail(): boolean {
    return this.transformSubState === subStates.up.failed;
  }

  isUploadSuccess(): boolean {
    return this.transformSubState === subStates.up.done;
  }
}
