import { setTimeout as delay } from "node:timers/promises";
import { Logger } from "@/common/logsink";
import type { FsChecksum } from "@/node/service/disk/FsChecksum";
import { look } from "@/node/service/disk/Stats";
import { type ChunkFiles, ChunkFileError, type FileRange } from "@/node/service/peers/ChunkFiles";
import { createChallenge, createDecryptPipeWithToken, encryptKeyWithToken } from "@/node/service/peers/P2PCrypto";
import {
  P2PAction,
  P2PChunkSize,
  P2PMaxCount,
  P2PReachableSetCount,
  parsePeerAddress,
  type PeerTimes,
} from "@/node/service/peers/P2PRequest";
import { PeerBusyError, type PeerCalls } from "@/node/service/peers/PeerCalls";
import type { StoredChunks } from "@/node/service/peers/StoredChunks";
import { hasRoomFor } from "@/node/service/transfer/download/hasRoomFor";
import { DownloaderError } from "@/node/service/transfer/DownloaderError";
import type { Download } from "@/node/service/transfer/Download";

export type P2PDownloaderParts = {
  readonly calls: PeerCalls;
  readonly times: PeerTimes;
  /** The address that others reach this machine at. */
  readonly ownAddress: string;
  readonly storeIdMD5: string;
  readonly chunks: ChunkFiles;
  readonly storage: StoredChunks;
  readonly checksum: Pick<FsChecksum, "md5">;
  readonly getToken: () => Promise<string>;
  /** Machines that may have the file. */
  readonly getOwnerList: () => Promise<readonly string[]>;
  /** Counts how it goes. */
  readonly report: (itemname: string) => void;
  readonly onStart: () => void;
  readonly onProgress: (byteCount: number) => void;
};

type Outcome = "Success" | "Slow" | "Busy" | "Error";

const isOver = new Error("the download is over");

/**
 * Fetches one file in chunks, from colleagues' machines and from the company's storage at the same time. Nobody is believed: the file
 * counts only when its digest is right.
 */
export class P2PDownloader {
  /** Fails when the file can't be had in this way. */
  readonly ended: Promise<void>;
  private readonly log: Logger;
  private readonly stop = new AbortController();
  private readonly stopped = new Promise<never>((_resolve, reject) => {
    const { signal } = this.stop;
    signal.addEventListener("abort", () => reject(signal.reason as Error));
  });
  private readonly fetches = new Set<Promise<void>>();
  private token = "";
  /** Neither here nor on their way. */
  private freeIndexArray: number[] = [];
  /** They have the file. */
  private readonly downloadSource = new Set<string>();
  private idleSource: string[] = [];
  /** They are fetching it themselves, and have told of a chunk. */
  private readonly tmpDownloadSource = new Set<string>();
  private readonly downloadingAddress = new Set<string>();
  /** They have not given what they said they had, and are not asked again: each such chunk would cost as long as the first. */
  private readonly failedSource = new Set<string>();
  private downloadingCount = 0;
  private downloadingCARGON = false;
  private isStorageInDoubt = false;
  private onComplete = (): void => {};
  private reportedBytes = -1;
  private readonly fetchedBytes = { fromPeers: 0, fromStorage: 0 };

  constructor(
    readonly mission: Download,
    private readonly parts: P2PDownloaderParts,
  ) {
    this.log = new Logger(`node/service/p2p/P2PDownloader_${mission.name}`);
    this.stopped.catch(() => {});
    this.ended = this.download();
  }

  get isSuspended(): boolean {
    return this.stop.signal.reason === suspended;
  }

  /** What has come stays. Completes when nothing touches it any more. */
  async suspendP2PDownload(): Promise<void> {
    this.stop.abort(suspended);
    await this.ended.catch(() => {});
  }

  /** Who gave chunks, and may wait to hear of the end. */
  get sources(): ReadonlySet<string> {
    return new Set([...this.downloadSource, ...this.tmpDownloadSource]);
  }

  /** Whether what comes from there is to be heeded. */
  hasSourceAt(host: string): boolean {
    return [...this.sources].some((address) => parsePeerAddress(address)?.host === host);
  }

  /** A chunk for others, while the rest still comes. */
  findChunk(storeIdMD5: string, index: number): FileRange | undefined {
    return storeIdMD5 === this.parts.storeIdMD5 ? this.parts.chunks.find(index) : undefined;
  }

  /** Somebody else who fetches the file has this chunk now. */
  downloadSpecifyIndexFromAddress(index: number, address: string, storeId: string): void {
    if (this.stop.signal.aborted || storeId !== this.mission.storeId || address === this.parts.ownAddress) return;
    if (this.failedSource.has(address)) return;
    if (!this.sources.has(address)) {
      if (this.tmpDownloadSource.size >= P2PReachableSetCount) return; // who names more could keep all chunks from the others
      this.tmpDownloadSource.add(address);
    }
    const at = this.freeIndexArray.indexOf(index);
    if (at < 0 || this.downloadingAddress.has(address)) return;
    this.freeIndexArray.splice(at, 1);
    this.downloadingAddress.add(address);
    this.run(async () => {
      await this.downloadIndexFromAddress(index, address, P2PAction.TmpDownload);
      this.downloadingAddress.delete(address);
    });
  }

  /** Somebody else has the whole file now. */
  handleNotifyComplete(address: string): void {
    if (!this.tmpDownloadSource.delete(address)) return;
    this.run(async () => {
      if (!this.failedSource.has(address) && (await this.checkFile(address))) this.addSource(address);
    });
  }

  private async download(): Promise<void> {
    const { chunks, times, report, onStart } = this.parts;
    const { signal } = this.stop;
    let progress: NodeJS.Timeout | undefined;
    try {
      await Promise.race([this.initTask(), this.stopped]); // nobody who stops it waits for servers
      signal.throwIfAborted();
      onStart();
      report("file_operate_download_p");
      const begunAt = Date.now();
      progress = setInterval(() => this.updateProgress(), times.progressPeriod);
      const complete = new Promise<void>((resolve) => (this.onComplete = resolve));
      this.handleFinishIndex();
      await Promise.race([complete, this.stopped]);
      this.reportSpeed(Date.now() - begunAt);
      await this.handleDownloadFinish();
    } catch (error) {
      this.stop.abort(error);
      await Promise.all(this.fetches);
      if (signal.reason instanceof ChunkFileError) await chunks.remove();
      throw signal.reason;
    } finally {
      clearInterval(progress);
      this.stop.abort(isOver);
    }
  }

  /** A chunk that has to come again does not take it back. */
  private updateProgress(): void {
    const { chunks, storage, onProgress } = this.parts;
    const bytes = Math.min(this.mission.size, chunks.receivedBytes + storage.receivedBytes);
    if (bytes <= this.reportedBytes) return;
    this.reportedBytes = bytes;
    onProgress(bytes);
  }

  private async initTask(): Promise<void> {
    const { chunks, getToken, getOwnerList } = this.parts;
    await Promise.resolve(); // whoever starts it tells of that first
    this.freeIndexArray = await chunks.open();
    const { finishedBytes } = chunks;
    const { downloadTmpPath, finishedPath, size } = this.mission;
    const [fromServer, finished] = await Promise.all([downloadTmpPath, finishedPath].map(look));
    if ((fromServer?.size ?? 0) > finishedBytes || finished?.size === size)
      throw new Error("the way from the server is shorter: more of it lies here");
    if (!(await hasRoomFor(downloadTmpPath, size - finishedBytes))) throw new Error("the disk has no room for it");
    this.token = await getToken();
    await this.fetchReachableList(shuffle(await getOwnerList()));
    if (this.downloadSource.size === 0 && finishedBytes === 0) throw new Error("no colleague has it");
  }

  private async fetchReachableList(owners: readonly string[]): Promise<void> {
    const reachable = await this.parts.calls.scanIPAddressList(owners);
    const asked = reachable.slice(0, P2PReachableSetCount);
    const haveFile = await Promise.all(asked.map((address) => this.checkFile(address)));
    for (const address of asked.filter((_address, at) => haveFile[at])) this.addSource(address);
    this.log.info(`P2PDownloader begin download from ${this.downloadSource.size} src`);
  }

  /** Only who has the file's token can answer. */
  private async checkFile(address: string): Promise<boolean> {
    const challenge = createChallenge();
    const CheckKey = encryptKeyWithToken(challenge, this.token);
    const { fileItemRemoteId: FileId, storeId: StoreId } = this.mission;
    try {
      const question = { Action: P2PAction.CheckFile, CheckKey, FileId, StoreId };
      return (await this.parts.calls.post(address, question, this.stop.signal)).CheckKey === challenge;
    } catch (error) {
      this.log.info("CheckFile error: ", address, (error as Error).message);
      return false;
    }
  }

  private addSource(address: string): void {
    this.downloadSource.add(address);
    this.idleSource.push(address);
  }

  /**
   * Gives work to all who have none. Storage comes first, or the last chunk could go round among colleagues who stall; unless it has
   * just failed itself.
   */
  private handleFinishIndex(): void {
    if (this.parts.chunks.isComplete) return this.onComplete();
    if (!this.isStorageInDoubt) this.askStorage();
    while (this.downloadingCount < P2PMaxCount && this.freeIndexArray.length > 0) {
      const address = this.popIdleDownloadSource();
      if (address === undefined) break;
      this.run(() => this.downloadRandomIndexFromUser(address));
    }
    this.askStorage();
  }

  private askStorage(): void {
    if (!this.downloadingCARGON && this.freeIndexArray.length > 0) this.run(() => this.downloadRandomIndexFromCARGON());
  }

  /** Its end is waited for before anybody else may touch the files. */
  private run(fetch: () => Promise<void>): void {
    if (this.stop.signal.aborted) return;
    const running = fetch()
      .catch((error: unknown) => this.stop.abort(error))
      .then(() => {
        this.fetches.delete(running);
        if (!this.stop.signal.aborted) this.handleFinishIndex();
      });
    this.fetches.add(running);
  }

  private popIdleDownloadSource(): string | undefined {
    this.idleSource = this.idleSource.filter((address) => this.downloadSource.has(address));
    return this.idleSource.shift();
  }

  /** Colleagues who fetch the same file at the same time get different ones, which they can give each other. */
  private createRandomIndex(): number {
    return this.freeIndexArray.splice(Math.floor(Math.random() * this.freeIndexArray.length), 1)[0]!;
  }

  private async downloadRandomIndexFromUser(address: string): Promise<void> {
    this.downloadingCount++;
    const outcome = await this.downloadIndexFromAddress(this.createRandomIndex(), address, P2PAction.Download);
    this.downloadingCount--;
    if (outcome === "Success") this.idleSource.unshift(address);
    if (outcome === "Slow") this.idleSource.push(address);
    if (outcome === "Error") this.downloadSource.delete(address);
    if (outcome === "Busy") void this.recoverBusySource(address);
  }

  private async recoverBusySource(address: string): Promise<void> {
    const { signal } = this.stop;
    await delay(this.parts.times.P2PBusyRetryInterval, undefined, { signal, ref: false }).catch(() => {});
    if (signal.aborted) return;
    this.idleSource.push(address);
    this.handleFinishIndex();
  }

  private async downloadIndexFromAddress(index: number, address: string, Action: string): Promise<Outcome> {
    const { calls, chunks, ownAddress, storeIdMD5, times } = this.parts;
    const { fileItemRemoteId: FileId, storeId: StoreId } = this.mission;
    const begunAt = Date.now();
    try {
      const question = { Address: ownAddress, FileId, StoreId, StoreIdMD5: storeIdMD5, Index: index, Action, Encrypt: true };
      await chunks.write(index, decipher(await calls.fetchChunk(address, question, this.stop.signal), this.token));
    } catch (error) {
      this.freeIndexArray.push(index);
      if (error instanceof ChunkFileError) throw error;
      this.log.info("P2PDownloader downloadIndexFromAddress error:", (error as Error).message, address, index);
      if (error instanceof PeerBusyError) return "Busy";
      this.failedSource.add(address);
      return "Error";
    }
    this.fetchedBytes.fromPeers += chunks.sizeOf(index);
    void this.handleNotifyIndex(index);
    return Date.now() - begunAt > times.P2PSlowDownloadCostTime ? "Slow" : "Success";
  }

  private async downloadRandomIndexFromCARGON(): Promise<void> {
    const { chunks, storage } = this.parts;
    const index = this.createRandomIndex();
    const length = chunks.sizeOf(index);
    this.downloadingCARGON = true;
    try {
      await chunks.write(index, await storage.read(index * P2PChunkSize, length, this.stop.signal));
      this.isStorageInDoubt = false;
      this.fetchedBytes.fromStorage += length;
      void this.handleNotifyIndex(index);
    } catch (error) {
      this.isStorageInDoubt = true;
      this.freeIndexArray.push(index);
      this.checkDownloadStatus(error);
    } finally {
      this.downloadingCARGON = false;
    }
  }

  /** Colleagues can give what storage can't at the moment. What the server refuses to the member is not for them to give. */
  private checkDownloadStatus(error: unknown): void {
    this.log.info("P2PDownloader downloadIndexFromCARGON error:", (error as Error).message);
    const isRefused = error instanceof DownloaderError && (error.cgiErrorCode ?? 0) !== 0;
    if (isRefused || error instanceof ChunkFileError || this.downloadSource.size === 0) throw error;
  }

  /** Tells who gives chunks that this one can be had here, too. */
  private async handleNotifyIndex(Index: number): Promise<void> {
    const { calls, ownAddress } = this.parts;
    const { fileItemRemoteId: FileId, storeId: StoreId } = this.mission;
    const news = { Action: P2PAction.FinishIndex, Address: ownAddress, FileId, StoreId, Index };
    for (const sources of [this.downloadSource, this.tmpDownloadSource]) {
      for (const address of sources) {
        if (this.stop.signal.aborted) return;
        await calls.post(address, news, this.stop.signal).catch(() => this.stop.signal.aborted || sources.delete(address));
      }
    }
  }

  private reportSpeed(tookMs: number): void {
    const { fromPeers, fromStorage } = this.fetchedBytes;
    const speedOf = (bytes: number): string => (bytes / 1024 ** 2 / (Math.max(1, tookMs) / 1000)).toFixed(2);
    const speeds = { p: fromPeers + fromStorage, "p/lan": fromPeers, "p/basic": fromStorage };
    this.log.info("handleDownloadFinish", tookMs, this.fetchedBytes);
    for (const [name, bytes] of Object.entries(speeds))
      this.parts.report(`file_operate_download_speed_${name}##${speedOf(bytes)}`);
  }

  private async handleDownloadFinish(): Promise<void> {
    const { chunks, checksum, report, storage } = this.parts;
    await Promise.race([storage.confirm(this.stop.signal), this.stopped]);
    const path = await chunks.join();
    const digest = await Promise.race([checksum.md5(path), this.stopped]);
    if (!digest.success) throw new ChunkFileError("FsChecksum md5 fail");
    if (digest.checksum !== this.mission.fileInfoMD5.toLowerCase()) throw new ChunkFileError("somebody has given a wrong chunk");
    await chunks.finish();
    report("file_operate_download_p_success");
  }
}

const suspended = new Error("the member has paused it");

async function* decipher(content: AsyncIterable<Buffer>, token: string): AsyncGenerator<Buffer> {
  const pipe = createDecryptPipeWithToken(token);
  for await (const part of content) yield pipe.update(part);
}

function shuffle(addresses: readonly string[]): string[] {
  return addresses
    .map((address) => ({ address, place: Math.random() }))
    .toSorted((one, other) => one.place - other.place)
    .map(({ address }) => address);
}
