import { VersionState } from "@/common/constants/fileItem";
import { UniquePromiseFactory } from "@/common/debounce/UniquePromiseFactory";
import { Logger } from "@/common/logsink";
import { TimingLogger } from "@/common/TimingLogger";
import { Vldiskfilecomm_ObjectStatus, Vorlix_NewFileMgrFunc as Func } from "@/common/wire/files";
import { baseColumns, type FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";
import type { FileEvents } from "@/node/service/copies/FileEvents";
import type { LocalFiles } from "@/node/service/copies/createLocalFiles";
import { isOutdated } from "@/node/service/filelist/FileInfoSaver";
import { askForFiles, askForSpace } from "@/node/service/filelist/fileRequests";
import { readPages } from "@/node/service/filelist/readPages";
import type { SignIn } from "@/node/service/login/SignIn";
import { isRefusal } from "@/node/service/rest/HttpError";

const { Synced_LocalChanged, Synced_OutOfDate } = VersionState;
const { kObjectDeleted } = Vldiskfilecomm_ObjectStatus;

type ReturnedServerParts = Pick<LocalFiles, "disk" | "privateFolder"> & { readonly fileEvents: Pick<FileEvents, "emit"> };

/** All that is compared of a record: a space may have 100,000. */
type Served = Pick<Vorlix_FileInfo, "ctime" | "file_status" | "md5" | "mtime" | "seq_id" | "size" | "store_id">;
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
  /** Spaces, and entries that it seems to lack, which have been compared since it could last be another one. */
  private readonly known = new Map<string, Promise<void>>();
  /** Folders of one space are listed at the same time. */
  private readonly refusals = new UniquePromiseFactory();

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

  /** The server lacks the entry, and no list has told that it was deleted: so it came back before anybody here could notice. */
  followLoss(row: FileItem): Promise<void> {
    return this.once(row.file_id, async () => {
      const { files } = await this.readAll(row.space_id);
      if (!hasChange(files.get(row.file_id), row) && !(await this.isServed(row))) await this.forget(row.space_id, files);
    });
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
  followRefusal(spaceId: string, lastSeq: number): Promise<void> {
    return this.refusals.uniqueAwait(spaceId, async () => {
      if ((await this.readChanges(spaceId, lastSeq, () => true)).seq >= lastSeq) return; // it was for another reason
      const served = await this.readAll(spaceId);
      if (served.seq < lastSeq) await this.forget(spaceId, served.files);
    });
  }

  private async compareLastChanges(spaceId: string): Promise<void> {
    const rows = await this.signIn.tables.files.getLastChanged(spaceId, changesToCompare);
    const areKnown = (files: ServedFiles["files"]): boolean => rows.every((row) => hasChange(files.get(row.file_id), row));
    const [oldest] = rows;
    if (!oldest || areKnown((await this.readChanges(spaceId, Number(oldest.seq_id) - 1, areKnown)).files)) return;
    const { files } = await this.readAll(spaceId);
    const lost = rows.find((row) => !hasChange(files.get(row.file_id), row));
    if (lost && !(await this.isServed(lost))) await this.forget(spaceId, files);
  }

  /** A list may be too short, and that must cost nobody anything. */
  private async isServed(row: FileItem): Promise<boolean> {
    try {
      return hasChange((await askForFiles(this.signIn, { func: Func.kGetFileInfo, file_id: row.file_id })).file, row);
    } catch (error) {
      if (!isRefusal(error)) throw error;
      return false;
    }
  }

  /** Until `areEnough`. Of a server that has not got as far nothing. */
  private readChanges(spaceId: string, from: number, areEnough: (files: ServedFiles["files"]) => boolean): Promise<ServedFiles> {
    return this.read(spaceId, Math.max(from, firstChange), areEnough).catch((error: unknown) => {
      if (!isRefusal(error)) throw error;
      return { seq: 0, files: new Map() };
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
        for (const { file_id, ctime, file_status, md5, mtime, seq_id, size, store_id } of page.files)
          files.set(file_id, { ctime, file_status, md5, mtime, seq_id, size, store_id });
        return page;
      },
      save: async () => {},
      isLast: (page, sent) => page.files.length === 0 || page.seq === sent || areEnough(files),
      timer: new TimingLogger("Space-compareFiles"),
    });
    return { seq, files };
  }

  /** Before the rows follow `served`, which is all that the space has now. */
  private async forget(spaceId: string, served: ReadonlyMap<string, Served>): Promise<void> {
    const { files, rooms } = this.signIn.tables;
    const store = await files.getSqliteHelper();
    const forgotten: FileItem[] = [];
    const places: string[] = [];
    await store.runTogether(async () => {
      await files.forgetSequences(spaceId);
      await rooms.forgetSequences(spaceId);
      const known = await files.getComparedColumns(spaceId);
      const isThere = (row: FileItem): boolean => isSameEntry(served.get(row.file_id), row);
      const others = known.filter((row) => isThere(row) && isOtherVersion(row, served.get(row.file_id)!));
      const edits = await files.getFileItemById(others.map(({ local_id = 0 }) => local_id));
      for (const row of edits) keepVersion(row, served.get(row.file_id)!);
      places.push(...edits.map((row) => this.parts.disk.copyPath(row)));
      await files.updateColumns(edits, [...baseColumns, "versionState"]);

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

/** After the backup the server may have given its id to another one. */
const isSameEntry = (served: Served | undefined, { ctime }: FileItem): boolean =>
  served !== undefined && (served.ctime === ctime || served.file_status === kObjectDeleted);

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
function keepVersion(row: FileItem, { store_id, size, md5, mtime }: Served): void {
  const isNext = mtime < row.mtime;
  const base = isNext ? { baseStoreId: store_id, baseSize: size, baseMD5: md5.toLowerCase() } : { baseSize: "", baseMD5: "" };
  Object.assign(row, { ...base, localBaseMTime: "", versionState: isNext ? Synced_LocalChanged : Synced_OutOfDate });
}
