/*
 * Runs downloads from colleagues' machines, at most three at a time, and finds the chunks that
 * this machine gives to others. A mission is queued, started when there is a place, and reported
 * by events when it ends; each end starts the next. Asking the company comes first, as it switches
 * the whole exchange on and sets how files are laid out. Downloads and answers share one store of
 * tokens. When a finished file has been moved to its place, those who gave chunks are told.
 */
import { createHash } from "node:crypto";
import { MSG_MISSION } from "@/common/constants/transfers";
import { Events } from "@/common/events";
import { Logger } from "@/common/logsink";
import { OSUtils } from "@/common/OSUtils";
import { Vorlix_ReportAddrFunc } from "@/common/wire/files";
import { isKnownDigest } from "@/node/lib/isKnownDigest";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import type { FileUtils } from "@/node/service/disk/FileUtils";
import type { LocalCopies } from "@/node/service/copies/LocalCopies";
import { SparseFileHelper } from "@/node/service/disk/SparseFileHelper";
import { look } from "@/node/service/disk/Stats";
import { ChunkFiles, type FileRange } from "@/node/service/peers/ChunkFiles";
import { P2PAnswers } from "@/node/service/peers/P2PAnswers";
import { P2PDownloader } from "@/node/service/peers/P2PDownloader";
import type { P2PManager } from "@/node/service/peers/P2PManager";
import { P2PAction, P2PChunkSize, type P2PRequest, type PeerTimes } from "@/node/service/peers/P2PRequest";
import type { PeerCalls } from "@/node/service/peers/PeerCalls";
import { StoredChunks, type StorageParts } from "@/node/service/peers/StoredChunks";
import type { DownloadEvents, PeerEngine } from "@/node/service/transfer/engines";
import type { Download } from "@/node/service/transfer/Download";
import type { MissionManager } from "@/node/service/transfer/MissionManager";

/**
 * The signal lasts as long as the sign-in. Its abort runs what the server handed back when the
 * answers were set up.
 */
type P2PClientParts = {
  readonly manager: P2PManager;
  readonly calls: PeerCalls;
  readonly times: PeerTimes;
  readonly storage: StorageParts;
  readonly disk: Pick<FileUtils, "copyPath" | "ensureDownloadTempDir" | "checksum">;
  readonly copies: Pick<LocalCopies, "hasLocalChange">;
  readonly files: Pick<UserTables["files"], "getFileItemByRemoteFileId">;
  /** Whether the company wants it. */
  readonly getConfig: () => Promise<{ readonly p2p: boolean }>;
  readonly signal: AbortSignal;
  readonly report: (itemname: string) => void;
};

/**
 * A paused download still counts until it has let go of its files.
 */
const maxCurrentDownloadCount = 3;

/** The same on every machine: others ask by it for chunks of a version. */
const processStoreId = (storeId: string): string => createHash("md5").update(storeId).digest("hex");

/** Downloads large files from colleagues' machines, and gives them what this one has. Begins and ends with a sign-in. */
export class P2PClient extends Events<DownloadEvents & { Prepare: (mission: Download) => void }> implements PeerEngine {
  /** The disk takes files with gaps. */
  isSupportSparseFile = true;
  private readonly answers: P2PAnswers;
  /**
   * Shared by all callers while the question is under way and after it has succeeded. Undefined
   * means not asked yet, or failed.
   */
  private begun: Promise<void> | undefined;
  private readonly log = new Logger("node/service/p2p/P2PClient");
  /** Both by the key of the file's row: a copy for the member has the same file id as the file. */
  private readonly downloadQueue = new Map<number, Download>();
  /**
   * An entry stays until the run has ended, also after a pause, so two runs never write the same
   * files.
   */
  private readonly tasks = new Map<number, P2PDownloader>();
  /**
   * Promises and not strings, so that chunks asked for at the same time share one question to the
   * server.
   */
  private readonly mapOfFileIdAndToekn = new Map<string, Promise<string>>();
  /** Until the file is in its place. */
  private readonly mapOfFileIdAndDownloadSrcSet = new Map<string, ReadonlySet<string>>();

  constructor(private readonly parts: P2PClientParts) {
    super();
    this.answers = new P2PAnswers({
      post: (address, message) => parts.calls.post(address, message),
      getTokenWithFileId: (fileId) => this.getTokenWithFileId(fileId),
      findInCopy: (fileId, storeId, index) => this.findInCopy(fileId, storeId, index),
      findInDownload: (fileId, storeIdMD5, index) => this.findInDownload(fileId, storeIdMD5, index),
      handleReceiveNotifyIndex: (request) => this.handleReceiveNotifyIndex(request),
      handleReceiveNotifyComplete: (request) => this.handleReceiveNotifyComplete(request),
    });
  }

  /** Fails when the company can't be asked; the next call tries again. */
  begin(): Promise<void> {
    this.begun ??= this.askCompany().catch((error: unknown) => {
      this.begun = undefined;
      throw error;
    });
    return this.begun;
  }

  /** Whether large files come from colleagues' machines now. */
  readonly shouldP2PDownload = (): boolean => {
    // Answers at once from what is known now. The first call may say no while the question is
    // still under way, and a later one yes.
    const { manager } = this.parts;
    this.begin().catch((error: unknown) => this.log.warn("the company's setting is not known:", error));
    return manager.isOn && manager.server.serverAddress !== "";
  };

  private async askCompany(): Promise<void> {
    const { manager, disk, getConfig, signal } = this.parts;
    // The address of the server is needed below and in every download.
    await manager.server.started;
    // This counts as success: the promise is kept, and the company is not asked again.
    if (!(await getConfig()).p2p) return;
    const folder = await disk.ensureDownloadTempDir();
    this.isSupportSparseFile = OSUtils.isWindows() || (await SparseFileHelper.ensureSupportSparseFile(folder));
    signal.throwIfAborted(); // the next member answers by now
    // Nothing is awaited between the check above and the listener below. An abort in between would
    // go unheard, since a signal does not fire again for late listeners.
    manager.isOn = true;
    signal.addEventListener("abort", manager.server.answerWith(this.answers));
    // Last, because colleagues who learn the address may ask at once, and the answers must be in
    // place by then.
    await manager.reportAddr({ func: Vorlix_ReportAddrFunc.kReportAddr });
  }

  /** Colleagues get the whole file here only once it is in its place. */
  initListener(missions: Pick<MissionManager, "on">): void {
    missions.on(MSG_MISSION.FILE_MOVED, (mission) => void this.tellComplete(mission));
  }

  createDownloadTaskWithMissionItem(mission: Download): void {
    const { fileItemId, fileInfoMD5 } = mission;
    if (!isKnownDigest(fileInfoMD5)) return this.emit("Error", mission, new Error("nobody would notice a wrong chunk"));
    const task = this.tasks.get(fileItemId);
    // A second call for a running download changes nothing. After a pause the mission waits here
    // until the earlier run is over.
    if (!task || task.isSuspended) this.downloadQueue.set(fileItemId, mission);
    return this._tryNextMission();
  }

  async suspendDownloadWithMissionItem({ fileItemId }: Download): Promise<void> {
    // Has to come first: the end of the run below looks through the queue and would start the
    // mission again.
    this.downloadQueue.delete(fileItemId);
    await this.tasks.get(fileItemId)?.suspendP2PDownload();
  }

  private _tryNextMission(): void {
    // Taking entries out of a Map while going through it is allowed. Each start enters its task
    // before its first await, so the size is right in the next round: with two running and three
    // waiting, one starts and the rest stay.
    for (const [id, mission] of this.downloadQueue) {
      if (this.tasks.size >= maxCurrentDownloadCount) return;
      if (this.tasks.has(id)) continue; // the run before has not let go of the files yet
      this.downloadQueue.delete(id);
      void this.carryOut(id, mission);
    }
  }

  private async carryOut(id: number, mission: Download): Promise<void> {
    const task = this.createDownloader(mission);
    this.tasks.set(id, task);
    let failure: Error | undefined;
    try {
      // The downloader exists already but opens no files until this code has run on to its await,
      // so listeners can still get things ready.
      this.emit("Prepare", mission);
      await task.ended;
    } catch (error) {
      failure = error as Error;
    }
    // Before the events, so that a listener who asks for the same file again finds the place free.
    this.tasks.delete(id);
    try {
      // A pause also makes the run fail, but whoever asked for it needs no error.
      if (failure && !task.isSuspended) this.emit("Error", mission, failure);
      if (!failure) {
        // Kept before the event, as the move that follows the end of a download needs the
        // addresses to tell.
        this.mapOfFileIdAndDownloadSrcSet.set(mission.fileItemRemoteId, task.sources);
        this.emit("Complete", mission);
      }
    } catch (error) {
      this.log.error("the end of a download was not taken well:", error);
    }
    this._tryNextMission();
  }

  private createDownloader(mission: Download): P2PDownloader {
    const { manager, calls, times, disk, storage, report } = this.parts;
    const { fileItemRemoteId: fileId, storeId } = mission;
    return new P2PDownloader(mission, {
      calls,
      times,
      report,
      ownAddress: manager.server.serverAddress,
      storeIdMD5: processStoreId(storeId),
      chunks: new ChunkFiles(mission, this.isSupportSparseFile),
      storage: new StoredChunks(storage, mission),
      checksum: disk.checksum,
      // Goes through the shared store, so a file that is being fetched and given at once costs one
      // question.
      getToken: () => this.getTokenWithFileId(fileId),
      getOwnerList: () => manager.getOwnerList(fileId),
      onStart: () => this.emit("Start", mission),
      onProgress: (byteCount) => this.emit("Download", mission, byteCount),
    });
  }

  private getTokenWithFileId(fileId: string): Promise<string> {
    const known = this.mapOfFileIdAndToekn.get(fileId);
    if (known) return known;
    const token = this.parts.manager.getTokenByFileId(fileId);
    // Entered before it settles, or calls in the meantime would each ask. A failure takes it out
    // again; the caller still gets the rejection, as the catch hangs on a branch of its own.
    this.mapOfFileIdAndToekn.set(fileId, token);
    token.catch(() => this.mapOfFileIdAndToekn.delete(fileId));
    return token;
  }

  /** Of what the member has, only what is still that version of the server's file. */
  private async findInCopy(fileId: string, storeId: string, index: number): Promise<FileRange | undefined> {
    const { files, disk, copies } = this.parts;
    // Without both ids there is nothing to compare, and the table is not asked.
    const row = fileId === "" || storeId === "" ? undefined : await files.getFileItemByRemoteFileId(fileId);
    // An empty path stands for no row or another version, and ends the search below.
    const path = row?.baseStoreId === storeId ? disk.copyPath(row) : "";
    const found = path === "" ? undefined : await look(path);
    if (!row || !found?.isFile() || (await copies.hasLocalChange(row))) return undefined;
    const start = index * P2PChunkSize;
    // The last chunk is shorter. Were a chunk 4 bytes and the file 10, index 2 would give start 8
    // and length 2, while index 3 would give length -2 and so nothing. An empty file has no chunk
    // at all.
    const length = Math.min(P2PChunkSize, found.size - start);
    // A negative index needs its own check: its start lies before the file, yet its length comes
    // out positive.
    return index >= 0 && length > 0 ? { path, start, length } : undefined;
  }

  private findInDownload(fileId: string, storeIdMD5: string, index: number): FileRange | undefined {
    // Several rows can have the same remote id, so more than one run may be asked; the first that
    // has the chunk gives it.
    for (const task of this.tasksOf(fileId)) {
      const chunk = task.findChunk(storeIdMD5, index);
      if (chunk) return chunk;
    }
    return undefined;
  }

  private tasksOf(fileId: string): P2PDownloader[] {
    return [...this.tasks.values()].filter(({ mission }) => mission.fileItemRemoteId === fileId);
  }

  private handleReceiveNotifyIndex(request: P2PRequest): void {
    // The host is the colleague who passes the news on, and must be a source of that download. The
    // address in the message names the machine that has the chunk.
    const { host, index } = request;
    for (const task of this.tasksOf(request.valueForKey("FileId")))
      if (task.hasSourceAt(host))
        task.downloadSpecifyIndexFromAddress(index, request.valueForKey("Address"), request.valueForKey("StoreId"));
  }

  /**
   * The named address counts as having the whole file only after it has answered a challenge of
   * its own.
   */
  private handleReceiveNotifyComplete(request: P2PRequest): void {
    for (const task of this.tasksOf(request.valueForKey("FileId")))
      if (task.hasSourceAt(request.host)) task.handleNotifyComplete(request.valueForKey("Address"));
  }

  private async tellComplete({ fileItemRemoteId: FileId }: Download): Promise<void> {
    // Empty when the file came some other way; then nobody is told.
    const sources = this.mapOfFileIdAndDownloadSrcSet.get(FileId) ?? [];
    this.mapOfFileIdAndDownloadSrcSet.delete(FileId);
    const { calls, manager } = this.parts;
    const message = { Action: P2PAction.Complete, Address: manager.server.serverAddress, FileId };
    // One after the other, and a colleague who can't be reached does not keep the rest from
    // hearing. Each strikes this address from its list and tells the others.
    for (const address of sources) await calls.post(address, message).catch(() => {});
  }
}
