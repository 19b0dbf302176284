import { TransformSubState } from "@/common/constants/fileItem";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";
import type { UploadedFile } from "@/node/service/transfer/engines";
import { Transfer } from "@/node/service/transfer/Transfer";
import type { UploadOutcome } from "@/node/service/transfer/UploadRequests";

const { UploadPending, UploadSigning } = TransformSubState;

type ServedFile = Pick<Transfer, "fileItemRemoteId" | "storeId" | "parentId" | "name" | "fileInfoEncryKey">;

/** A local file on its way up: a new one, or the next version of one that the server has. */
export class Upload extends Transfer {
  readonly direction = "up";
  readonly uploadFilePath: string;
  /** State of the local file when it was read. */
  readonly uploadSource: string;
  readonly signingProgress: number = 0;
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

  constructor(row: FileItem) {
    super(row);
    this.uploadFilePath = row.uploadFilePath;
    this.uploadSource = row.uploadSource;
    this.isOverrideUpload = row.file_id !== "";
    this.overideUploadStoreId = row.replacedStoreId || row.baseStoreId;
  }

  protected override change(values: Partial<Upload>): void {
    super.change(values);
  }

  want(isClientUpload: boolean, batchUpload: boolean, isFromStart: boolean): void {
    this.change({ isClientUpload, batchUpload });
    this.renew(isFromStart);
  }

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
    place: Pick<Upload, "uploadDomain" | "uploadFileKey" | "uploadFileId">,
  ): void {
    this.change({ ...place, sha, md5, size, uploadSize: String(size), uploadSource: source });
    this.change({ newFileInfo: undefined, conflictFileInfo: undefined }); // those of an earlier attempt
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
    this.change({ newFileInfo: undefined, conflictFileInfo: undefined });
    this.forgetRegistration();
  }

  /** What only the upload needed goes: finished missions stay for long. */
  override follow(row: FileItem): void {
    super.follow(row);
    this.change({ uploadFilePath: "", newFileInfo: undefined, conflictFileInfo: undefined });
  }

  override forget(isUnsent: boolean, isDeleteWithoutSave: boolean): void {
    super.forget(isUnsent, isDeleteWithoutSave);
    this.change({ uploadFilePath: "" });
  }

  protected override forgetRegistration(): void {
    super.forgetRegistration();
    this.change({ uploadSource: "" });
  }
}
