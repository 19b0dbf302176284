import { basename, dirname, join, relative } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { VersionState } from "@/common/constants/fileItem";
import { Logger } from "@/common/logsink";
import { askTogether } from "@/node/lib/askTogether";
import { baseColumns, type FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { isLive } from "@/node/model/db_model/user_domain_model/fileRules";
import type { FileItemController } from "@/node/model/db_model/user_domain_model/FileItemController";
import type { Member } from "@/node/model/db_model/user_domain_model/Member";
import { CopyBases, isSame } from "@/node/service/copies/CopyBases";
import { conflictName } from "@/node/service/disk/conflictName";
import type { DriveTree } from "@/node/service/copies/DriveTree";
import { EarlyCopies } from "@/node/service/copies/EarlyCopies";
import type { SignIn } from "@/node/service/login/SignIn";
import { isEmptyFolder, pathBelow, type FileUtils, type TempCopy } from "@/node/service/disk/FileUtils";
import { longestSaveMs } from "@/node/service/disk/OpenDocuments";
import { servedAmong, versionColumns } from "@/node/service/disk/PrivateTrash";
import { Placements } from "@/node/service/copies/Placements";
import { PrivateFolder } from "@/node/service/copies/PrivateFolder";
import { SentFiles } from "@/node/service/copies/SentFiles";
import { look, stateOf, Stats, type FileState } from "@/node/service/disk/Stats";
import type { Turn } from "@/node/service/disk/Turn";

/** Programs save in several steps, and databases without end. */
const usualQuietMs = 500;
const longestNoiseMs = 30_000;
const mostConflicts = 3;

type Placed = {
  /** False when the file that went up has changed since: then the row has no copy here. */
  readonly hasCopy: boolean;
  /** Where the member's own version is now, if they had changed the copy that was replaced; else empty. */
  readonly conflictPath: string;
};

/** A copy that is to go, and the state in which it was known to the server. */
type Unwanted = { readonly row: FileItem; readonly served: FileState | undefined };

async function resultOf<Value>(asked: Promise<PromiseSettledResult<Value>>): Promise<Value> {
  const end = await asked;
  if (end.status === "rejected") throw end.reason;
  return end.value;
}

/** The copies of the server's files that lie in the drive folder. */
export class LocalCopies {
  private readonly log = new Logger("node/service/LocalCopies");
  private readonly bases: CopyBases;
  private readonly early: EarlyCopies;
  private readonly placements: Placements;
  readonly sent: SentFiles;
  readonly privateFolder: PrivateFolder;

  constructor(
    private readonly disk: FileUtils,
    private readonly files: FileItemController,
    private readonly tree: DriveTree,
    private readonly member: Pick<Member, "nickname"> & Partial<Pick<SignIn, "signal">>,
    private readonly quietMs = usualQuietMs,
  ) {
    this.bases = new CopyBases(disk);
    this.sent = new SentFiles(files, tree);
    this.early = new EarlyCopies(disk);
    this.privateFolder = new PrivateFolder(disk, files);
    this.placements = new Placements(disk, files, tree, this.bases, this.privateFolder, member);
  }

  /**
   * The only way of a finished file into the drive folder. `row` tells of the version whose bytes it has, and is up to date
   * afterwards. A file from ".Temp" moves, one that lies in the space's folder stays and is only noted, any other is copied.
   * `travelled` is what an uploaded file was before its first byte was read. Whatever the member has changed meanwhile stays. `signal` ends
   * the wait for a program that is saving there.
   */
  async place(row: FileItem, file: string, travelled?: FileState, signal?: AbortSignal): Promise<Placed> {
    try {
      return await this.placeHere(row, file, travelled, signal);
    } catch (error) {
      if (!travelled || (await this.disk.root.isThere())) throw error;
      // The drive folder is away. What has gone up from it must be noted before another one takes its place.
      return { hasCopy: await this.sent.note(row, file, travelled), conflictPath: "" };
    }
  }

  private async placeHere(row: FileItem, file: string, travelled?: FileState, signal?: AbortSignal): Promise<Placed> {
    const isAway = !(await this.disk.root.isThere());
    const mayLieAt = async (path: string): Promise<boolean> => isAway || (await look(path).catch(() => true)) !== undefined; // nobody knows while its folder is closed
    if (travelled && (await this.sent.isNoted(row, mayLieAt))) return this.mark(row);
    if (isAway) await this.disk.checkRoot();
    if (await this.isOwn(row, file)) return this.noteOwn(row, file, travelled ?? (await Stats.state(file)));
    const copy = this.disk.isTemporary(file) ? { path: file, state: await Stats.state(file) } : await this.copy(file, travelled);
    if (!copy) return { hasCopy: false, conflictPath: "" };
    const base = await this.bases.describe(row, copy.path, copy.state);
    for (let tries = 0; tries < mostConflicts; tries++) {
      const served = await this.findSettled(row, signal);
      const { isPlaced, conflictPath } = await this.placements.add({ row, file: copy.path, base, served });
      if (isPlaced) return { hasCopy: true, conflictPath };
    }
    throw new Error(`${row.name} does not stop changing`);
  }

  /**
   * The state in which the copy that is to be replaced was known to the server. The member's own version is replaced only when nobody
   * writes to it any more: what a program saves after that would seem to be an edit of the colleague's version, and go over it.
   */
  private async findSettled(row: FileItem, stopped?: AbortSignal): Promise<FileState | undefined> {
    const signal = AbortSignal.any([this.member.signal ?? [], stopped ?? []].flat());
    const path = this.disk.copyPath(row) || this.disk.localPath(row);
    if (row.diskPath !== "" || (path !== "" && (await look(path)))) await this.whileBeingSaved(path, signal);
    const served = await this.findServed(row);
    if (served || path === "") return served;
    const endAt = performance.now() + longestNoiseMs;
    for (let last = await look(path); last?.isFile();) {
      if (this.isQuiet(last)) return undefined;
      if (performance.now() > endAt) throw new Error(`${row.name} does not stop changing`);
      await delay(this.quietMs, undefined, { signal });
      const now = await look(path);
      if (now && isSame(stateOf(last), stateOf(now))) return undefined;
      last = now;
    }
    return undefined;
  }

  /** An office program writes the new document beside the old one, which is as it was until then. */
  private async whileBeingSaved(path: string, signal: AbortSignal): Promise<void> {
    const endAt = performance.now() + longestSaveMs;
    const { documents } = this.disk;
    for (let isBeingSaved = await documents.isBeingSaved(path); isBeingSaved && performance.now() < endAt;) {
      isBeingSaved = await documents.isBeingSaved(path);
      await delay(this.quietMs, undefined, { signal }); // also the last time: the new one gets its name just after its end
    }
  }

  /** Whether nobody has written to the file for a moment. */
  isQuiet({ ctimeMs }: Pick<FileState, "ctimeMs">): boolean {
    return Math.abs(Date.now() - ctimeMs) > this.quietMs; // the clock may have been put back
  }

  /** Of a file from elsewhere. None when that has changed since it went up. */
  private async copy(file: string, travelled: FileState | undefined): Promise<TempCopy | undefined> {
    const copy = (travelled && (await this.early.take(file, travelled))) ?? (await this.disk.copyToTemp(file));
    if (!travelled || isSame(travelled, await Stats.state(file))) return copy;
    this.log.warn("the file has changed since it went up:", file);
    await this.disk.remove(copy.path);
    return undefined;
  }

  /** A file from elsewhere begins to go up. Its copy is ready by the time when `place` needs it. */
  copyEarly(file: string, state: FileState): void {
    if (pathBelow(this.disk.getDriveRoot(), file) === undefined) this.early.begin(file, state);
  }

  /** It does not go up after all. */
  dropEarly(file: string): void {
    this.early.drop(file);
  }

  /** After the disk has been closed: what is not complete by then never is. */
  close(): Promise<void> {
    return this.early.dropAll();
  }

  /** Whether the member has changed the copy since it was last equal to the server's file. */
  async hasLocalChange(row: FileItem): Promise<boolean> {
    const path = this.disk.copyPath(row) || this.disk.localPath(row);
    const found = path === "" ? undefined : await look(path);
    if (!found) {
      this.log.warn(`hasLocalChange false, illegal state, file not exist ${path}`);
      return false;
    }
    if (!found.isFile()) return false;
    if (!(await this.bases.seemsUnchanged(row, path))) {
      this.log.info(`hasLocalChange ${path}`);
      return true;
    }
    const state = stateOf(found);
    if (String(state.mtimeMs) !== row.localBaseMTime || state.statIno !== row.statIno) await this.noteTouched(row, state);
    return false;
  }

  /** Only time or identity differ from the base. So that nobody reads it again; the rest of the base may be a newer one by now. */
  async noteTouched(row: FileItem, { mtimeMs, statIno }: FileState): Promise<void> {
    Object.assign(row, { localBaseMTime: String(mtimeMs), statIno });
    await this.files.updateColumns(row, ["localBaseMTime", "statIno"]);
  }

  /** A file that lies where one without a copy belongs becomes its copy if it has the same content. */
  async adopt(row: FileItem): Promise<boolean> {
    const wanted = this.disk.localPath(row);
    const found = wanted === "" ? undefined : await look(wanted);
    if (!found?.isFile() || row.diskPath !== "") return false;
    const path = await this.disk.findSpelling(wanted);
    if (!(await this.isOwn(row, path))) return false;
    if (!(await this.disk.checkFileWithSizeAndMd5(path, row.size, row.md5))) return false;
    const state = await Stats.state(path);
    if (!isSame(state, stateOf(found))) return false;
    await this.noteOwn(row, path, state);
    return true;
  }

  /**
   * The member stops keeping the file here. False when they have changed the copy: then it stays, and goes up. Also when it is not at its
   * place: if they have moved it just before, it would seem new there, and the comparison knows better.
   */
  async drop(row: FileItem): Promise<boolean> {
    return (await resultOf(this.dropTogether({ row, served: await this.findServed(row) }))) ?? false;
  }

  private readonly dropTogether = askTogether((asked: readonly Unwanted[]) =>
    this.disk.inTurn(async (turn) => {
      const trashed = new Map<string, FileState>();
      const ends = await Promise.allSettled(asked.map((copy) => this.takeAway(copy, turn, trashed)));
      const rowsOf = (end: boolean): FileItem[] => {
        const isMeant = (one: PromiseSettledResult<boolean | undefined>): boolean =>
          one.status === "fulfilled" && one.value === end;
        return asked.flatMap(({ row }, at) => (isMeant(ends[at]!) ? [row] : []));
      };
      const [gone, edited] = [rowsOf(true), rowsOf(false)];
      for (const row of gone) row.forgetCopy();
      await this.files.fastUpdateStatIno(gone);
      // An edit may look as the copy was, and has to go up all the same.
      for (const row of edited) row.localBaseMTime = "";
      await this.files.updateColumns(edited, ["localBaseMTime"]);
      this.disk.trash
        .release(trashed)
        .catch((error: unknown) => this.log.warn("the private trash keeps what is unwanted:", error));
      return ends;
    }),
  );

  /** The copies are gone already. */
  async forget(rows: readonly FileItem[]): Promise<void> {
    await this.disk.inTurn(async () => {
      for (const row of rows) row.forgetCopy();
      await this.files.fastUpdateStatIno(rows);
    });
  }

  /**
   * The member has deleted the entry: what lies here goes into the private trash, a folder with everything in it. False when it is not at
   * its place: they may have moved it just before.
   */
  async remove(row: FileItem): Promise<boolean> {
    // An upload from the drive folder would begin anew if its file stayed.
    const isOwnUpload = row.isUploadingFileItem() && (await this.isOwn(row, row.uploadFilePath));
    const path = isOwnUpload ? row.uploadFilePath : this.disk.copyPath(row);
    if (path === "") return true;
    const copies = row.isDirectory() ? await this.files.getFieldsOfFilesInside(versionColumns, row) : [row];
    const served = servedAmong(copies, this.tree.spaceFolder(row));
    return this.disk.inTurn(async () => {
      if (!isOwnUpload && !(await this.disk.findCopyOf(row))) return false;
      this.disk.whiteList.addFileToWhiteList(path);
      await this.disk.remove(path, served);
      return true;
    });
  }

  /**
   * The member has had something else take the file's place. An edit that is not up stays beside that, as a file of its own. False when the
   * copy is not at its place, or nobody may have that edit but the member.
   */
  async makeWay(row: FileItem): Promise<boolean> {
    const path = this.disk.copyPath(row);
    if (path === "") return true;
    if (await this.privateFolder.isMeantFor(row)) return false;
    const served = await this.findServed(row);
    return this.disk.inTurn(async (turn) => {
      if (!(await this.disk.findCopy(path, false))) return false;
      this.disk.whiteList.addFileToWhiteList(path);
      await this.placements.putAside(row, path, turn, served);
      return true;
    });
  }

  /** Whether the folder's copy here holds something of the member's own that is not up. */
  async holdsUnsent(folder: FileItem): Promise<boolean> {
    const path = this.disk.copyPath(folder);
    if (!(await this.disk.findCopyOf(folder))) return false;
    const copies = await this.files.getFieldsOfFilesInside([...versionColumns, "versionState"], folder);
    const sent = copies.filter(({ versionState }) => versionState !== VersionState.Synced_LocalChanged);
    return !(await isEmptyFolder(path, servedAmong(sent, this.tree.spaceFolder(folder))));
  }

  /**
   * Somebody has deleted the file on the server. False when the member has changed the copy: it stays, and is a new file. Undefined when
   * it is not at its place.
   */
  async withdraw(row: FileItem): Promise<boolean | undefined> {
    return resultOf(this.takeAwayTogether({ row, served: await this.findServed(row) }));
  }

  /** Colleagues delete whole folders: each turn waits for those of others. */
  private readonly takeAwayTogether = askTogether((asked: readonly Unwanted[]) =>
    this.disk.inTurn((turn) => Promise.allSettled(asked.map((copy) => this.takeAway(copy, turn)))),
  );

  /**
   * A list was quicker than the end of an upload, and told of a colleague's next version, which comes down beside the file that was sent.
   * `second` is its row, and `takeOver` gives what the server has to that of the upload. Its copy goes in the same turn, so that none is left
   * that belongs to nobody: that would go up as a new file.
   */
  async withdrawSecond<Result>(
    second: FileItem,
    sent: string,
    travelled: FileState | undefined,
    takeOver: () => Promise<Result>,
  ): Promise<Result> {
    if (!(await this.disk.root.isThere())) return takeOver();
    const served = await this.findServed(second);
    return this.disk.inTurn(async (turn) => {
      const row = await this.files.getFileItemById(second.local_id!);
      const path = row ? this.disk.copyPath(row) : "";
      const isOther = row !== null && path !== sent && row.statIno !== travelled?.statIno && (await look(sent)) !== undefined;
      if (!isOther || !(await this.disk.findCopy(path, false))) return takeOver();
      // First the row: should the program end here, nobody takes the copy for removed by the member.
      await this.files.updateColumns({ local_id: row.local_id, versionState: VersionState.Synced_OutOfDate }, ["versionState"]);
      await this.takeAway({ row, served }, turn);
      const store = await this.files.getSqliteHelper();
      return store.runTogether(async () => {
        for (const column of baseColumns) row[column] = "";
        await this.files.fastUpdateStatIno(row);
        return takeOver();
      });
    });
  }

  /** Whoever removes or replaces the copy asks before the turn. */
  private async findServed(row: FileItem): Promise<FileState | undefined> {
    const path = this.disk.copyPath(row);
    return (await this.disk.findCopy(path, false)) && this.bases.findServed(path, [row]).catch(() => undefined); // the turn asks again
  }

  /** Only what the server has, or had. Programs may have it open, so it goes into the private trash. */
  private async takeAway(
    { row, served }: Unwanted,
    turn: Turn,
    trashed = new Map<string, FileState>(),
  ): Promise<boolean | undefined> {
    const path = this.disk.copyPath(row);
    if (path === "") return true;
    if (!(await this.disk.findCopy(path, false))) return undefined;
    this.disk.whiteList.addFileToWhiteList(path);
    // Where it would come back to if a program went on saving into it.
    const isPrivate = !isLive.holds(row) && (await this.privateFolder.isMeantFor(row));
    const origin = isPrivate ? this.privateFolder.placeOf(path) : path;
    return this.bases.whileTaken(turn, path, [row], served, async (file, state) => {
      if (state) {
        trashed.set(await this.disk.trash.withdraw(file, state, origin), state);
        return true;
      }
      await this.disk.giveFreely(file, path);
      this.disk.whiteList.deleteWhiteList(path);
      return false;
    });
  }

  /** Brings back what was out of its place when the program ended or the disk went away. Whether anything has come back. */
  finishTaken(): Promise<boolean> {
    return this.disk.inTurn(async () => {
      const { taken } = this.disk;
      let isAnyBack = false;
      for (const { path, origin } of await taken.list()) {
        try {
          const state = await Stats.state(path);
          const { statIno } = state;
          const known = await this.files.getFileItemByStatIno(statIno);
          const isKnown = known && (this.disk.copyPath(known) === origin || (await this.bases.isMovedCopy(known, path, state)));
          const row = isKnown ? known : null;
          const place = (row && this.disk.copyPath(row)) || origin;
          const there = await look(place);
          this.log.info(`${path} goes back to ${place}`);
          if (there && stateOf(there).statIno === statIno) await this.disk.remove(path);
          else {
            await taken.dropNewName(path);
            await this.bringBack(path, place, row);
          }
          await taken.leave(path);
          isAnyBack = true;
        } catch (error) {
          this.log.error("left for the next time:", path, error);
        }
      }
      return isAnyBack;
    });
  }

  /** The nearest one that is there. */
  private async findFolder(wanted: string): Promise<string> {
    const root = this.disk.getDriveRoot();
    let folder = wanted;
    while (folder !== root && !(await look(folder))?.isDirectory()) folder = dirname(folder);
    return folder;
  }

  /** Where its folder was renamed or removed since, the member's own work gets to the nearest one that is left above. */
  private async bringBack(file: string, place: string, row: FileItem | null): Promise<void> {
    if (row && !(await look(this.tree.spaceFolder(row)))) throw new Error("the space's folder has to get its place back first");
    const folder = await this.findFolder(dirname(place));
    const served = folder !== dirname(place) && row ? await this.bases.findServed(file, [row]) : undefined;
    if (served) await this.disk.trash.withdraw(file, served, place);
    else await this.disk.giveFreely(file, join(folder, basename(place)));
  }

  /**
   * Programs go on saving into copies that they have open, though these had to make way: that is the member's own work. Answers where it is
   * now, and where something else has its old place.
   */
  async bringBackWritten(): Promise<ReadonlyArray<{ readonly path: string; readonly replacedBy: string }>> {
    const found: Array<{ path: string; replacedBy: string }> = [];
    for (const { path: file, origin } of await this.disk.trash.findWritten())
      await this.disk.inTurn(async (turn) => {
        const isReplaced = (await look(origin)) !== undefined;
        const folder = await this.findFolder(dirname(origin));
        const name = isReplaced ? conflictName(basename(origin), this.member.nickname, new Date()) : basename(origin);
        const path = (await this.isPrivate(origin, folder, isReplaced))
          ? await this.privateFolder.give(file, origin, turn)
          : await this.disk.giveFreely(file, join(folder, name));
        this.disk.taken.given.note(path, await Stats.state(path));
        this.log.info(`${file} was written to, and is back as ${path}`);
        found.push({ path, replacedBy: isReplaced ? origin : "" });
      });
    return found;
  }

  /** Whether what was at that place may not be a new file in the folder. In its own place it is none, as long as that is empty. */
  private async isPrivate(origin: string, folder: string, isReplaced: boolean): Promise<boolean> {
    if (this.privateFolder.holds(origin)) return true;
    const row = (await this.files.getFileByLocalPath(origin)) ?? (await this.files.getClosedAt([origin]))[0];
    if (!row || (isLive.holds(row) && !isReplaced && folder === dirname(origin))) return false;
    return this.privateFolder.isMeantFor(row, folder);
  }

  /** Whether the file lies in the folder of the row's space, and is not the copy of another row. */
  private async isOwn(row: FileItem, file: string): Promise<boolean> {
    const place = pathBelow(this.tree.spaceFolder(row), file);
    if (place === undefined) return false;
    const owner = await this.files.getFileItemByDiskPath(row.space_id, place);
    return owner === null || owner.local_id === row.local_id;
  }

  private async mark(row: FileItem): Promise<Placed> {
    const path = this.disk.copyPath(row);
    this.disk.whiteList.addFileToWhiteList(path);
    await this.disk.markCopy(path, row);
    if (row.relativePath !== row.diskPath) await this.tree.follow([row]); // the server has numbered its name
    return { hasCopy: true, conflictPath: "" };
  }

  private async noteOwn(row: FileItem, file: string, state: FileState): Promise<Placed> {
    const base = await this.bases.describe(row, file, state);
    const ownPlace = relative(this.tree.spaceFolder(row), file);
    await this.placements.add({ row, file, base, ownPlace, ctimeMs: state.ctimeMs });
    if (row.relativePath !== ownPlace) await this.tree.follow([row]); // the server has numbered its name
    return { hasCopy: true, conflictPath: "" };
  }
}
