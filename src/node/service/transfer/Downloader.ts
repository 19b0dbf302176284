/*
 * Queues downloads by file row and carries out a limited number of them at once. A mission that is
 * added waits in one of two maps, moves to the runs when a place is free, and gets its address,
 * cipher and target file before its blocks stream in. When a run ends, it leaves the runs, tells
 * its outcome as an event, unless it was cancelled, and starts whatever waits next. While anything
 * runs, a shared timer reports the received bytes.
 */
import { rename, stat } from "node:fs/promises";
import { DownloadError } from "@/common/constants/MissionErrorCode";
import { TransformSubState } from "@/common/constants/fileItem";
import { Events } from "@/common/events";
import { Logger } from "@/common/logsink";
import type { HttpRoad } from "@/common/node/HttpRoad";
import { plainSizeOf, storedSizeOf } from "@/common/wire/storedFile";
import type { CompanyCipher } from "@/node/service/transfer/CompanyCipher";
import type { AddressRequest } from "@/node/service/transfer/download/AddressRequest";
import { blockBytes, BlockStream } from "@/node/service/transfer/download/BlockStream";
import { type ContentTask, ContentThread } from "@/node/service/transfer/download/ContentThread";
import { hasRoomFor } from "@/node/service/transfer/download/hasRoomFor";
import { Rooms } from "@/node/service/transfer/Rooms";
import { StoredContent } from "@/node/service/transfer/download/StoredContent";
import { DownloaderError } from "@/node/service/transfer/DownloaderError";
import type { DownloadEngine, DownloadEvents } from "@/node/service/transfer/engines";
import type { Download } from "@/node/service/transfer/Download";
import type { PieceCipher } from "@/node/service/transfer/pieceCipher";

type DownloaderParts = {
  readonly road: Pick<HttpRoad, "open">;
  readonly addresses: Pick<AddressRequest, "send" | "confirm">;
  readonly cipher: Pick<CompanyCipher, "ofDownloads">;
  /** Makes the folder that the temp paths lie in. */
  readonly ensureDownloadTempDir: () => Promise<unknown>;
};

const maxCurrentDownloadCount = 5;
const progressMs = 500;
/** The member's right may end meanwhile. Most downloads are shorter, and need no second question. */
const mostMsWithoutQuestion = 1000;
/** Whether smaller ones fit shows by itself. */
const largeBytes = 10_485_760;
/**
 * One shared object, compared by identity in carryOut, so that a cancel is told apart from
 * failures that also abort the run.
 */
const cancelled = new Error("Cancel by user");

/** One attempt at a download. */
class Run {
  /** Ends it. The first reason counts. */
  readonly stop = new AbortController();
  /**
   * Settles when carryOut is through, which is what cancel waits for.
   */
  ended: Promise<void> = Promise.resolve();
  stream: BlockStream | undefined;
  /**
   * No byte count equals -1, so even a first count of 0 is reported.
   */
  reportedBytes = -1;

  constructor(readonly mission: Download) {}
}

/** Downloads from the company's storage. */
export class Downloader extends Events<DownloadEvents> implements DownloadEngine {
  private readonly log = new Logger("node/service/Downloader");
  private readonly thread = new ContentThread();
  private readonly rooms = new Rooms(blockBytes);
  /** Both by the key of the file's row; those that wait in the order they came. A file that is wanted now does not wait for thousands. */
  private readonly waiting = { single: new Map<number, Download>(), bulk: new Map<number, Download>() };
  /**
   * A cancelled run stays here until carryOut has ended, and takes up a place until then.
   */
  private readonly runs = new Map<number, Run>();
  private progressTimer: NodeJS.Timeout | undefined;

  constructor(private readonly parts: DownloaderParts) {
    super();
  }

  add(mission: Download): void {
    if (!mission.isDownload() || mission.transformSubState !== TransformSubState.DownloadPending)
      return this.log.warn("You should add mission before starting it", mission.fileItemId);
    // A run that is already aborted does not count, so a file can be added again right after its
    // cancel. It then waits until the old run has ended.
    const isRunning = this.runs.get(mission.fileItemId)?.stop.signal.aborted === false;
    // Adding a file that waits already replaces its mission but keeps its place in the order.
    if (!isRunning) this.waiting[mission.isBulk ? "bulk" : "single"].set(mission.fileItemId, mission);
    return this.startNext();
  }

  async cancel({ fileItemId }: Download): Promise<void> {
    this.waiting.single.delete(fileItemId);
    this.waiting.bulk.delete(fileItemId);
    const run = this.runs.get(fileItemId);
    run?.stop.abort(cancelled);
    // Whoever awaits the cancel can rely on the old run having closed its file.
    await run?.ended;
  }

  /** For when all are cancelled. */
  close(): Promise<void> {
    return this.thread.close();
  }

  private startNext(): void {
    this.startFirst(this.waiting.single, false);
    this.startFirst(this.waiting.bulk, true);
    // Keeps the one timer that is there, however often this is called. Without unref it would hold
    // the process open.
    if (this.runs.size > 0) this.progressTimer ??= setInterval(() => this.reportProgress(), progressMs).unref();
    else {
      clearInterval(this.progressTimer);
      // Must be emptied as well as cleared, or the ??= above would never set a new timer.
      this.progressTimer = undefined;
      this.rooms.rest();
    }
  }

  /** Both kinds have places of their own, so that both go on. */
  private startFirst(waiting: Map<number, Download>, isBulk: boolean): void {
    // With five bulk runs and three single ones, two more single downloads may start, but no bulk
    // one.
    let count = [...this.runs.values()].filter(({ mission }) => mission.isBulk === isBulk).length;
    for (const [id, mission] of waiting) {
      if (count >= maxCurrentDownloadCount) return;
      if (this.runs.has(id)) continue; // the run before has not let go of the files yet
      waiting.delete(id);
      const run = new Run(mission);
      // Has to be entered before carryOut, since ensureRoom counts this run by finding it here.
      this.runs.set(id, run);
      run.ended = this.carryOut(run);
      count++;
    }
  }

  private async carryOut(run: Run): Promise<void> {
    const { mission, stop } = run;
    let failure: unknown;
    try {
      await Promise.resolve(); // whoever adds missions tells of that first
      if (!stop.signal.aborted) this.emit("Start", mission);
      await this.download(run);
    } catch (error) {
      failure = error;
    }
    // Comes before the events, so that a listener which adds the same file again finds it no
    // longer running.
    this.runs.delete(mission.fileItemId);
    try {
      // Asked before the failure, because a cancel usually shows up as a rejection too. A
      // cancelled run gives neither Error nor Complete.
      if (stop.signal.reason === cancelled) this.log.info("receive cancel error", mission.fileItemId);
      else if (failure) this.emit("Error", mission, this.describe(mission, failure));
      else this.emit("Complete", mission);
    } catch (error) {
      this.log.error("the end of a download was not taken well:", error);
    }
    // Reached even when a listener has thrown, so the queue does not stall.
    this.startNext();
  }

  private describe({ fileItemId, name }: Download, failure: unknown): DownloaderError {
    this.log.error("download error", { fileItemId, name }, failure);
    // Keeps its own error code; anything else becomes the unknown error, and its cause is found in
    // the log alone.
    if (failure instanceof DownloaderError) return failure;
    return new DownloaderError("ERROR_UNKNOWN", DownloadError.DOWNLOAD_UNKNOWN_ERROR);
  }

  private async download(run: Run): Promise<void> {
    const { mission, stop } = run;
    const { parts } = this;
    await parts.ensureDownloadTempDir().catch((error: Error) => {
      throw new DownloaderError(error.message, DownloadError.DOWNLOAD_TEMP_PATH_ENSURE_ERROR);
    });
    if (mission.size >= largeBytes) await this.ensureRoom(mission);
    // Nobody who stops it waits for servers, or for lists that a refusal has outdated.
    const askAddress = () => unlessStopped(parts.addresses.send(mission, stop.signal), stop.signal);
    // Taken before the first request, so the time spent waiting for the address counts too.
    const askedAt = performance.now();
    const content = new StoredContent(parts.road, await askAddress(), askAddress, stop.signal);
    // Must precede describeTask and the BlockStream, which both read mission.transferSize.
    mission.noteStoredSize(await findStoredSize(mission, content));
    const cipher = mission.fileInfoEncryKey === "" ? "aes" : await unlessStopped(parts.cipher.ofDownloads(), stop.signal);
    const file = await this.thread.open(await describeTask(mission, cipher), stop.signal);
    try {
      run.stream = new BlockStream(content, file, mission.transferSize, stop, this.rooms);
      // Gives a first figure without waiting up to 500 ms for the timer.
      this.reportProgress();
      await run.stream.run();
      // After 800 ms the file is finished straight away; after 1500 ms the server is asked first,
      // and a refusal leads to the catch below instead of finish.
      if (performance.now() - askedAt > mostMsWithoutQuestion)
        await unlessStopped(parts.addresses.confirm(mission, stop.signal), stop.signal);
      await file.finish();
    } catch (error) {
      await file.close(error);
      throw error;
    }
    await file.close();
  }

  /** Beside those that run already. */
  private async ensureRoom({ downloadTmpPath }: Download): Promise<void> {
    // The runs include this one. If it lacks 30 MB and two others lack 5 and 10, room for 45 is
    // required.
    const missing = await Promise.all([...this.runs.values()].map(({ mission }) => countMissingBytes(mission)));
    const moreBytes = missing.reduce((sum, bytes) => sum + bytes, 0);
    if (!(await hasRoomFor(downloadTmpPath, moreBytes)))
      throw new DownloaderError(`no room for ${moreBytes} bytes`, DownloadError.DOWNLOAD_BLOCK_MERGE_FAIL);
  }

  private reportProgress(): void {
    for (const run of this.runs.values()) {
      if (!run.stream) continue;
      const { mission, stream } = run;
      const isEnciphered = mission.fileInfoEncryKey !== "";
      // The cap keeps the count from passing the file's own size.
      const bytes = isEnciphered ? Math.min(plainSizeOf(stream.receivedBytes), mission.size) : stream.receivedBytes;
      if (bytes === run.reportedBytes) continue;
      run.reportedBytes = bytes;
      this.emit("Download", mission, bytes);
    }
  }
}

async function countMissingBytes({ downloadTmpPath, finishedPath, size }: Download): Promise<number> {
  // A file that can't be read counts as 0 bytes.
  const here = await Promise.all([downloadTmpPath, finishedPath].map((path) => stat(path).catch(() => ({ size: 0 }))));
  // The larger of the two files counts, not their sum: of 100 bytes with 40 in the temp file and
  // no finished one, 60 are missing.
  return Math.max(0, size - Math.max(...here.map((file) => file.size)));
}

/** Old records of enciphered files don't have it. */
async function findStoredSize(mission: Download, content: StoredContent): Promise<number> {
  const { size, transferSize, fileInfoEncryKey: key } = mission;
  if (key === "" || size === 0) return size;
  if (transferSize > 0) return transferSize;
  const total = await content.askLength();
  // A length that does not fit the recorded size ends the download before a target file is opened.
  if (total !== storedSizeOf(size))
    throw new DownloaderError(`storage holds ${total} bytes`, DownloadError.GET_FILE_SIZE_SIZE_ILLEGAL);
  return total;
}

async function describeTask(mission: Download, cipher: PieceCipher): Promise<ContentTask> {
  const { downloadTmpPath: path, finishedPath, size: sizeBytes, transferSize, fileInfoMD5, fileInfoEncryKey: key } = mission;
  // A sum ending in five zeros is treated as not known.
  const isKnown = fileInfoMD5 !== "" && !fileInfoMD5.endsWith("00000");
  // The program may have ended before a complete download was put in its place.
  const finished = await stat(finishedPath).catch(() => undefined);
  // Moved back to the temp path only if its size matches exactly; a file of another size stays
  // where it is.
  if (finished?.size === sizeBytes) await rename(finishedPath, path);
  const md5 = isKnown ? fileInfoMD5.toLowerCase() : "";
  return { path, finishedPath, sizeBytes, storedBytes: transferSize, md5, key, cipher };
}

/** The work may go on, but its result is of no use any more. */
function unlessStopped<Result>(work: Promise<Result>, signal: AbortSignal): Promise<Result> {
  return new Promise((resolve, reject) => {
    const stop = (): void => reject(signal.reason as Error);
    // A signal that was aborted earlier does not fire again, so without this check the caller
    // would wait for the work after all.
    if (signal.aborted) stop();
    signal.addEventListener("abort", stop, { once: true });
    // Also takes up a rejection that comes after the stop, which would otherwise go unhandled.
    // Removing the listener keeps them from piling up on a signal that outlives many calls.
    work.then(resolve, reject).finally(() => signal.removeEventListener("abort", stop));
  });
}
