import { setImmediate } from "node:timers/promises";
import { TransformSubState, VersionState } from "@/common/constants/fileItem";
import { DownloadError, UploadError } from "@/common/constants/MissionErrorCode";
import { MSG_MISSION } from "@/common/constants/transfers";
import type { WindowMessage } from "@/common/constants/windowMessages";
import type { ServiceOf } from "@/common/contract/calls";
import type { MissionOptions, MissionRecord } from "@/common/contract/missionManager";
import type { SseMessage } from "@/common/contract/sseMessages";
import { Events } from "@/common/events";
import { Logger } from "@/common/logsink";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { isFinishedCopy } from "@/node/model/db_model/user_domain_model/fileRules";
import { inChunks } from "@/common/utils/inChunks";
import { Vldiskfilecomm_EntryType, Vldiskfilecomm_ObjectStatus } from "@/common/wire/files";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import { toList, type OneOrMore } from "@/node/model/db_model/user_domain_model/TableController";
import { TransferColumns } from "@/node/model/db_model/user_domain_model/TransferColumns";
import type { FileUtils } from "@/node/service/disk/FileUtils";
import type { SignIn } from "@/node/service/login/SignIn";
import { isWithheld } from "@/node/service/transfer/download/AddressRequest";
import type { TransferFailure } from "@/node/service/transfer/engines";
import { FolderDownload, type FolderLists } from "@/node/service/transfer/FolderDownload";
import { MissionEngines, type EngineNews, type EngineParts } from "@/node/service/transfer/MissionEngines";
import type { MissionEvents } from "@/node/service/transfer/missionEvents";
import { Download } from "@/node/service/transfer/Download";
import { readMission, type MissionItem } from "@/node/service/transfer/MissionItem";
import type { EarlyEnd } from "@/node/service/transfer/Transfer";
import { Upload } from "@/node/service/transfer/Upload";
import { MissionNews } from "@/node/service/transfer/MissionNews";
import type { MissionRepair } from "@/node/service/transfer/MissionRepair";
import type { MissionRows, UploadSource } from "@/node/service/transfer/MissionRows";
import { SaveAs, type SaveAsFollower, type SaveAsParts } from "@/node/service/transfer/SaveAs";
import { isAtWork, readState, type TransferState } from "@/node/service/transfer/TransferState";

const { ADD, CANCEL, COMPLETE, CONFLICT, DELETE, ERROR, PEND, REFUSED, SIGNING, START, STOP, SYNCED, SYNCING } = MSG_MISSION;
const { Synced_LocalChanged, Synced_UpToDate, Not_Synced_Upload } = VersionState;
const { kEntryDir } = Vldiskfilecomm_EntryType;
const { kObjectDeleted } = Vldiskfilecomm_ObjectStatus;
const { UploadCancel, DownloadFail, UploadFail } = TransformSubState;

/** A first sync has 100,000, and pages are answered in between. */
const missionsPerTurn = 1000;
/** A member who chooses or saves so many together waits for each of them. */
const mostSingle = 10;

type TransferRow = Pick<FileItem, "local_id" | "file_type" | "transformSubState">;

export type MissionParts = EngineParts & {
  readonly signIn: Pick<SignIn, "corpId" | "tables">;
  readonly disk: SaveAsParts["disk"] & Pick<FileUtils, "localPath">;
  readonly rows: MissionRows;
  readonly repair: Pick<MissionRepair, "repair9007DownloadFail" | "deleteAllFinishedSaveAsFileItem">;
  readonly lists: FolderLists;
  readonly isInDrive: (path: string) => boolean;
  /** Tells every window. */
  readonly broadcast: (...message: WindowMessage) => unknown;
  readonly tellPages: (message: SseMessage) => void;
};

/** Owns every upload and download of a sign-in. */
export class MissionManager extends Events<MissionEvents> implements ServiceOf<"MissionManager"> {
  private readonly log = new Logger("node/service/MissionManager");
  private readonly missionItems = new Map<number, MissionItem>();
  private setupMissionPromise?: Promise<void>;
  private resetting?: Promise<void>;

  private readonly files: UserTables["files"];
  private readonly columns: TransferColumns;
  private readonly news: MissionNews;
  private readonly engines: MissionEngines;
  private readonly folders: FolderDownload;
  private readonly copies: SaveAs;

  constructor(private readonly parts: MissionParts) {
    super();
    const { tables } = parts.signIn;
    this.files = tables.files;
    this.columns = new TransferColumns(tables.files);
    this.news = new MissionNews(parts.broadcast, (place) => parts.disk.localPath(place));
    this.folders = new FolderDownload(this, tables, parts.lists, parts.tellPages);
    this.copies = new SaveAs({ ...parts, tables }, this);
    this.engines = new MissionEngines(parts, this.told);
  }

  // What members and the sync drive ask for

  async add(chosen: OneOrMore<number>, options: MissionOptions = {}, label = ""): Promise<readonly number[]> {
    if (toList(chosen).length === 0) return [];
    this.log.info("add", label, toList(chosen).length, options);
    const readAt = performance.now();
    const isDownload = (options.syncType ?? 0) === 0;
    const found = await this.files.getFileItemById(toList(chosen));
    const asked = isDownload ? await this.findPlaces(found) : found;
    if (asked.length === 0) {
      this.log.warn("no file to add a mission for", chosen);
      return [];
    }
    const rows = new Map<number, FileItem>();
    const inFolders = new Set<FileItem>();
    for (const folder of asked.filter((row) => row.isDirectory())) {
      for (const file of await this.listFolder(folder, isDownload, options.isAutoSync ?? false)) {
        rows.set(file.local_id!, file);
        inFolders.add(file);
      }
    }
    for (const row of asked) if (!row.isDirectory() && !row.isLettrioType()) rows.set(row.local_id!, row);
    await this.setupMissions();
    // What is coming already goes on: its parts would be gone.
    const coming = [...inFolders].filter((row) => isDownload && this.isComing(row)).map(({ local_id = 0 }) => local_id);
    for (const id of coming) rows.delete(id);
    const hasBegunAnew = await this.makeWayFor([...rows.keys()]);

    const missions: MissionItem[] = [];
    for (const row of rows.values()) {
      if (missions.length % missionsPerTurn === missionsPerTurn - 1) await setImmediate();
      if (isDownload && row.store_id === "") {
        this.log.warn(`found a empty storeid, cancel this download mission ${row.name}`);
        continue;
      }
      const mission = isDownload ? new Download(row) : new Upload(row);
      const isFromStart = hasBegunAnew.has(mission.fileItemId);
      if (mission.isDownload()) mission.want(options, isFromStart);
      else mission.want(label === "Client", inFolders.has(row), isFromStart);
      missions.push(mission);
    }
    const ids = missions.map(({ fileItemId }) => fileItemId);
    const outdated: MissionItem[] = [];
    // Somebody else may have begun them meanwhile.
    await this.inHand(ids, "cancelled", () => {
      for (const mission of missions) {
        const last = this.missionItems.get(mission.fileItemId);
        if (mission.isUpload() && last && last.endedAt > readAt) {
          // The row was read before it told of that.
          if (last.isUploadSuccess()) mission.becomeVersionOf(last);
          // The server's newer version came to the file's place: else that would go up beside itself.
          if (last.isDownloadSuccess()) mission.replaceVersion(last.storeId);
        }
        const isOther = !isDownload || last?.storeId !== mission.storeId;
        if (last?.isDownload() && last.hasEndedEarly() && isOther) outdated.push(last);
        this.missionItems.set(mission.fileItemId, mission);
      }
    });
    await this.removeParts(outdated);
    if (missions.length > 0) {
      this.emit(ADD, missions);
      const shown = missions.filter(({ roomId }) => !isOfReports(roomId));
      if (shown.length > 0) this.news.tell(ADD, shown);
    }
    return [...ids, ...coming];
  }

  /** Those that are under way, or done, are left alone. */
  async start(ids: OneOrMore<number>, label = ""): Promise<void> {
    // Pages hand on what they have.
    if ((ids as unknown) === undefined || ids === null) throw new Error("start id should not be null or undefined");
    const wanted = toList(ids);
    if (wanted.length === 0) return this.log.warn("nothing to start", label);
    await this.setupMissions();
    const waiting = await this.renewReplaced(wanted);
    if (this.find(wanted).length === 0)
      throw new Error(`missionManager should call .add() method first ${wanted.slice(0, 10).join()}`);
    const missions = await this.inHand(wanted, undefined, (found) => {
      const idle = found.filter(
        (mission) =>
          !waiting.has(mission) && !this.engines.has(mission) && !mission.isDownloadSuccess() && !mission.isUploadSuccess(),
      );
      for (const mission of idle) this.engines.take(mission, idle.length > mostSingle);
      return idle;
    });
    if (missions.length === 0) return;
    this.log.info("start", label, missions.length);
    this.emitMessage(PEND, missions);
    for (const some of inChunks(missions, missionsPerTurn)) {
      for (const mission of some) this.engines.begin(mission);
      if (some.length === missionsPerTurn) await setImmediate();
    }
  }

  async stop(ids: OneOrMore<number>, silent = false): Promise<void> {
    await this.setupMissions();
    await this.inHand(toList(ids), "paused", (missions) => {
      if (!silent && missions.length > 0) this.emitMessage(STOP, missions);
    });
  }

  /** What is done stays done. */
  async cancel(ids: OneOrMore<number>, internal = false): Promise<void> {
    await this.setupMissions();
    const wanted = internal ? toList(ids) : await this.withFilesInFolders(toList(ids));
    await this.inHand(wanted, "paused", async (missions) => {
      const parts: MissionItem[] = [];
      for (const mission of missions) {
        if (mission.isDownloadSuccess() || mission.isUploadSuccess()) continue;
        if (mission.isDownload()) parts.push(mission);
        mission.cancel();
      }
      await this.removeParts(parts);
      if (!internal && missions.length > 0) this.emitMessage(CANCEL, missions);
    });
  }

  /**
   * With `deleteWithoutSave` the caller has brought the rows in order. What the member has cancelled in the drive folder still lies there:
   * the rows go on telling that the server lacks it.
   */
  async del(ids: OneOrMore<number>, deleteWithoutSave = false): Promise<void> {
    if (toList(ids).length === 0) return;
    await this.setupMissions();
    const wanted = await this.withFilesInFolders(toList(ids));
    await this.inHand(wanted, "cancelled", async (missions) => {
      await this.removeParts(missions.filter((mission) => mission.isDownload() && !mission.isDownloadSuccess()));
      const left = new Set(deleteWithoutSave ? [] : await this.findUnsent(missions));
      for (const mission of missions) {
        mission.forget(left.has(mission), deleteWithoutSave);
        this.missionItems.delete(mission.fileItemId);
      }
      if (missions.length > 0) this.emitMessage(DELETE, missions);
    });
    await this.parts.rows.settle(); // a list that is read now lacks the placeholders
  }

  downloadDir(
    folderIds: OneOrMore<number>,
    options: MissionOptions = {},
    label = "",
    added: (ids: readonly number[]) => void = () => {},
  ): Promise<void> {
    return this.folders.run(toList(folderIds), { options, label, added });
  }

  saveAs(fileId: string | number, folderPath: string, follower?: SaveAsFollower): Promise<void> {
    return this.copies.run(fileId, folderPath, follower);
  }

  async getMissions(): Promise<readonly MissionRecord[]> {
    await this.setupMissions();
    return Array.from(this.missionItems.values(), this.news.describe);
  }

  // What other services need

  /** Sends the files of these rows up. Rows that are gone by now are left out. `label` says who asks. */
  upload(rows: readonly FileItem[], label: string): Promise<void> {
    return this.bring(rows, { syncType: 1 }, label);
  }

  /** The same for those that are to come down. */
  download(rows: readonly FileItem[], label: string): Promise<void> {
    return this.bring(rows, { syncType: 0 }, label);
  }

  /** Says where the files lie that are to go up for these rows. They begin with the next `upload`. */
  noteSources(sources: readonly UploadSource[]): Promise<void> {
    return this.parts.rows.saveSources(sources);
  }

  /** Nothing of their transfers is left. What has changed of the rows' version states is stored in the same moment. */
  forget(rows: readonly FileItem[]): Promise<void> {
    return this.parts.rows.forget(rows);
  }

  /** Tells the service and the windows. */
  emitMessage<Name extends Exclude<keyof MissionEvents, typeof ERROR | typeof REFUSED | typeof START>>(
    name: Name,
    ...args: Parameters<MissionEvents[Name]>
  ): void {
    this.emit(name, ...args);
    if (name === CONFLICT) {
      const [other, own, mission] = args as Parameters<MissionEvents[typeof CONFLICT]>;
      this.parts.broadcast(CONFLICT, conflictFile(other), conflictFile(own), mission && this.news.describe(mission));
    } else this.news.tell(name as typeof COMPLETE, args[0] as readonly MissionItem[]);
  }

  /** The engine was done, but the file did not get to its place. */
  setMissionItemError(mission: MissionItem, errorCode: number): void {
    const { fileItemId: id } = mission;
    if (this.missionItems.get(id) !== mission) return this.log.warn("no mission to fail", id);
    mission.end("failed");
    this.fail(mission, Object.assign(new Error(`setMissionErrorCode ${errorCode}`), { errorCode }));
  }

  /** The server calls the file otherwise now. */
  updateMissionName(id: number, name: string): void {
    this.missionItems.get(id)?.rename(name);
  }

  /**
   * How the transfer of a file stands: the one answer for whoever acts on that. Rows tell the same, but later, and of what none carries out
   * they may still say that it runs. A folder's mark tells of what is below it.
   */
  stateOf({ local_id: id = 0, file_type, transformSubState }: TransferRow): TransferState {
    const known = this.missionItems.get(id)?.state;
    if (known) return known;
    const stored = readState(transformSubState);
    return isAtWork(stored) && file_type !== kEntryDir ? { step: "none" } : stored;
  }

  /** The server has made the file of a new upload, whether or not it has said so to the upload. */
  noteFile(id: number, fileId: string): void {
    this.missionItems.get(id)?.noteFile(fileId);
  }

  /** Files were deleted on the server: nobody goes on with what has come of them. A retry still tells why it can't. Never fails. */
  async dropLostParts(): Promise<void> {
    try {
      const ended = [...this.missionItems.values()].filter((mission) => mission.isDownload() && mission.hasEndedEarly());
      const rows = await this.files.getFileItemById(ended.map(({ fileItemId }) => fileItemId));
      const there = new Set(rows.filter((row) => row.file_status !== kObjectDeleted).map(({ local_id }) => local_id));
      await this.removeParts(ended.filter(({ fileItemId }) => !there.has(fileItemId)));
    } catch (error) {
      this.log.warn("parts of deleted files are left", error);
    }
  }

  /** Once, until the next reset. After a failure the next call tries again. */
  setupMissions(): Promise<void> {
    if (this.setupMissionPromise) return this.setupMissionPromise;
    const setup = this.setup().catch((error: unknown) => {
      this.log.error("setupMissions error", error);
      if (this.setupMissionPromise === setup) this.setupMissionPromise = undefined;
      throw error;
    });
    this.setupMissionPromise = setup;
    return setup;
  }

  /** Completes when the ends of all transfers are noted whose files have come to their places by now. */
  async noteArrivals(): Promise<void> {
    const arriving = [...this.missionItems.values()].filter((mission) => mission.isArriving || mission.endedAt > 0);
    await Promise.all(arriving.flatMap(({ unStoppablePromise }) => unStoppablePromise ?? []));
  }

  /** On a full disk the rows of some have not heard that they ended, and nobody would begin these again. Fails while the disk does. */
  async storeEnded(): Promise<void> {
    await this.parts.rows.settle();
    const ended = [...this.missionItems.values()].filter((mission) => mission.hasEndedEarly());
    // The drive folder in which the copies of some lie may just have come back.
    const here: Download[] = [];
    for (const row of await this.files.getFileItemById(ended.map(({ fileItemId }) => fileItemId))) {
      const mission = this.missionItems.get(row.local_id!);
      if (mission?.isDownload() && mission.hasCopy(row)) here.push(mission);
    }
    await this.parts.tempFiles.remove(here);
    for (const mission of here) mission.noteCopy();
    const untold = (await this.files.getTransfersUnderWay()).filter((row) => !isAtWork(this.stateOf(row)));
    const missions = this.find(untold.map(({ local_id = 0 }) => local_id));
    await this.parts.rows.saveNow([...here, ...missions.filter((mission) => mission.hasEndedEarly())]);
    await this.parts.rows.saveEnd(missions.filter((mission) => !mission.hasEndedEarly()));
    // The others were deleted, and their files may have to go up or come down all the same.
    const lost = untold.filter((row) => !this.missionItems.has(row.local_id!));
    for (const row of lost) row.updateTransformStateAndTransformSubState(null, row.isUploadingFile() ? UploadFail : DownloadFail);
    await this.columns.fastUpdateFileItemState(lost);
  }

  /** Completes when no transfer touches the drive folder or the store any more. Their rows show them as failed. */
  tryToStopAllMissionsAndReset(): Promise<void> {
    // At once: a set-up that begins from now on waits for this, and must not be waited for.
    const earlier = [this.resetting, this.setupMissionPromise].flatMap((task) => task ?? []);
    this.setupMissionPromise = undefined;
    const resetting = (async () => {
      await Promise.allSettled(earlier);
      await this.reset();
    })().finally(() => {
      if (this.resetting === resetting) this.resetting = undefined;
    });
    this.resetting = resetting;
    return resetting;
  }

  private async bring(rows: readonly FileItem[], options: MissionOptions, label: string): Promise<void> {
    const ids = rows.map(({ local_id = 0 }) => local_id);
    const added = await this.add(ids, options, label);
    if (added.length > 0) await this.start(added, label);
  }

  private async setup(): Promise<void> {
    const { signIn, repair, tempFiles, rows } = this.parts;
    await this.resetting?.catch(() => {});
    // Nothing runs yet: what rows call running ended with an earlier run of the program.
    await this.columns.fastResetAllFileItemTransiformSubState("MissionManager:setupMissions");
    await repair.repair9007DownloadFail();
    void repair.deleteAllFinishedSaveAsFileItem();
    const lost: MissionItem[] = [];
    for (const row of await this.files.getSyncingFileItems(signIn.corpId)) {
      const hasBegun = this.missionItems.has(row.local_id!); // by somebody who was at it during the last reset
      const isBeingRemoved = isFinishedCopy.holds(row);
      if (isBeingRemoved || isOfReports(row.space_id) || hasBegun) continue;
      if (this.missionItems.size % missionsPerTurn === missionsPerTurn - 1) await setImmediate();
      const mission = readMission(row);
      this.missionItems.set(mission.fileItemId, mission);
      if (mission.isUploadingMission()) lost.push(mission);
      if (!mission.isDownload() || !mission.hasCopy(row)) continue;
      mission.noteCopy(); // the program ended before the row said so
      rows.save([mission]);
    }
    try {
      await tempFiles.removeUnlessWanted((id) => this.missionItems.get(id));
    } catch (error) {
      this.log.warn("parts of downloads are left", error);
    }
    if (lost.length > 0) void this.startLost(lost);
  }

  /** The repair has found out that they are uploads, and nobody else would begin them. */
  private async startLost(missions: readonly MissionItem[]): Promise<void> {
    await setImmediate(); // the set-up is done by then
    try {
      await this.start(
        missions.map(({ fileItemId }) => fileItemId),
        "MissionRepair",
      );
    } catch (error) {
      this.log.warn("repaired uploads do not begin", error);
    }
  }

  private async reset(): Promise<void> {
    // Again for what somebody was just adding. Whoever waits to begin one finds it gone.
    while (this.missionItems.size > 0)
      await this.inHand([...this.missionItems.keys()], "failed", (missions) => {
        for (const { fileItemId } of missions) this.missionItems.delete(fileItemId);
      });
    void this.news.flush(); // in the store of the next sign-in other files have these ids
    await this.parts.rows.settle();
    await this.columns.fastResetAllFileItemTransiformSubState("MissionManager:tryToStopAllMissionsAndReset");
  }

  /**
   * The server gives only the newest version. Of downloads that had come too late for theirs, the rows may know that by now. Answers copies
   * for the member that stay as they are, for they could be of an old version.
   */
  private async renewReplaced(ids: readonly number[]): Promise<ReadonlySet<MissionItem>> {
    const { GET_URL_FAIL } = DownloadError;
    const downloads = this.find(ids).filter((mission) => mission.isDownload());
    const hasBrokenOff = ({ state: { step } }: MissionItem): boolean => step === "failed" || step === "stopped";
    const copies = downloads.filter((mission) => mission.isSaveAsMission && hasBrokenOff(mission));
    const areClear = copies.length === 0 || (await this.copies.renew(copies.map(({ fileItemId }) => fileItemId)));
    const waiting = new Set(areClear ? [] : copies);
    const refused = downloads.filter(
      (mission) => mission.isDownloadFail() && !mission.isSaveAsMission && mission.transmitErrorCode === GET_URL_FAIL,
    );
    if (refused.length === 0) return waiting;
    const rows = await this.files.getFileItemById(refused.map(({ fileItemId }) => fileItemId));
    const current = new Map(rows.map((row) => [row.local_id, row.store_id]));
    for (const { fileItemId: id, storeId, isBulk, ...mission } of refused) {
      if ((current.get(id) ?? storeId) === storeId) continue;
      const { autoOpenAfterDownload: openAfterDownload, autoQuickLookAfterDownload: quickLookAfterDownload } = mission;
      await this.add(id, { isBulk, openAfterDownload, quickLookAfterDownload }, "replaced");
    }
    return waiting;
  }

  private find(ids: readonly number[]): MissionItem[] {
    return [...new Set(ids)].flatMap((id) => this.missionItems.get(id) ?? []);
  }

  /**
   * Acts on the missions when nobody else does, and keeps others from them until it is done. With `ended`, those under way are taken
   * from the engines before, and are in that state then.
   */
  private async inHand<Result>(
    ids: readonly number[],
    ended: EarlyEnd | undefined,
    act: (missions: readonly MissionItem[]) => Result | Promise<Result>,
  ): Promise<Result> {
    for (;;) {
      const missions = this.find(ids); // anew each time: others may stand for the files by now
      const others = missions.flatMap(({ unStoppablePromise }) => unStoppablePromise ?? []);
      const running = ended ? missions.filter((mission) => !mission.unStoppablePromise && mission.isUnderWay()) : [];
      if (others.length + running.length === 0) return this.hold(missions, () => act(missions));
      for (const some of inChunks(running, missionsPerTurn))
        await this.hold(some, () => Promise.all(some.map((mission) => this.engines.takeBack(mission, ended!))));
      if (ended) for (const mission of missions) if (mission.isDownload()) mission.stopWaiting();
      await Promise.all(others);
    }
  }

  private async hold<Result>(missions: readonly MissionItem[], act: () => Result | Promise<Result>): Promise<Result> {
    for (const mission of missions) mission.beginUnstoppable();
    try {
      const result = act();
      // What is done at once is over at once: a file that arrived meanwhile would be let go of, too.
      return result instanceof Promise ? await (result as Promise<Result>) : result;
    } finally {
      for (const mission of missions) mission.unStoppablePromiseResolve();
    }
  }

  private async withFilesInFolders(ids: readonly number[]): Promise<readonly number[]> {
    const all = new Set(ids);
    for (const folder of await this.files.getFoldersByLocalIds(ids))
      for (const { local_id } of await this.files.getFieldsOfFilesInside(["local_id"], folder)) all.add(local_id!);
    return [...all];
  }

  /** Of a file without one the download fails in the end, and says so. */
  private async findPlaces(rows: readonly FileItem[]): Promise<readonly FileItem[]> {
    try {
      return await this.parts.lists.findPlaces(rows);
    } catch (error) {
      this.log.warn("where some files belong is not known", error);
      return rows;
    }
  }

  private async listFolder(folder: FileItem, isDownload: boolean, isAutoSync: boolean): Promise<FileItem[]> {
    const isUnwanted = ({ syncFlag }: FileItem): boolean => isAutoSync && syncFlag === FileItem.SyncFlag.NotSync;
    if (isUnwanted(folder)) return [];
    const files = await this.files.getFilesInsideCertainFolderRecursively(folder);
    if (!isDownload) return files;
    return files.filter(
      (file) =>
        file.versionState !== Synced_UpToDate &&
        file.versionState !== Not_Synced_Upload &&
        file.versionState !== Synced_LocalChanged && // an edit that has not gone up
        file.transformSubState !== TransformSubState.UploadFail &&
        file.store_id !== "" &&
        !isUnwanted(file),
    );
  }

  private isComing({ local_id = 0, store_id }: FileItem): boolean {
    const mission = this.missionItems.get(local_id);
    return mission?.isDownload() === true && mission.isUnderWay() && mission.storeId === store_id;
  }

  /** Cancels what is under way for the files, and answers which they were. */
  private async makeWayFor(ids: readonly number[]): Promise<ReadonlySet<number>> {
    const inTheWay = await this.inHand(ids, undefined, (missions) =>
      missions.filter(
        (mission) =>
          mission.isUnderWay() ||
          (mission.isDownloadFail() && mission.transmitErrorCode === DownloadError.DOWNLOAD_DONE_SIZE_ILLEGAL),
      ),
    );
    const found = inTheWay.map(({ fileItemId }) => fileItemId);
    if (found.length > 0) await this.cancel(found);
    return new Set(found);
  }

  private async findUnsent(missions: readonly MissionItem[]): Promise<readonly MissionItem[]> {
    const { isInDrive, disk } = this.parts;
    const uploads = missions.filter((mission) => mission.isUpload());
    const stopped = uploads.filter((one) => one.transformSubState === UploadCancel && isInDrive(one.uploadFilePath));
    const areThere = await Promise.all(stopped.map(({ uploadFilePath }) => disk.exists(uploadFilePath).catch(() => true)));
    return stopped.filter((_mission, at) => areThere[at]);
  }

  private async removeParts(missions: readonly MissionItem[]): Promise<void> {
    try {
      await this.parts.tempFiles.remove(missions);
    } catch (error) {
      this.log.warn("parts of downloads are left", error);
    }
  }

  private readonly told: EngineNews = {
    signing: (missions) => this.emitMessage(SIGNING, missions),
    syncing: (missions) => this.emitMessage(SYNCING, missions),
    started: (mission) => {
      this.emit(START, mission);
      this.news.tell(START, [mission]);
    },
    // The listener brings the file to its place. Until then nobody may touch the mission.
    arrived: (mission) => this.emit(SYNCED, mission),
    hasConflict: (mission) => this.emitMessage(CONFLICT, mission.conflictFileInfo!, mission.newFileInfo!, mission),
    failed: (mission, error) => this.fail(mission, error),
    refused: (mission) => {
      // Without a code it would look like a wish of the member.
      if (mission.transmitErrorCode === 0) mission.noteError(UploadError.NIMBRA_CGI_ERROR_AFTER_CARGON_SUCCEED);
      this.del(mission.fileItemId)
        .then(() => this.emit(REFUSED, mission))
        .catch((error: unknown) => this.log.warn("a refused upload is left", error));
    },
  };

  private fail(mission: MissionItem, error: TransferFailure): void {
    mission.noteError(error.errorCode ?? 0);
    if (mission.isDownload() && isWithheld(error.cgiErrorCode)) void this.removeParts([mission]);
    this.emit(ERROR, mission, error);
    this.news.tell(ERROR, [mission]);
  }
}

const isOfReports = (spaceId: string): boolean => spaceId !== "" && spaceId === RoomItem.ReportRoomId;

/** File records hold the keys of their content. */
const conflictFile = (file: Readonly<Record<keyof typeof conflictFields, string>>) =>
  Object.fromEntries(Object.keys(conflictFields).map((name) => [name, file[name as keyof typeof conflictFields]])) as Record<
    keyof typeof conflictFields,
    string
  >;

const conflictFields = { file_id: 1, store_id: 1, father_id: 1, space_id: 1, name: 1, update_vid: 1, update_name: 1 } as const;
