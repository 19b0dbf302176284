/*
 * Takes files through a queue and uploads them block by block, two at a time by default. addAll or
 * resumeUpload makes a file ready, and startNext gives it a place. Its run then signs it, which
 * means digesting the whole file, has the page register it through createFile, and sends blocks
 * until the service says that it is the end. Pause, cancel, failure and completion call startNext
 * again to fill the place. The status decides what is counted and reported, while the run's
 * isStopped flag tells asynchronous work to end at its next check.
 */
import { CargonConverter } from "@/common/wire/cargonConverter";
import { Logger } from "@/renderer/platform/Logger";
import { BlockCache } from "@/renderer/editor/uploads/BlockCache";
import { CargonFile, FILE_STATUS, FileQueueManager } from "@/renderer/editor/uploads/CargonFile";
import { hashPriority, type HashPool } from "@/renderer/editor/uploads/HashPool";
import type { DigestState } from "@/renderer/editor/uploads/hashRequests";
import { listenToDrops, listenToPicks, type DropTarget, type Picks } from "@/renderer/editor/uploads/fileSources";
import { pageHashPool } from "@/renderer/editor/uploads/pageHashPool";
import { postBlock } from "@/renderer/editor/uploads/postBlock";
import { TransferSpeed } from "@/renderer/editor/uploads/TransferSpeed";

const { READY, SIGN, UPLOAD, PAUSED, CANCELED, COMPLETE, ERROR } = FILE_STATUS;
/** The first block is small, so that a file that storage has already is known soon. */
const firstBlockBytes = 65_536;

type Registration = { readonly domain: string; readonly fileKey: string; readonly fileId: string };
type Registered = { (isDone: true, registration: Registration): void; (isDone: false, error: Error): void };

type OnFile = (file: CargonFile) => void;

/** Handlers by name, one each. `false` from those that are asked first keeps files out. */
type UploaderEvents = {
  uploaderInit: (result: "init success" | "init fail") => void;
  change: (event: Event) => unknown;
  drop: (event: DragEvent) => unknown;
  dragover: (event: DragEvent) => void;
  dragenter: (event: DragEvent) => void;
  dragleave: (event: DragEvent) => void;
  fileBeforeAdd: (file: CargonFile) => unknown;
  fileAdd: OnFile;
  fileReady: OnFile;
  fileSign: (percent: number, file: CargonFile) => void;
  /** The page registers the file, whose digests are known now. */
  createFile: (file: CargonFile, done: Registered) => void;
  fileUpload: (percent: number, file: CargonFile) => void;
  filePaused: OnFile;
  fileComplete: OnFile;
  fileError: (error: string, file: CargonFile) => void;
  fileCanceled: OnFile;
};

const defaults = {
  /** One more than that run at once. */
  conCurrent: 1,
  /** Of the page, as its first uploader wants it. */
  HashWorkLimitNum: 2,
  /** Of a file in all, and of one block. */
  maxRetryNum: 100,
  maxSingleRetryNum: 3,
  signFileBlockSize: 524_288,
  uploadFileBlockSize: 524_288,
  /** Blocks that are read ahead. */
  cacheThresholdLimitNum: 1,
  auto: true,
};

export type UploaderOptions = Partial<typeof defaults> & {
  readonly events?: Partial<UploaderEvents>;
  readonly pick?: Picks;
  readonly dragAndDrop?: DropTarget;
  /** Another one than that of the page. */
  readonly pool?: Pick<HashPool, "run">;
  readonly post?: typeof postBlock;
};

/** From one start of a file to its next stop. What an earlier one still does must not disturb a later one. */
type Run = { isStopped: boolean; done: Promise<void> };

const converter = new CargonConverter();

/** Uploads files from a page by itself, without the local service. */
export class CargonWebUploader {
  static readonly CargonFile = CargonFile;

  static detect(): boolean {
    return typeof Worker === "function" && typeof WebAssembly === "object";
  }

  readonly fileQueueManager = new FileQueueManager();
  private readonly logger = new Logger("renderer/editor/uploads/CargonWebUploader");
  private readonly options: typeof defaults;
  private readonly events: Partial<UploaderEvents>;
  private readonly pool: Pick<HashPool, "run">;
  private readonly post: typeof postBlock;
  /**
   * The latest run of each file. The entry stays after a pause or failure, because begin needs it
   * to let the next run wait for this one.
   */
  private readonly runs = new Map<CargonFile, Run>();
  /** Where paused files go on. */
  private readonly offsets = new Map<CargonFile, number>();

  constructor({ events = {}, pick, dragAndDrop, pool, post = postBlock, ...options }: UploaderOptions = {}) {
    this.options = { ...defaults, ...options };
    this.events = { ...events };
    this.post = post;
    // With a pool of the caller's own, HashWorkLimitNum isn't used and uploaderInit isn't fired
    // from here.
    this.pool = pool ?? pageHashPool(this.options.HashWorkLimitNum, (result) => void this.fire("uploaderInit", result));
    const add = (files: Iterable<File>, container: EventTarget | null): void => this.addAll(files, container);
    const fire = this.fire.bind(this);
    if (pick) listenToPicks(pick, fire, add);
    if (dragAndDrop) listenToDrops(dragAndDrop, fire, add);
  }

  on<Name extends keyof UploaderEvents>(name: Name, handler: UploaderEvents[Name]): void {
    this.events[name] = handler;
  }

  add(files: Iterable<File>): void {
    this.addAll(files, null);
  }

  /** Needed only without `auto`. */
  start(): void {
    this.startNext();
  }

  /** What is on its way is sent to its end. */
  pause(id: string): void {
    const file = this.fileQueueManager.getFile(id);
    if (!file) return;
    // The digests so far live in locals of sign, so a signing file has no place to go on from.
    if (file.get("status") === SIGN) return this.logger.info("signing can not paused");
    // The run ends at its next check. Its place is given away below at once, although a block may
    // still be on its way.
    this.stop(file);
    file.set({ status: PAUSED });
    this.report(file);
    this.startNext();
  }

  /** A paused file goes on, a failed one begins anew. */
  resumeUpload(id: string): void {
    const file = this.fileQueueManager.getFile(id);
    if (!file || (file.get("status") !== PAUSED && file.get("status") !== ERROR)) return;
    // The file keeps its position in the queue, so it goes before ready files that were added
    // later. A paused one still has its offset and registration; fail has taken both from a failed
    // one.
    file.set({ status: READY });
    this.report(file);
    this.startNext();
  }

  cancel(id: string): void {
    const file = this.fileQueueManager.getFile(id);
    if (!file) return;
    this.stop(file);
    file.set({ status: CANCELED });
    this.fire("fileCanceled", file);
    this.leaveQueue(file);
  }

  // The queue

  private addAll(files: Iterable<File>, container: EventTarget | null): void {
    for (const h5File of files) {
      const file = new CargonFile({ name: h5File.name, size: h5File.size, h5File, container });
      // Any falsy answer keeps the file out, also the undefined of a handler that returns nothing.
      // Without a handler fire answers true.
      if (!this.fire("fileBeforeAdd", file)) continue;
      this.fileQueueManager.addFile(file);
      this.fire("fileAdd", file);
      if (this.options.auto) this.startNext();
    }
  }

  private startNext(): void {
    for (;;) {
      const files = this.fileQueueManager.getAllFiles();
      const busy = files.filter((file) => file.get("status") === SIGN || file.get("status") === UPLOAD);
      const next = files.find((file) => file.get("status") === READY);
      // With conCurrent at 1, no or one busy file lets another in, and two do not. begin changes
      // the status before it returns, else this loop would pick the same file again.
      if (!next || busy.length > this.options.conCurrent) return;
      this.begin(next);
    }
  }

  private begin(file: CargonFile): void {
    const before = this.runs.get(file)?.done;
    const run: Run = { isStopped: false, done: Promise.resolve() };
    this.runs.set(file, run);
    file.set({ status: this.isRegistered(file) ? UPLOAD : SIGN });
    // An error from a stopped run is dropped: the file is paused, cancelled or in a later run by
    // now and must not turn to ERROR.
    run.done = this.run(file, run, before).catch((error: unknown) => {
      if (!run.isStopped) this.fail(file, error as Error);
    });
  }

  private isRegistered(file: CargonFile): boolean {
    return file.get("fileKey") !== "";
  }

  private async run(file: CargonFile, run: Run, before: Promise<void> | undefined): Promise<void> {
    // Without this wait, a file resumed soon after its pause would have two runs sending the same
    // block.
    await before; // it may still wait for an answer
    if (run.isStopped) return;
    if (!this.isRegistered(file)) {
      await this.sign(file, run);
      // sign returns without an error when it is stopped, so a cancelled file would be registered
      // but for this check.
      if (run.isStopped) return;
      await this.register(file);
    }
    if (!run.isStopped) await this.send(file, run);
  }

  private stop(file: CargonFile): void {
    const run = this.runs.get(file);
    if (run) run.isStopped = true;
  }

  private leaveQueue(file: CargonFile): void {
    converter.removeCache(file.get("fileId"));
    this.fileQueueManager.removeFile(file);
    this.runs.delete(file);
    this.offsets.delete(file);
    this.startNext();
  }

  private fail(file: CargonFile, { message: error }: Error): void {
    this.offsets.delete(file);
    // The file stays in the queue for resumeUpload. As its offset is gone and fileKey is back at
    // its first value, it is signed and registered anew and sent from 0.
    file.set({ status: ERROR, error, fileKey: "" });
    this.fire("fileError", error, file);
    this.startNext();
  }

  // One file

  private async sign(file: CargonFile, run: Run): Promise<void> {
    const { signFileBlockSize: step } = this.options;
    const { h5File, size } = file.toJSON();
    // A file that begins anew still has the numbers of its failed try.
    file.set({ signPercent: 0, uploadPercent: 0, uploadedSize: 0, speed: "", remainTime: "", startUploadTime: 0 });
    this.report(file);
    try {
      // An undefined state is a digest not yet begun. An empty file skips the loop and asks for
      // the results of these.
      let [sha1, md5]: Array<DigestState | undefined> = [];
      for (let from = 0; from < size; from += step) {
        const chunk = h5File.slice(from, from + step);
        // Each step needs the state that the last one gave, so chunks go one after another, while
        // the two digests of one chunk can run side by side.
        [sha1, md5] = await Promise.all([
          this.pool.run("appendSHA1", { state: sha1, chunk }, hashPriority.file_sha1).result,
          this.pool.run("appendMD5", { state: md5, chunk }, hashPriority.file_md5).result,
        ]);
        if (run.isStopped) return;
        // Counts from the chunk's start: 1000000 bytes in steps of 524288 report 0 and then 53. A
        // file smaller than one step goes straight to 100.
        file.set({ signPercent: step > size ? 100 : Math.ceil((from / size) * 100) });
        this.report(file);
      }
      const [sha, digest] = await Promise.all([
        this.pool.run("getSHA1", sha1, hashPriority.file_sha1).result,
        this.pool.run("getMD5", md5, hashPriority.file_md5).result,
      ]);
      // A file cancelled during the last digests must not come back to UPLOAD.
      if (!run.isStopped) file.set({ sha, md5: digest, status: UPLOAD });
    } catch (error) {
      this.logger.error("a file is not read to its end", error);
      throw new Error("[sign]:fileHashError", { cause: error });
    }
  }

  private async register(file: CargonFile): Promise<void> {
    const { createFile } = this.events;
    try {
      // The file keeps its place until the handler calls registered. A throw in here, also one
      // from the handler, rejects the promise and gets the prefix below, so "http,500" becomes
      // "[_createFile]: http,500".
      const { domain, fileKey, fileId } = await new Promise<Registration>((done, fail) => {
        const registered = (isDone: boolean, value: Registration | Error): void =>
          isDone ? done(value as Registration) : fail(value as Error);
        if (!createFile) throw new Error("must inherit createFile method!!!");
        createFile.call(this, file, registered);
      });
      file.set({ uploadDomain: domain, fileKey, fileId, startUploadTime: Date.now() });
    } catch (error) {
      throw new Error(`[_createFile]: ${(error as Error).message}`, { cause: error });
    }
    // A pause or cancel may have come while the page was registering; the key is kept then, but no
    // progress is told.
    if (file.get("status") === UPLOAD) this.report(file);
  }

  private async send(file: CargonFile, run: Run): Promise<void> {
    const { uploadFileBlockSize, cacheThresholdLimitNum, maxRetryNum, maxSingleRetryNum } = this.options;
    const { h5File, size } = file.toJSON();
    const cache = new BlockCache(this.pool, h5File, uploadFileBlockSize, cacheThresholdLimitNum);
    const speed = new TransferSpeed();
    let offset = this.offsets.get(file) ?? 0;
    // Put in by hand, since fetch by itself would read a full uploadFileBlockSize. A file of 10
    // bytes gets a block of 10.
    if (offset === 0) cache.addCache(0, Math.min(firstBlockBytes, size));
    try {
      for (let retries = 0; ;) {
        // Noted at the top of each turn, so a paused run leaves behind the offset of the block
        // whose answer it didn't use.
        this.offsets.set(file, offset);
        if (run.isStopped) return;
        try {
          const { end, nextOffset } = await this.sendBlock(file, run, cache, speed, offset);
          if (run.isStopped) return;
          if (end) return this.complete(file);
          // The service wants more, yet nothing is left to send. This counts as a failed try, and
          // the same block goes again.
          if (nextOffset >= size) throw new Error("nextOffsetOverFlow");
          offset = nextOffset;
          retries = 0;
        } catch (error) {
          const hasUploadRetryNum = file.get("hasUploadRetryNum") + 1;
          // With the defaults, three failures in a row are tried again at once and the fourth is
          // thrown. An accepted block sets retries back to 0, but not the file's total, which may
          // reach 100.
          if (hasUploadRetryNum > maxRetryNum || ++retries > maxSingleRetryNum) throw error;
          file.set({ hasUploadRetryNum });
        }
      }
    } finally {
      // Runs after a pause or failure too, so that the pool doesn't digest waiting blocks that
      // nobody will send.
      cache.resetCache();
    }
  }

  private async sendBlock(file: CargonFile, run: Run, cache: BlockCache, speed: TransferSpeed, offset: number) {
    const { h5File, size, fileKey, sha, fileId, uploadDomain } = file.toJSON();
    const { bytes, md5 } = await cache.fetch(offset);
    const note = (uploadedBytes: number): void => {
      // Progress can still come in after a pause. Since report goes by status, it would fire
      // filePaused again.
      if (run.isStopped) return;
      // For an empty file the division would be 0 / 0, which is NaN.
      const uploadPercent = size === 0 ? 100 : (uploadedBytes / size) * 100;
      file.set({ uploadPercent, ...speed.note(uploadedBytes, size) });
      this.report(file);
    };
    const message = converter.genCARGONRequestBody(fileKey, sha, h5File, bytes, offset, fileId);
    // Half of a 524288 block that starts at 65536 counts as 327680 bytes.
    const reply = await this.post(uploadDomain, message, md5, (share) => note(offset + Math.floor(share * bytes.length)));
    const answer = converter.parseCARGONResponse(reply, fileId);
    file.set({ uploadedSize: offset + bytes.length });
    note(offset + bytes.length);
    return answer;
  }

  private complete(file: CargonFile): void {
    file.set({ status: COMPLETE });
    this.fire("fileComplete", file);
    this.leaveQueue(file);
  }

  // News

  private report(file: CargonFile): void {
    // CANCELED, COMPLETE and ERROR have no line here, as their events are fired where the status
    // is set.
    const { status, signPercent, uploadPercent } = file.toJSON();
    if (status === READY) this.fire("fileReady", file);
    if (status === SIGN) this.fire("fileSign", signPercent, file);
    if (status === UPLOAD) this.fire("fileUpload", uploadPercent, file);
    if (status === PAUSED) this.fire("filePaused", file);
  }

  /** `true` where nobody listens. */
  private fire<Name extends keyof UploaderEvents>(name: Name, ...args: Parameters<UploaderEvents[Name]>): unknown {
    // Looked up at each call, so a handler set later through on counts from then. It runs with the
    // uploader as its this.
    const handler = this.events[name] as ((...values: unknown[]) => unknown) | undefined;
    return handler ? handler.apply(this, args) : true;
  }
}
