/**
 * Holds the state of each upload and the queue of files. A file goes from ready through sign and
 * upload to complete; a paused or failed one returns to ready when it is resumed. The uploader
 * writes the attributes through set, and handlers read them with get. The queue keeps files by id
 * in the order of adding, and the uploader picks the first ready one.
 */
export const FILE_STATUS = {
  READY: "ready",
  SIGN: "sign",
  UPLOAD: "upload",
  PAUSED: "paused",
  CANCELED: "canceled",
  COMPLETE: "complete",
  ERROR: "error",
} as const;

type CargonFileAttributes = {
  readonly id: string;
  name: string;
  size: number;
  h5File: File;
  /** The element that it came by. */
  container: EventTarget | null;
  status: (typeof FILE_STATUS)[keyof typeof FILE_STATUS];
  /** Per cent. */
  signPercent: number;
  uploadPercent: number;
  /** What the storage service has taken. */
  uploadedSize: number;
  /** KiB a second, and the seconds that are left. */
  speed: string;
  remainTime: string;
  startUploadTime: number;
  sha: string;
  md5: string;
  // As the page has registered it.
  uploadDomain: string;
  /**
   * Tells the uploader whether the file is registered; a failure sets it back, so that the next
   * start registers anew.
   */
  fileKey: string;
  fileId: string;
  error: string;
  /**
   * Adds up the retries of all blocks, unlike the count for a single block.
   */
  hasUploadRetryNum: number;
};

let count = 0;

/** One file in the uploader of a page. */
export class CargonFile {
  /**
   * The count belongs to the module, so files of two uploaders on a page get different ids.
   */
  readonly id = `f${++count}`;
  private readonly attributes: CargonFileAttributes;

  constructor(given: Pick<CargonFileAttributes, "name" | "size" | "h5File" | "container">) {
    this.attributes = {
      id: this.id,
      status: FILE_STATUS.READY,
      signPercent: 0,
      uploadPercent: 0,
      uploadedSize: 0,
      speed: "",
      remainTime: "",
      startUploadTime: 0,
      sha: "",
      md5: "",
      uploadDomain: "",
      fileKey: "",
      fileId: "",
      error: "",
      hasUploadRetryNum: 0,
      ...given,
    };
  }

  get<Name extends keyof CargonFileAttributes>(name: Name): CargonFileAttributes[Name] {
    return this.attributes[name];
  }

  set(changes: Partial<CargonFileAttributes>): this {
    Object.assign(this.attributes, changes);
    return this;
  }

  /**
   * Hands out the live attributes, no copy: destructuring takes the values of that moment, while a
   * kept object shows later changes.
   */
  toJSON(): Readonly<CargonFileAttributes> {
    return this.attributes;
  }

  isCanceled(): boolean {
    return this.get("status") === FILE_STATUS.CANCELED;
  }

  isPaused(): boolean {
    return this.get("status") === FILE_STATUS.PAUSED;
  }

  isInterupted(): boolean {
    return this.isCanceled() || this.isPaused();
  }
}

/** In the order in which they came. */
export class FileQueueManager {
  private readonly files = new Map<string, CargonFile>();

  getFile(id: string): CargonFile | undefined {
    return this.files.get(id);
  }

  addFile(file: CargonFile): void {
    this.files.set(file.id, file);
  }

  removeFile(file: CargonFile): void {
    this.files.delete(file.id);
  }

  /**
   * A copy, so files may leave the queue while a caller loops over it.
   */
  getAllFiles(): readonly CargonFile[] {
    return [...this.files.values()];
  }
}
