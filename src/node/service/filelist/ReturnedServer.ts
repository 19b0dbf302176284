import { VersionState } from "@/common/constants/fileItem";
import { UniquePromiseFactory } from "@/common/debounce/UniquePromiseFactory";
import { Logger } from "@/common/logsink";
import { TimingLogger } from "@/common/TimingLogger";
import { Vldiskfilecomm_ObjectStatus, Vorlix_NewFileMgrFunc as Func } from "@/common/wire/files";
import { DriveResult } from "@/common/wire/results";
import { baseColumns, type FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import type { Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";
import type { FileEvents } from "@/node/service/copies/FileEvents";
import type { LocalFiles } from "@/node/service/copies/createLocalFiles";
import { isOutdated } from "@/node/service/filelist/FileInfoSaver";
import { askForFiles, askForSpace } from "@/node/service/filelist/fileRequests";
import { readPages } from "@/node/service/filelist/readPages";
import type { SignIn } from "@/node/service/login/SignIn";
import { isRefusal, type HttpError } from "@/node/service/rest/HttpError";

const { Synced_LocalChanged, Synced_OutOfDate } = VersionState;
const { kObjectDeleted } = Vldiskfilecomm_ObjectStatus;

type ReturnedServerParts = Pick<LocalFiles, "disk" | "privateFolder"> & { readonly fileEvents: Pick<FileEvents, "emit"> };

/** What tells one version of a file from others, and how to read it. */
const versionColumns = ["store_id", "size", "md5", "sha", "mtime", "encry_key", "encry_size"] as const;
/** All that is wanted of a record: a space may have 100,000. */
const servedColumns = [...versionColumns, "creater_vid", "ctime", "father_id", "file_status", "name", "seq_id"] as const;
type Served = Pick<Vorlix_FileInfo, (typeof servedColumns)[number]>;
type KnownFiles = ReadonlyMap<string, FileItem>;
type ServedFiles = { readonly seq: number; readonly files: ReadonlyMap<string, Served> };

/** So many of the last changes have to be told again. One alone may have been made a second time since. */
const changesToCompare = 10;

/** A list from there on has all changes, one from 0 on only what is there. */
const firstChange = 1;

/**
 * The server may come back from its own backup, and knows nothing of what was done since. Copies on this machine may be the last ones of
 * that: they must seem neither deleted nor out of date, but new, or changed by the member.
 */
export class ReturnedServer {
  private readonly log = new Logger("node/service/ReturnedServer");
  /** What has been compared since it could last be another one: the last changes of spaces, and whole spaces. */
  private readonly known = new Map<string, Promise<void>>();
  /** Folders of one space are listed at the same time, and what has been sent anew must not be forgotten by a second one. */
  private readonly comparisons = new UniquePromiseFactory();

  constructor(
    private readonly signIn: Pick<SignIn, "tables" | "vid" | "rest" | "identity">,
    private readonly parts: ReturnedServerParts,
  ) {}

  /** It has been out of reach, and may have come back as an earlier one. */
  doubt(): void {
    this.known.clear();
  }

  /**
   * Comes before each list of the space. The server counts changes, and by now may have counted beyond the last list: then the next one
   * leaves out what it has forgotten, and gives ids of that to other files.
   */
  follow(spaceId: string): Promise<void> {
    return this.once(spaceId, () => this.compareLastChanges(spaceId));
  }

  /**
   * The server lacks an entry of the space, and no list has told that it was deleted: it may have come back before anybody here could notice.
   * It may lack thousands, and the space have 100,000.
   */
  followLoss(spaceId: string): Promise<void> {
    return this.once(`all of ${spaceId}`, () => this.compareAll(spaceId));
  }

  /** Until the next doubt. */
  private async once(id: string, compare: () => Promise<void>): Promise<void> {
    let comparing = this.known.get(id);
    if (!comparing) {
      comparing = compare().catch((error: unknown) => {
        if (!isRefusal(error)) throw error;
        this.log.warn("whether the server has gone back can't be told", id, error); // nor is anything lost by that
      });
      this.known.set(id, comparing);
      comparing.catch(() => this.known.get(id) === comparing && this.known.delete(id));
    }
    await comparing;
  }

  /** A list from `lastSeq` on was refused: the server may have come back, and not got as far again. */
  async followRefusal(spaceId: string, lastSeq: number): Promise<void> {
    const isForOtherReason = await this.readChanges(spaceId, lastSeq, () => true);
    if (!isForOtherReason) await this.compareAll(spaceId);
  }

  /** Where no copies are here there is nothing to lose. */
  private async compareLastChanges(spaceId: string): Promise<void> {
    const { files, rooms } = this.signIn.tables;
    const room = await rooms.getRoomByRoomId(spaceId);
    if (!room || !(await files.hasKeptFiles(spaceId))) return;
    const rows = await files.getLastChanged(spaceId, changesToCompare);
    const [oldest, newest] = [rows[0], rows.at(-1)];
    if (!oldest || !newest) return;
    const areKnown = (served: ServedFiles["files"]): boolean => rows.every((row) => hasChange(served.get(row.file_id), row));
    const changes = await this.readChanges(spaceId, Number(oldest.seq_id) - 1, areKnown);
    // It may not go back so far in its lists, or not have got there yet.
    if (!changes) await this.followRefusal(spaceId, Math.max(Number(newest.seq_id), room.fetchSeq, room.dirReqSequence));
    else if (!areKnown(changes.files)) await this.compareAll(spaceId);
  }

  /** That entries are missing proves nothing: a server may forget what was deleted long ago. */
  private compareAll(spaceId: string): Promise<void> {
    return this.comparisons.uniqueAwait(spaceId, async () => {
      const { files, rooms } = this.signIn.tables;
      // First: what has begun before goes on meanwhile, and brings entries that the list can't have.
      const room = await rooms.getRoomByRoomId(spaceId);
      const known = new Map((await files.getComparedColumns(spaceId)).map((row) => [row.file_id, row]));
      const lastRows = await files.getLastChanged(spaceId, changesToCompare);
      const served = await this.readAll(spaceId);
      if (room && (await this.contradicts(room, known, served)) && !(await this.isIncomplete(served.files, lastRows)))
        await this.forget(spaceId, served.files, known);
      else this.log.warn("the server lacks entries, and has not gone back", spaceId);
    });
  }

  /** Whether the server has made other changes than those that earlier lists have told, under the same numbers. */
  private async contradicts(room: RoomItem, known: KnownFiles, { seq, files: served }: ServedFiles): Promise<boolean> {
    const listedTo = (folderId: string): number =>
      Math.max(room.fetchSeq, (folderId === room.space_id ? room : known.get(folderId))?.dirReqSequence ?? 0);
    const isUntold = ([id, { father_id, file_status, seq_id }]: [string, Served]): boolean =>
      file_status !== kObjectDeleted &&
      Number(seq_id) <= listedTo(father_id) &&
      Number(seq_id) > Number(known.get(id)?.seq_id ?? 0);
    const isBehind = ({ seq_id, dirReqSequence }: FileItem): boolean => seq < Math.max(Number(seq_id), dirReqSequence);
    if (seq < listedTo(room.space_id) || [...known.values()].some(isBehind)) return true;
    const untold = [...served].filter(isUntold).map(([id]) => id);
    // What counts as gone here has a row still, and the server may have it all the same.
    return untold.some((id) => known.has(id)) || (await this.signIn.tables.files.findNeverKnown(untold)).length > 0;
  }

  /**
   * A list may be behind for a moment, or empty by mistake. Taken for the truth, it would send the whole space up a second time: so the
   * server is asked for the entries that it lacks of the last ones.
   */
  private async isIncomplete(served: ServedFiles["files"], lastRows: readonly FileItem[]): Promise<boolean> {
    for (const row of lastRows) {
      if (hasChange(served.get(row.file_id), row)) continue;
      try {
        const { file } = await askForFiles(this.signIn, { func: Func.kGetFileInfo, file_id: row.file_id });
        if (hasChange(file, row)) return true;
      } catch (error) {
        if ((error as HttpError).ret !== DriveResult.noSuchFile) throw error;
      }
    }
    return false;
  }

  /** Until `areEnough`. Undefined when the server refuses a list from there. */
  private readChanges(
    spaceId: string,
    from: number,
    areEnough: (files: ServedFiles["files"]) => boolean,
  ): Promise<ServedFiles | undefined> {
    return this.read(spaceId, Math.max(from, firstChange), areEnough).catch((error: unknown) => {
      if (!isRefusal(error)) throw error;
      return undefined;
    });
  }

  /** With what was deleted. A space may have no first change yet. */
  private readAll(spaceId: string): Promise<ServedFiles> {
    return this.read(spaceId, firstChange).catch((error: unknown) => {
      if (!isRefusal(error)) throw error;
      return this.read(spaceId, 0);
    });
  }

  private async read(spaceId: string, from: number, areEnough = (_files: ServedFiles["files"]) => false): Promise<ServedFiles> {
    const files = new Map<string, Served>();
    const seq = await readPages(from, {
      ask: async (sent) => {
        const page = await askForSpace(this.signIn, { space_id: spaceId, father_id: spaceId, seq: sent, bg_call: true });
        for (const record of page.files) files.set(record.file_id, pick(record, servedColumns));
        return page;
      },
      save: async () => {},
      isLast: (page, sent) => page.files.length === 0 || page.seq === sent || areEnough(files),
      timer: new TimingLogger("Space-compareFiles"),
    });
    return { seq, files };
  }

  /** Before the rows follow `served`, which is all that the space has now. */
  private async forget(spaceId: string, served: ServedFiles["files"], knownBefore: KnownFiles): Promise<void> {
    const { files, rooms } = this.signIn.tables;
    const store = await files.getSqliteHelper();
    const forgotten: FileItem[] = [];
    const places: string[] = [];
    await store.runTogether(async () => {
      await files.forgetSequences(spaceId);
      await rooms.forgetSequences(spaceId);
      const known = (await files.getComparedColumns(spaceId)).filter(({ file_id }) => knownBefore.has(file_id));
      const isThere = (row: FileItem): boolean => isSameEntry(served.get(row.file_id), row);
      const others = known.filter((row) => isThere(row) && isOtherVersion(row, served.get(row.file_id)!));
      const edits = await files.getFileItemById(others.map(({ local_id = 0 }) => local_id));
      for (const row of edits) keepVersion(row, served.get(row.file_id)!);
      places.push(...edits.map((row) => this.parts.disk.copyPath(row)));
      // With the server's version: as long as the row had the forgotten one, the copy would seem to be on the server.
      await files.updateColumns(edits, [...baseColumns, ...versionColumns, "versionState"]);

      const lost = known.filter((row) => !isThere(row)).map(({ local_id = 0 }) => local_id);
      forgotten.push(...(await files.getFileItemById(lost)));
      for (const row of forgotten) {
        if (row.diskPath !== "") places.push(this.parts.disk.copyPath(row));
        Object.assign(row, { file_status: kObjectDeleted, recycle_del_vid: this.signIn.vid });
        row.forgetCopy();
      }
      await files.updateColumns(forgotten, [...baseColumns, "file_status", "recycle_del_vid"]);
      // What not everybody may read counts as closed to the member, and does not go up.
      const closed: FileItem[] = [];
      for (const row of forgotten) if (await this.parts.privateFolder.isMeantFor(row)) closed.push(row);
      for (const row of closed) row.recycle_del_vid = "";
      await files.updateColumns(closed, ["recycle_del_vid"]);
      await files.forgetDeleted(forgotten);
    });
    this.log.warn("the server has gone back, and has forgotten so many entries:", spaceId, forgotten.length);
    this.parts.fileEvents.emit(
      "ROWS_FORGOTTEN",
      forgotten.map(({ local_id = 0 }) => local_id),
    );
    const folderIds = forgotten.map(({ father_id }) => father_id);
    this.parts.fileEvents.emit("ROWS_FOLLOWED", { renamed: [], sent: [], folderIds, movedIds: [] });
    this.parts.fileEvents.emit("PLACES_DOUBTED", places);
  }
}

/** After the backup the server may have given its id to another one, which has nothing in common with it. */
const isSameEntry = (served: Served | undefined, row: FileItem): boolean =>
  served !== undefined &&
  (served.file_status === kObjectDeleted ||
    served.ctime === row.ctime ||
    (served.name === row.name && served.father_id === row.father_id) ||
    (served.store_id === row.store_id && served.creater_vid === row.creater_vid));

/** The change by which the row was stored, or a later one. */
const hasChange = (served: Served | undefined, row: FileItem): boolean =>
  served !== undefined && isSameEntry(served, row) && !isOutdated(served, row, row.space_id);

/** Edits that have still to go up are one anyway. */
const isOtherVersion = (row: FileItem, { file_status, store_id }: Served): boolean =>
  file_status !== kObjectDeleted &&
  row.isFile() &&
  row.diskPath !== "" &&
  row.versionState !== Synced_LocalChanged &&
  row.baseStoreId !== store_id;

/** A version that the server has forgotten is the next one of what it has, unless that was changed since. Then both stay. */
function keepVersion(row: FileItem, served: Served): void {
  const { store_id, size, md5, mtime } = served;
  const isNext = mtime < row.mtime;
  const base = isNext ? { baseStoreId: store_id, baseSize: size, baseMD5: md5.toLowerCase() } : { baseSize: "", baseMD5: "" };
  const versionState = isNext ? Synced_LocalChanged : Synced_OutOfDate;
  Object.assign(row, { ...pick(served, versionColumns), ...base, localBaseMTime: "", versionState });
}

const pick = <Source, Key extends keyof Source>(source: Source, keys: readonly Key[]): Pick<Source, Key> =>
  Object.fromEntries(keys.map((key) => [key, source[key]])) as Pick<Source, Key>;
