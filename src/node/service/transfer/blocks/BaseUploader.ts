/*
 * Runs a queue of local files through reading, registration and sending, and starts over when a
 * file or its registration turns out to be stale. A file enters by `add` or `resumeUpload`, waits
 * in one of two lanes, and is taken by `carryOut` through `uploadWhole`, which calls `makeReady`,
 * `_doFileSend` and `checkSource` in this order. Subclasses supply `prepare` and `sendData`; the
 * owner sets `createFile` before files are added. The state of an upload lives on its CargonFile,
 * whose `stop` signal ends the work from outside, and results leave as events.
 */
import { setTimeout as delay } from "node:timers/promises";
import { UploaderFileMayChangeErrors, UploaderFileNotExistErrors, UploadError } from "@/common/constants/MissionErrorCode";
import { Events } from "@/common/events";
import { Logger } from "@/common/logsink";
import type { CARGONResponse } from "@/common/wire/cargonConverter";
import { storedPieceBytes } from "@/common/wire/storedFile";
import { BaseUploaderError } from "@/node/service/transfer/blocks/BaseUploaderError";
import { CargonFile } from "@/node/service/transfer/blocks/CargonFile";
import { Fetcher } from "@/node/service/transfer/blocks/Fetcher";
import { compareSources, readNoted, readSource, writeSource } from "@/node/service/transfer/blocks/sourceState";
import type { FileDigests, WorkerTaskError } from "@/node/service/transfer/blocks/worker_task";
import type { WorkerQueue } from "@/node/service/transfer/blocks/WorkerQueue";
import { Rooms } from "@/node/service/transfer/Rooms";
import type {
  BlockUploadEvents,
  EarlierUpload,
  NewUpload,
  Registration,
  SourceState,
  TransferFailure,
  UploadedFile,
} from "@/node/service/transfer/engines";

type BaseUploaderEvents<Raw> = BlockUploadEvents<Raw> & {
  fileReady: (file: UploadedFile<Raw>) => void;
  filePaused: (file: UploadedFile<Raw>) => void;
  fileCanceled: (file: UploadedFile<Raw>) => void;
};

export type UploaderOptions = {
  readonly uploadFileBlockSize: number;
  readonly cacheThresholdLimitNum: number;
  /**
   * Repeats of one block after its first try: 3 allows four tries, 0 just the first.
   */
  readonly maxSingleRetryNum: number;
};

const retryPauseMs = 500;
const filesAtOnce = 5;
/** Those of a single block mostly wait for answers. */
const smallFilesAtOnce = 10;
/**
 * The timer with this delay is unref'd, so it does not hold the process open.
 */
const afterCancelMs = 1000;
/** The server gets nowhere when it wants the same bytes again and again. */
const mostStandstills = 5;
/**
 * The fourth change that is found ends the upload. The one new registration after a refusal is not
 * counted here.
 */
const mostFreshStarts = 3;

/** Each has places of its own: a file that the member has just saved does not wait for thousands of others, nor these for such files. */
class Lane<Raw> {
  /** In the order they came. */
  readonly waiting = new Set<CargonFile<Raw>>();
  readonly running = new Set<CargonFile<Raw>>();
}

/** The file is no longer the one that was read. */
class SourceChanged extends Error {}

/** Storage does not take the registration, or no more. */
export class RegistrationRefused extends BaseUploaderError {}

/**
 * Brings local files to the storage service: reads each whole for its digests, has it registered by `createFile`, and sends the
 * blocks that the service asks for. What the server has in the end is the file as it was at one moment, or nothing is reported.
 */
export abstract class BaseUploader<Raw> extends Events<BaseUploaderEvents<Raw>> {
  protected readonly log = new Logger("node/module/Uploader");
  /**
   * The current file of each id, waiting or running. It leaves when it ends, is paused or is
   * cancelled, and `pause` or `cancel` with that id throws from then on.
   */
  private readonly cargonFileMap = new Map<number, CargonFile<Raw>>();
  private readonly lanes = { single: new Lane<Raw>(), bulk: new Lane<Raw>() };
  /** Of files that were read since the program began. */
  private readonly ownSources = new Set<string>();
  private readonly rooms = new Rooms(storedPieceBytes);

  constructor(
    private readonly workers: WorkerQueue,
    private readonly options: UploaderOptions,
  ) {
    super();
  }

  /** Set by the owner. */
  createFile: (file: UploadedFile<Raw>) => Promise<Registration> = async () => {
    const code = UploadError.MUST_INHERIT_UPLOADER_CREATE_FILE_METHOD;
    throw new BaseUploaderError("nobody registers the file", code);
  };

  /** Sends one block. Offsets are those of the local file. */
  protected abstract sendData(file: CargonFile<Raw>, offset: number, md5: string, data: Uint8Array): Promise<CARGONResponse>;

  /** Before the file is registered. */
  protected abstract prepare(file: CargonFile<Raw>): Promise<void>;

  add(files: ReadonlyArray<NewUpload<Raw>>): void {
    for (const file of files) this.take(new CargonFile(file));
  }

  /** Goes on with an upload that was registered before. Another file by now, or a registration that has run out, begins anew. */
  resumeUpload(file: EarlierUpload<Raw>): void {
    this.take(new CargonFile(file));
  }

  cancel(id: number): void {
    const file = this.find(id, UploadError.FILE_CANCEL_NOT_EXIST);
    this.end(file, "CANCELED");
    this.emit("fileCanceled", file);
    // Many are cancelled one after the other: none of them begins only to end.
    setTimeout(() => this.uploadNextFile(), afterCancelMs).unref();
  }

  pause(id: number): void {
    const file = this.find(id, UploadError.FILE_PAUSE_NOT_EXIST);
    // A pause during signing has no effect beyond this log line: the file goes on, and no
    // `filePaused` follows.
    if (file.status === "SIGN") return this.log.warn("signing can not paused", file.toJSON());
    this.end(file, "PAUSED");
    this.updateFileProgress(file);
    return this.uploadNextFile();
  }

  updateFileProgress(file: CargonFile<Raw>): void {
    if (file.status === "READY") this.emit("fileReady", file);
    if (file.status === "SIGN") this.emit("fileSign", file, file.signPercent);
    if (file.status === "UPLOAD") this.emit("fileUpload", file.uploadPercent, file);
    if (file.status === "PAUSED") this.emit("filePaused", file);
    if (file.status === "COMPLETE") this.emit("fileComplete", file);
  }

  private find(id: number, errorCode: number): CargonFile<Raw> {
    const file = this.cargonFileMap.get(id);
    if (file) return file;
    this.log.warn("cargonUploader file not exist", id);
    throw new BaseUploaderError("CARGON_FILE_NOT_EXIST", errorCode);
  }

  private take(file: CargonFile<Raw>): void {
    // A file with the same id that is still at work is stopped without an event, since `carryOut`
    // does not tell the end of an aborted one.
    this.cargonFileMap.get(file.id)?.stop.abort();
    this.cargonFileMap.set(file.id, file);
    this.laneOf(file).waiting.add(file);
    this.emit("fileAdd", file);
    this.uploadNextFile();
  }

  /**
   * A waiting file is taken out before it begins; a running one is reached through its signal, and
   * `carryOut` then frees its place. The registration and `uploadedSize` stay on the object, so
   * its owner can hand them to `resumeUpload`.
   */
  private end(file: CargonFile<Raw>, status: "CANCELED" | "PAUSED"): void {
    file.status = status;
    this.laneOf(file).waiting.delete(file);
    this.cargonFileMap.delete(file.id);
    file.stop.abort(new BaseUploaderError("the upload was interrupted", UploadError.UPLOAD_INTERRUPTED));
  }

  private uploadNextFile(): void {
    const { single, bulk } = this.lanes;
    for (const { waiting, running } of [single, bulk]) {
      for (const file of waiting) {
        const isSmall = file.size <= this.options.uploadFileBlockSize;
        // The bound depends on the file at the head. With seven running in the lane, a small file
        // starts as the eighth, while a large one waits until fewer than five run. Those behind it
        // wait too, which keeps the order.
        if (running.size >= (isSmall ? smallFilesAtOnce : filesAtOnce)) break;
        waiting.delete(file);
        running.add(file);
        void this.carryOut(file);
      }
    }
    if (single.running.size + bulk.running.size === 0) this.rooms.rest();
  }

  private laneOf({ isBulk }: CargonFile<Raw>): Lane<Raw> {
    return isBulk ? this.lanes.bulk : this.lanes.single;
  }

  private async carryOut(file: CargonFile<Raw>): Promise<void> {
    let failure: unknown;
    try {
      await this.uploadWhole(file);
      file.stop.signal.throwIfAborted();
    } catch (error) {
      failure = error;
    }
    this.laneOf(file).running.delete(file);
    try {
      // An aborted file has had its event already or was replaced under its id. In the second case
      // `tellEnd` would drop the successor from the map.
      if (!file.stop.signal.aborted) this.tellEnd(file, failure);
    } catch (error) {
      this.log.error("the end of an upload was not taken well:", error);
    }
    this.uploadNextFile();
  }

  private tellEnd(file: CargonFile<Raw>, failure: unknown): void {
    this.cargonFileMap.delete(file.id);
    if (!failure) {
      // A finished source is forgotten, or the set would grow with each upload.
      this.ownSources.delete(file.source);
      file.status = "COMPLETE";
      return this.updateFileProgress(file);
    }
    this.log.error("uploader error", file.toJSON(), failure);
    const { message, errorCode } = failure as TransferFailure;
    // What registers files has codes of its own.
    return this.emit("fileError", file, errorCode ? (failure as TransferFailure) : new BaseUploaderError(message));
  }

  /**
   * Repeats whole passes, each with a fetcher of its own, until one holds. A stop ends it at once,
   * the first RegistrationRefused earns one new registration, and any other error leads to a new
   * pass just when the file has changed.
   */
  private async uploadWhole(file: CargonFile<Raw>): Promise<void> {
    let hasBeenRefused = false;
    for (let starts = 0; ;) {
      const blocks = this.fetcherOf(file);
      try {
        await this.makeReady(file, blocks);
        file.status = "UPLOAD";
        this.updateFileProgress(file);
        if (!file.isExist) await this._doFileSend(file, blocks);
        // The `await` keeps a rejection inside this `try`, and holds back the `finally` below,
        // which would otherwise reset the cache while the file may still be read.
        return await this.checkSource(file, blocks);
      } catch (error) {
        file.stop.signal.throwIfAborted();
        if (error instanceof RegistrationRefused && !hasBeenRefused) hasBeenRefused = true;
        else if (!(await this.hasChanged(file, blocks, error))) throw error;
        else if (++starts > mostFreshStarts)
          throw new BaseUploaderError("the file changes all the time", UploadError.FILE_CHANGE_SIGNING);
        this.log.warn("an upload begins anew:", file.toJSON(), (error as Error).message);
        // Clears the registration but not the digests. The next pass registers again instead of
        // failing with SourceChanged, and can reuse the digests if the file is the same.
        file.forgetRegistration();
      } finally {
        blocks.resetCache();
      }
    }
  }

  /** Afterwards there are digests of the file as it is now, and a registration of just that. */
  private async makeReady(file: CargonFile<Raw>, blocks: Fetcher): Promise<void> {
    const { FILE_NOT_EXIST: missing, UPLOADER_ADD_FILE_ERROR: unreadable } = UploadError;
    // Taken before the reading, so that a change during it shows in a later comparison.
    const state = await look(file, missing, unreadable);
    file.size = state.size;
    // Digests are reused just for sources that this uploader has read itself. A new uploader reads
    // the file whole again, though the registration may still hold.
    const earlier = this.ownSources.has(file.source) ? readNoted(file.source) : undefined;
    await this.prepare(file);
    // Comes after `prepare`, so a seal that a subclass sets there is noted too.
    file.source = writeSource(state, file.seal);
    if (!earlier || compareSources(earlier, state) !== "same") {
      file.status = "SIGN";
      const { sha, md5 } = await this.hash(file, blocks);
      const isOther = sha !== file.sha || md5 !== file.md5;
      // Meets a resumed file with other content. The old digests are left in place; `uploadWhole`
      // forgets the registration, and the next pass takes the new ones.
      if (isOther && file.isRegistered) throw new SourceChanged("the file is not the one that was registered");
      Object.assign(file, { sha, md5 });
    }
    // Not earlier: after a failed reading the next pass would take the old digests for this state.
    this.ownSources.add(file.source);
    // A large file takes a while to read. It is looked at again when storage has it.
    if (file.size > this.options.uploadFileBlockSize) await this.checkSource(file, blocks);
    file.stop.signal.throwIfAborted();
    if (!file.isRegistered) file.register(await this.createFile(file));
    file.stop.signal.throwIfAborted();
  }

  private async hash(file: CargonFile<Raw>, blocks: Fetcher): Promise<FileDigests> {
    // Tells a percentage when the whole number changes: 1_048_576 of 5_000_000 bytes give 20. When
    // `checkSource` reads again during UPLOAD, nothing is told.
    const onProgress = (readBytes: number): void => {
      const percent = Math.floor((readBytes / file.size) * 100);
      if (percent === file.signPercent || file.status !== "SIGN") return;
      file.signPercent = percent;
      this.updateFileProgress(file);
    };
    try {
      return await blocks.fetchDigests(onProgress, file.stop.signal);
    } catch (error) {
      throw digestError(error as WorkerTaskError);
    }
  }

  /** Fails when the file is another one than its digests tell of. */
  private async checkSource(file: CargonFile<Raw>, blocks: Fetcher): Promise<void> {
    const { FILE_MISSED_AFTER_SIGN: missing, FILE_GET_STAT_ERROR_AFTER_SIGN: unreadable } = UploadError;
    const state = await look(file, missing, unreadable);
    const change = compareSources(readNoted(file.source) as SourceState, state);
    if (change === "same") return;
    // A "touched" file is settled by reading it once more. With any other change `digests` stays
    // undefined, which differs from `file.sha` and so fails below without a reading.
    const digests = change === "touched" ? await this.hash(file, blocks) : undefined;
    if (digests?.sha !== file.sha || digests.md5 !== file.md5) throw new SourceChanged("the file has changed");
    file.source = writeSource(state, file.seal);
    this.ownSources.add(file.source);
  }

  /**
   * Decides whether a fresh start makes sense. Certain codes are just a hint, so the source is
   * compared; if it is the same, or cannot be looked at, the answer is false and the first error
   * stands.
   */
  private async hasChanged(file: CargonFile<Raw>, blocks: Fetcher, error: unknown): Promise<boolean> {
    if (error instanceof SourceChanged) return true;
    if (!UploaderFileMayChangeErrors.includes((error as BaseUploaderError).errorCode)) return false;
    return this.checkSource(file, blocks).then(
      () => false,
      (reason) => reason instanceof SourceChanged,
    );
  }

  private fetcherOf(file: CargonFile<Raw>): Fetcher {
    const { uploadFileBlockSize, cacheThresholdLimitNum } = this.options;
    return new Fetcher(this.workers, file, uploadFileBlockSize, cacheThresholdLimitNum, this.rooms);
  }

  /** Sends what the storage service asks for, until it has all. */
  private async _doFileSend(file: CargonFile<Raw>, blocks: Fetcher): Promise<void> {
    // An earlier offset holds only below the size. An empty file starts at 0 and still goes
    // through one `sendData`, as the loop ends on a reply.
    const startOffset = file.uploadedSize < file.size ? file.uploadedSize : 0;
    blocks.begin(startOffset);
    let standstills = 0;
    let farthest = startOffset;
    for (let offset = startOffset; ;) {
      const { end, nextOffset } = await this.sendPatiently(file, blocks, offset);
      file.uploadedSize = end ? file.size : nextOffset;
      this.updateFileProgress(file);
      if (end) return;
      // Comes before the counting, so an offset beyond the end fails the first time it appears.
      await this.checkOffset(file, startOffset, nextOffset);
      // Going back or staying counts, new ground clears the count, and going forward over known
      // ground does neither. From 0, five answers of 0 end the upload with the fifth block.
      if (nextOffset <= offset) standstills++;
      else if (nextOffset > farthest) standstills = 0; // else it may go to and fro for ever
      farthest = Math.max(farthest, nextOffset);
      if (standstills === mostStandstills)
        throw new BaseUploaderError(`storage stays at ${nextOffset}`, UploadError.CARGON_RESPONSE_RETURN_ERROR);
      offset = nextOffset;
    }
  }

  /**
   * Fetches and sends one block until storage replies. Failures of reading and of sending share
   * one count, and 500 ms pass before each repeat.
   */
  private async sendPatiently(file: CargonFile<Raw>, blocks: Fetcher, offset: number): Promise<CARGONResponse> {
    const { signal } = file.stop;
    for (let retries = 0; ; retries++) {
      try {
        const block = await blocks.fetch(offset).catch((error: WorkerTaskError) => {
          throw blockError(error);
        });
        signal.throwIfAborted();
        const reply = await this.sendData(file, offset, block.md5, block.buffer);
        blocks.giveBack(block); // not after a failure: it may still be on its way
        return reply;
      } catch (error) {
        signal.throwIfAborted();
        const { errorCode } = error as BaseUploaderError;
        const isFinal = [...UploaderFileMayChangeErrors, ...UploaderFileNotExistErrors].includes(errorCode);
        // Sending again cannot help when the file may have changed or is gone, nor when the
        // registration is refused; `uploadWhole` decides about those.
        if (isFinal || error instanceof RegistrationRefused || retries === this.options.maxSingleRetryNum) throw error;
        this.log.warn("a block is sent again", { id: file.id, offset, retries, reason: (error as Error).message });
        await delay(retryPauseMs, undefined, { signal });
      }
    }
  }

  /** The server may go back or ahead, but not beyond the end. */
  private async checkOffset(file: CargonFile<Raw>, startOffset: number, nextOffset: number): Promise<void> {
    const { size } = file;
    // Called for replies that do not end the upload. With start 0 and size 3_000_000, the offset
    // 1_048_560 passes without a look at the disk, while 0 or 3_000_000 does not.
    if (nextOffset < size && nextOffset > startOffset) return;
    const { FILE_MISSED_AFTER_SIGN: missing, FILE_GET_STAT_ERROR_AFTER_SIGN: unreadable } = UploadError;
    const { size: diskSize } = await look(file, missing, unreadable);
    // An offset at or past the end without `end` is an error either way; the size on disk decides
    // which code it gets.
    if (nextOffset >= size) {
      if (diskSize === size)
        throw new BaseUploaderError(
          `OverFlow: nextOffset:${nextOffset} fileSize:${size}`,
          UploadError.CARGON_RETURN_OFFSET_OVERFLOW,
        );
      throw new BaseUploaderError(
        `OverFlow: fileSize:${diskSize} originalFileSize:${size}`,
        UploadError.CARGON_RETURN_OFFSET_OVERFLOW_FILE_SIZE_CHANGED,
      );
    }
    if (diskSize !== size)
      throw new BaseUploaderError(
        `ROLLBACK: nextOffset:${nextOffset} fileSize:${size}`,
        UploadError.CARGON_ROLL_BACK_FILE_SIZE_CHANGED,
      );
    this.log.warn(`rollback upload: nextOffset:${nextOffset} offset:${startOffset}`);
  }
}

async function look(
  { path, followsLinks }: Pick<CargonFile<unknown>, "path" | "followsLinks">,
  missing: number,
  unreadable: number,
): Promise<SourceState> {
  try {
    return await readSource(path, followsLinks);
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    throw new BaseUploaderError(message, code === "ENOENT" ? missing : unreadable);
  }
}

/**
 * `Inner` goes first and gets one code whatever `code` says. A code that is not in the table falls
 * back to the last one.
 */
function digestError({ message, kind, code }: WorkerTaskError): BaseUploaderError {
  if (kind === "Inner") return new BaseUploaderError(message, UploadError.CARGON_SIGN_FORK_WORKER_ERROR);
  const codes: Readonly<Record<string, number>> = {
    ENOENT: UploadError.CARGON_SIGN_FILE_MISSED,
    EACCES: UploadError.LOCAL_FILE_CLOSED,
    EOF: UploadError.FILE_CHANGE_SIGNING, // it has become shorter
  };
  return new BaseUploaderError(message, codes[code] ?? UploadError.CARGON_SIGN_WORKER_LOGIC_ERROR);
}

function blockError({ message, kind, code }: WorkerTaskError): BaseUploaderError {
  if (kind === "Inner") return new BaseUploaderError(message); // another worker can do it
  const codes: Readonly<Record<string, number>> = {
    ENOENT: UploadError.CARGON_FETCH_FILE_BLOCK_MISSED,
    EOF: UploadError.CARGON_FILE_NEXT_BLOCK_EMPTY,
  };
  return new BaseUploaderError(message, codes[code] ?? UploadError.FETCH_FILE_BLOCK_ERROR);
}
