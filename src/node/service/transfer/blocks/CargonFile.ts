/*
 * Holds what is known of one upload: where the file lies, how far it is, its digests, its
 * registration and the signal that stops it. BaseUploader writes the mutable fields as the work
 * goes on, and an earlier upload is put back from the fields that its owner kept.
 */
import { basename } from "node:path";
import type { EarlierUpload, NewUpload, Registration, UploadedFile } from "@/node/service/transfer/engines";
import type { Seal } from "@/node/service/transfer/blocks/worker_task";

type UploadStatus = "READY" | "SIGN" | "UPLOAD" | "PAUSED" | "COMPLETE" | "CANCELED";

/** Those of owners are keys of rows. */
let lastOwnId = 0;

/** One file in the uploader's hands. */
export class CargonFile<Raw> implements UploadedFile<Raw> {
  readonly id: number;
  readonly path: string;
  readonly name: string;
  readonly raw: Raw;
  readonly isBulk: boolean;
  readonly followsLinks: boolean;
  size: number;
  status: UploadStatus = "READY";
  signPercent = 0;
  uploadedSize = 0;

  sha = "";
  md5 = "";
  source = "";

  // The registration.
  uploadDomain = "";
  fileKey = "";
  fileId = "";
  isExist = false;

  /** Empty when the content is stored as it is. */
  readonly contentKey: string;
  seal: Seal | undefined;
  /** Bytes as stored. */
  encry_size = 0;

  /** Ends what is done for it. */
  readonly stop = new AbortController();

  constructor(file: NewUpload<Raw> | EarlierUpload<Raw>) {
    // Counts down from -1, so files without an id stay apart from positive row keys.
    this.id = file.id ?? --lastOwnId;
    this.path = file.path;
    this.raw = file.raw;
    this.isBulk = file.isBulk ?? false;
    this.followsLinks = file.followsLinks ?? false;
    this.size = file.size;
    this.contentKey = file.contentKey ?? "";
    this.name = "name" in file ? file.name : basename(file.path);
    // An earlier upload is told by its `fileId`. `isExist` stays false, so its blocks go on from
    // `uploadedSize`.
    if ("fileId" in file) {
      const { sha, md5, source, uploadDomain, fileKey, fileId, uploadedSize } = file;
      Object.assign(this, { sha, md5, source, uploadDomain, fileKey, fileId, uploadedSize });
    }
  }

  get uploadPercent(): number {
    // An empty file would give 0 / 0. The rest is rounded down: 1_048_560 of 3_000_000 bytes make
    // 34.
    return this.size === 0 ? 100 : Math.floor((this.uploadedSize / this.size) * 100);
  }

  get isRegistered(): boolean {
    // The digests are needed as well, for a resumed file is held against its registration by them.
    return [this.uploadDomain, this.fileKey, this.fileId, this.sha, this.md5].every((field) => field !== "");
  }

  register({ domain, fileKey, fileId, isExist }: Registration): void {
    // Sending starts at byte 0 again; the digests are left as they are.
    Object.assign(this, { uploadDomain: domain, fileKey, fileId, isExist, uploadedSize: 0 });
  }

  forgetRegistration(): void {
    this.register({ domain: "", fileKey: "", fileId: "", isExist: false });
  }

  /** For the log: without keys. */
  toJSON(): object {
    const { id, name, path, size, status, uploadedSize, sha, md5, uploadDomain, fileId, encry_size } = this;
    return { id, name, path, size, status, uploadedSize, sha, md5, uploadDomain, fileId, encry_size };
  }
}
