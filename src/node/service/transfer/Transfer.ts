import { TransformState, TransformSubState } from "@/common/constants/fileItem";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { Download } from "@/node/service/transfer/Download";
import type { Upload } from "@/node/service/transfer/Upload";
import { readState, subStates, type Direction, type TransferState } from "@/node/service/transfer/TransferState";

const { UploadPending, UploadSigning, Uploading } = TransformSubState;

/** How a transfer ends that nobody has brought to its end. */
export type EarlyEnd = "paused" | "cancelled" | "failed";

/** What uploads and downloads share: whose file it is, and how it stands. */
export abstract class Transfer {
  abstract readonly direction: Direction;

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
  /** Its row is that of a copy for the member, who wants it somewhere else. */
  readonly isSaveAsMission: boolean;
  /** Its place below the drive folder; empty while that is not known. */
  readonly drivePath: string;
  /** Sixteen bytes as Base64 text; empty when the content lies in the clear. */
  readonly fileInfoEncryKey: string;

  readonly transformState: number;
  readonly transformSubState: number;
  /** Plain bytes that are through. A transfer goes on from there. */
  readonly syncByteCount: number;
  /** The engine's latest count; becomes `syncByteCount` with the next message to the pages. */
  readonly currentSyncByteCount: number = 0;
  readonly speed: number = 0;
  readonly transmitTime: number;
  readonly transmitErrorCode: number;
  /** Begun together with many others: nobody waits for it in particular. */
  readonly isBulk: boolean = false;
  /** All bytes are through, and the file is not in its place yet. */
  readonly isArriving: boolean = false;
  /** Its row is not written any more: whoever deleted the mission has done so. */
  readonly isDeleteWithoutSave: boolean = false;

  // The latest upload as the server has registered it. The row notes it until the file is in its place, also while a newer version comes.
  readonly md5: string;
  readonly sha: string;
  readonly uploadDomain: string;
  readonly uploadFileKey: string;
  readonly uploadFileId: string;
  /** As decimal text, as the row keeps it; empty when the file was never sent from here. */
  readonly uploadSize: string;

  // By `performance.now()`.
  readonly createdAt = performance.now();
  /** 0 before. */
  readonly endedAt: number = 0;

  /** While it is there nobody may touch the mission: the server has taken the upload, or the file is on the way to its place. */
  readonly unStoppablePromise?: Promise<void>;
  readonly unStoppablePromiseResolve: () => void = () => {};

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
    this.isSaveAsMission = row.isSaveAs === 1;
    this.drivePath = row.drivePath;
    this.fileInfoEncryKey = row.encry_key;
    this.transformState = row.transformState;
    this.transformSubState = row.transformSubState;
    this.syncByteCount = row.syncByteCount;
    this.transmitTime = row.transmitTime;
    this.transmitErrorCode = row.transmitErrorCode;
    this.md5 = row.uploadMD5;
    this.sha = row.uploadSHA;
    this.uploadDomain = row.uploadDomain;
    this.uploadFileKey = row.uploadFileKey;
    this.uploadFileId = row.uploadFileId;
    this.uploadSize = row.uploadSize;
  }

  protected change(values: Partial<Transfer>): void {
    Object.assign(this, values);
  }

  // Its way from the wish to the end

  /** Somebody wants it. It goes on where it was, or else from its beginning. */
  protected renew(isFromStart: boolean): void {
    if (isFromStart || this.isDownloadSuccess()) this.change({ syncByteCount: 0 });
    this.change({
      transformState: this.isDownload() ? TransformState.Downloading : TransformState.Uploading,
      transformSubState: TransformSubState.Idle,
      transmitTime: Date.now() / 1000,
      transmitErrorCode: 0,
    });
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
    this.change({ syncByteCount: 0, uploadFileId: "", isDeleteWithoutSave });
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

  /** Its file is in its place, and called as the server has it. */
  follow(row: FileItem): void {
    const { name, file_id: fileItemRemoteId, store_id: storeId, father_id: parentId, versionState, drivePath, sha, md5 } = row;
    this.change({ name, fileItemRemoteId, storeId, parentId, versionState, drivePath, sha, md5 });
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

  protected forgetRegistration(): void {
    this.change({ uploadDomain: "", uploadFileKey: "", uploadFileId: "" });
  }

  // How it stands

  protected get steps() {
    return subStates[this.direction];
  }

  get state(): TransferState {
    const { step } = readState(this.transformSubState);
    const isHeld = this.unStoppablePromise !== undefined && !this.isUnderWay() && step !== "stopped";
    return { direction: this.direction, step: isHeld ? "arriving" : step };
  }

  /** What its row says of it: a transfer is done only when the file is in its place, and the program may end before. */
  get storedSubState(): number {
    return this.isArriving ? this.steps.running : this.transformSubState;
  }

  isDownload(): this is Download {
    return this.direction === "down";
  }

  isUpload(): this is Upload {
    return this.direction === "up";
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
