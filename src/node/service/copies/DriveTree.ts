import type { Stats } from "node:fs";
import { basename, dirname, join, relative } from "node:path";
import { Logger } from "@/common/logsink";
import { lumiq } from "@/common/lumiq";
import { Vldiskfilecomm_EntryType } from "@/common/wire/files";
import { askTogether } from "@/node/lib/askTogether";
import type { FileItemController } from "@/node/model/db_model/user_domain_model/FileItemController";
import { isKnownDigest } from "@/node/lib/isKnownDigest";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import { isEmptyFolder, type FileUtils } from "@/node/service/disk/FileUtils";
import { identityOf, isOfKind, isOtherFolder, isSureIdentity, look } from "@/node/service/disk/Stats";
import type { Turn } from "@/node/service/disk/Turn";

/** Members go on working: a place that was free a moment ago may be taken. */
const mostTries = 5;
/** For so long a folder that was nowhere is not looked for again. */
const lostForMs = 10_000;

/** Whether the copy is what the server has moved. A colleague may have saved a newer version that nobody has heard of here. */
const isSameVersion = ({ baseStoreId, store_id, baseMD5, baseSize }: FileItem, to: FileItem): boolean =>
  baseStoreId === store_id &&
  (to.store_id === store_id || (isKnownDigest(to.md5) && to.md5.toLowerCase() === baseMD5 && String(to.size) === baseSize));

/** Where a copy lies, or is to lie, below the space's folder, and what stands there. */
type Place = { readonly diskPath: string; readonly found: Stats | undefined };

/** What is on the way of one change of places. */
type Journey = {
  /** The folders that are being brought to their places: chains of folders can close in a ring for a moment. */
  readonly folders: Set<string>;
  /** Copies that have made way and still have to get to their own places. */
  readonly displaced: FileItem[];
  /** What was read before one of them tells of old places. */
  moves: number;
};

const startJourney = (): Journey => ({ folders: new Set(), displaced: [], moves: 0 });

/**
 * Makes the disk follow the rows: folders and copies of files go to where `relativePath` says that they belong, wherever they
 * lie (`diskPath`). What is still to be done shows in the rows alone, so it can go on after the program has ended.
 */
export class DriveTree {
  private readonly log = new Logger("DriveTree");

  private readonly reserved = new Set<string>();

  /** When folders were nowhere in their space, by their numbers. To read it takes a while, and hundreds may have gone together. */
  private readonly lost = new Map<string, number>();

  constructor(
    private readonly disk: FileUtils,
    private readonly files: FileItemController,
    /** Whether the member has just given the space's folder another place. */
    private readonly isElsewhere: (spaceId: string) => Promise<boolean> = async () => false,
  ) {}

  /**
   * The given rows, or all of a space that are elsewhere. Those without a copy here have nothing to follow. Never fails: while the drive
   * folder is away, or nobody can tell what lies in it, they wait.
   */
  async follow(rows: readonly FileItem[] | { readonly spaceId: string }): Promise<void> {
    const settle = async (): Promise<void> => {
      const all = "spaceId" in rows ? await this.files.getMisplacedFileItems(rows.spaceId) : rows;
      const depth = ({ relativePath }: FileItem): number => relativePath.split(/[/\\]/).length;
      await this.settleAll([...all].sort((one, other) => depth(one) - depth(other)));
    };
    await this.disk.inTurn(settle).catch((error: unknown) => this.log.warn("the drive folder follows later:", error));
  }

  /**
   * The member has put the copy elsewhere, and the server agrees. What has come to `path` meanwhile is another file. A folder of which only the
   * name on the server had to make way leaves its place here as well, where another one stands: the comparison finds it wherever it is.
   */
  noteMove(row: FileItem, path: string): Promise<void> {
    return this.disk.inTurn(async () => {
      const known = await this.files.getFileItemById(row.local_id!);
      const found = await look(path);
      if (!known || (found ? identityOf(found) !== known.statIno : !(await this.isReplaced(known)))) return;
      const place = relative(this.spaceFolder(row), path);
      if (await this.isNobodys(known, place)) await this.files.moveDiskPath(known, place);
    });
  }

  private async isReplaced(folder: FileItem): Promise<boolean> {
    const there = folder.isDirectory() ? await look(this.disk.copyPath(folder)) : undefined;
    return isOfKind(there, true) && isOtherFolder(there, folder.statIno);
  }

  private async isNobodys({ space_id }: FileItem, place: string): Promise<boolean> {
    return (await this.files.getFileItemByDiskPath(space_id, place)) === null;
  }

  /**
   * A folder that the member has made is the row's, and gets the name that the server has given it. `made` is what lay there before the
   * server was asked: by that the comparison finds one that has another name by now.
   */
  claimFolder(row: FileItem, path: string, made: Stats | undefined): Promise<void> {
    return this.disk.inTurn(async () => {
      const known = await this.files.getFileItemById(row.local_id!);
      if (!known) return;
      const earlier = this.disk.copyPath(known);
      const standing = await look(path);
      const isListed = earlier === path && standing?.isDirectory() === true && (await this.isStandIn(path, standing, made));
      const found = isListed ? made : (standing ?? made);
      if (!found?.isDirectory()) return;
      const listed = standing ? await this.disk.findSpelling(path) : path;
      const owner = await this.files.getFileItemByDiskPath(known.space_id, relative(this.spaceFolder(known), listed));
      if (owner && owner.local_id !== known.local_id) return;
      const place = { diskPath: relative(this.spaceFolder(known), path), statIno: identityOf(found) };
      await this.files.updateColumns(Object.assign(known, place), ["diskPath", "statIno"]);
      // A listing may have been quicker, and have made one. It goes after the row knows better, or it would seem removed by the member.
      if (earlier !== "" && (earlier !== path || isListed) && (await look(earlier)) && (await isEmptyFolder(earlier)))
        await this.disk.remove(earlier);
      await this.settleAll([known]);
    });
  }

  /** Whether a listing has made it, as the member had taken the one that they have made elsewhere. */
  private async isStandIn(path: string, standing: Stats, made: Stats | undefined): Promise<boolean> {
    return made !== undefined && identityOf(standing) !== identityOf(made) && (await isEmptyFolder(path));
  }

  /** The server has moved an entry into another space, where it has another row. Its copy goes along, a folder with all that is in it. */
  bring(from: FileItem, to: FileItem): Promise<boolean> {
    return this.disk.inTurn(async (turn) => {
      const path = this.disk.copyPath(from);
      const copy = await this.disk.findCopyOf(from);
      if (!copy) return false;
      const { diskPath: place, found } = await this.openPlace(to, turn);
      const wanted = join(this.spaceFolder(to), place);
      const target = found ? await this.findFreePath(to, wanted) : wanted;
      await this.disk.rename(path, target);
      const moved = await look(target);
      if (!moved || identityOf(moved) !== identityOf(copy)) return false;
      const { statIno, localBaseMTime, baseSize, baseMD5 } = from;
      const baseStoreId = isSameVersion(from, to) ? to.store_id : from.baseStoreId;
      const diskPath = relative(this.spaceFolder(to), target);
      const base = { diskPath, statIno, localBaseMTime, baseSize, baseMD5, baseStoreId };
      await this.files.fastUpdateStatIno(Object.assign(to, base));
      await this.settleAll([to]);
      return true;
    });
  }

  /** The copy of a deleted folder leaves its place to another one, with all that is in it. */
  stepAside(folder: FileItem): Promise<void> {
    return this.disk.inTurn(async () => {
      const known = await this.files.getFileItemById(folder.local_id!);
      const path = known ? this.disk.copyPath(known) : "";
      if (!known || !(await this.disk.findCopyOf(known))) return;
      const free = await this.findFreePath(known, path);
      if ((await this.disk.rename(path, free)) === "done") await this.noteMoved(known, relative(this.spaceFolder(known), free));
    });
  }

  /**
   * From now on and until `act` has ended the member's files at these places stay there, and no others come: they are about to go up, and
   * what came would go up in their stead.
   */
  async whileReserved(paths: readonly string[], act: () => Promise<void>): Promise<void> {
    try {
      // In a turn, so that nothing is on its way there or from there.
      await this.disk.inTurn(async () => paths.forEach((path) => this.reserved.add(path)));
      await act();
    } finally {
      for (const path of paths) this.reserved.delete(path);
    }
  }

  isReserved(path: string): boolean {
    return this.reserved.has(path);
  }

  /** To be asked before whose copy lies there: what was sent ends to be so in the moment in which it is noted as a copy. */
  private async isBeingSent(path: string): Promise<boolean> {
    return this.reserved.has(path) || this.files.isBeingSent(path);
  }

  spaceFolder({ corpName, indexedDriveRoomName }: Pick<RoomItem, "corpName" | "indexedDriveRoomName">): string {
    const isKnown = corpName !== "" && indexedDriveRoomName !== "";
    return this.disk.localPath({ drivePath: isKnown ? join(corpName, indexedDriveRoomName) : "" });
  }

  // In the caller's turn

  /**
   * Where the copy of an entry lies, or is to lie, below the space's folder; the folders above it are there then. No other row lays
   * claim to the place, and no folder stands in it. `row` has just been read.
   */
  async openPlace(row: FileItem, _turn: Turn): Promise<Place> {
    const journey = startJourney();
    const top = this.spaceFolder(row);
    const { diskPath } = await this.settle(row, journey);
    const copy = diskPath === "" ? undefined : await this.disk.findCopy(join(top, diskPath), row.isDirectory());
    const opening = startJourney();
    const folder = copy ? "" : await this.openParent(row, opening, true);
    await this.settleAll([...journey.displaced, ...opening.displaced]);
    if (copy) return { diskPath, found: copy };
    if (folder === undefined || row.relativePath === "")
      throw new Error(`the place of ${row.name} in the drive folder is not known`);
    const wanted = join(folder, basename(row.relativePath));
    const path = join(top, wanted);
    const found = await look(path);
    const isOthers = await this.isClaimed(row, found ? await this.disk.findSpelling(path) : path);
    if (!isOthers && !found?.isDirectory()) return { diskPath: wanted, found };
    return { diskPath: relative(top, await this.findFreePath(row, path)), found: undefined };
  }

  /** The folder of a row that has just been read, and those above it. Whether it is there. */
  async openFolder(folder: FileItem, _turn: Turn): Promise<boolean> {
    const journey = startJourney();
    const { diskPath } = await this.settle(folder, journey, true);
    await this.settleAll(journey.displaced);
    return diskPath !== "";
  }

  /** Whether the place, as it is spelled there, is that of another row's copy, or a new file goes up from it. */
  async isClaimed(row: FileItem, path: string): Promise<boolean> {
    const isSent = await this.isBeingSent(path); // the server is about to give it a name
    const owner = await this.files.getFileItemByDiskPath(row.space_id, relative(this.spaceFolder(row), path));
    return owner ? owner.local_id !== row.local_id : isSent;
  }

  private findFreePath(row: FileItem, path: string): Promise<string> {
    return this.disk.findFreePath(path, (free) => this.isClaimed(row, free));
  }

  /** Whether the row's copy lies where it was. Many files come into one folder at the same moment. */
  private async isAtPlace(row: FileItem): Promise<boolean> {
    const { found } = await this.lookTogether(join(this.spaceFolder(row), row.diskPath));
    const there = await found;
    if (!row.isDirectory()) return there !== undefined && !there.isDirectory();
    return there !== undefined && there.isDirectory() && !isOtherFolder(there, row.statIno);
  }

  /** Each by itself: one that fails must not fail the others. */
  private readonly lookTogether = askTogether(async (paths: readonly string[]) => {
    const found = new Map(Array.from(new Set(paths), (path) => [path, { found: look(path) }]));
    await Promise.allSettled(Array.from(found.values(), (asked) => asked.found));
    return paths.map((path) => found.get(path)!);
  });

  private async settleAll(rows: readonly FileItem[]): Promise<void> {
    const waiting = [...rows];
    // Exchanged names take one more move for each of them.
    for (let count = 2 * rows.length + mostTries; waiting.length > 0 && count > 0; count--) {
      const row = waiting.shift()!;
      const known = row.diskPath === "" ? null : await this.files.getFileItemById(row.local_id!);
      if (!known || known.diskPath === "" || known.relativePath === "") continue;
      const journey = startJourney();
      try {
        await this.settle(known, journey);
      } catch (error) {
        this.log.error(`${known.diskPath} stays where it is:`, error);
      }
      waiting.push(...journey.displaced);
    }
  }

  /** Answers the row as it is afterwards. A folder that is missing was perhaps moved by the member: it is made only when it is needed. */
  private async settle(row: FileItem, journey: Journey, isNeeded = false): Promise<FileItem> {
    if (row.relativePath === "" || journey.folders.has(row.file_id)) return row;
    if (!isNeeded && row.diskPath === "") return row;
    const top = this.spaceFolder(row);
    // Then all folders above it are where they belong, too.
    if (row.diskPath === row.relativePath && (await this.isAtPlace(row))) return row;
    if (row.isDirectory()) journey.folders.add(row.file_id);
    const { moves } = journey;
    // For what is not at its place no folder is made: the member has perhaps taken both elsewhere, and theirs would be another one beside it.
    const hasCopy = row.diskPath !== "" && (await this.disk.findCopyOf(row)) !== undefined;
    const folder = await this.openParent(row, journey, isNeeded || hasCopy);
    if (folder === undefined) return row;
    if (journey.moves > moves) Object.assign(row, await this.files.getFileItemById(row.local_id!));
    const wanted = join(folder, basename(row.relativePath));
    if (row.diskPath !== "" && row.diskPath !== wanted && (await this.move(row, wanted, journey))) row.diskPath = wanted;
    if (isNeeded && row.isDirectory()) {
      const isThere = row.diskPath !== "" && (await look(join(top, row.diskPath)));
      const isOwn = isThere && !isOtherFolder(isThere, row.statIno);
      const moved = isOwn ? undefined : await this.findMoved(row);
      if (moved !== undefined) row.diskPath = moved;
      else await this.make(row, isThere ? row.diskPath : wanted, journey);
    }
    return row;
  }

  /**
   * Where the folder is that the member has just renamed or moved. One made anew in its old place would stay beside it, and theirs would be new
   * on the server, open to others perhaps. The row is left to the comparison.
   */
  private async findMoved(folder: FileItem): Promise<string | undefined> {
    const { diskPath, statIno } = folder;
    if (diskPath === "" || !isSureIdentity(statIno) || this.isLost(statIno)) return undefined;
    const top = this.spaceFolder(folder);
    const above = dirname(diskPath);
    const name = await this.disk.findFileInDirByInode(join(top, above), statIno);
    if (name !== null) return join(above, name);
    const { places, isWhole } = await this.disk.findFolders(top);
    if (isWhole) await this.noteLost(folder.space_id, places);
    const path = places.get(statIno);
    return path && relative(top, path);
  }

  private isLost(statIno: string): boolean {
    return performance.now() - (this.lost.get(statIno) ?? -Infinity) < lostForMs;
  }

  /** `places` are those of all folders in the space, by their numbers. */
  private async noteLost(spaceId: string, places: ReadonlyMap<string, string>): Promise<void> {
    for (const statIno of this.lost.keys()) if (!this.isLost(statIno)) this.lost.delete(statIno);
    for (const { file_type, statIno } of await this.files.getKnownCopies(spaceId))
      if (file_type === Vldiskfilecomm_EntryType.kEntryDir && !places.has(statIno)) this.lost.set(statIno, performance.now());
  }

  /** Where the folder above an entry lies. */
  private async openParent(row: FileItem, journey: Journey, isNeeded: boolean): Promise<string | undefined> {
    if (row.isRootItem()) {
      const top = this.spaceFolder(row);
      if (top === "" || (!(await look(top)) && (await this.isElsewhere(row.space_id)))) return undefined;
      await this.mkdir(top, row.space_id);
      return "";
    }
    const parent = await this.files.getFileItemByRemoteFileId(row.father_id);
    return (parent && (await this.settle(parent, journey, isNeeded)).diskPath) || undefined;
  }

  private async move(row: FileItem, wanted: string, journey: Journey): Promise<boolean> {
    journey.moves++;
    const top = this.spaceFolder(row);
    const [from, to] = [join(top, row.diskPath), join(top, wanted)];
    const copy = await this.disk.findCopyOf(row);
    const isAt = async (path: string, identity: string): Promise<boolean> => {
      const found = await look(path);
      return found !== undefined && identityOf(found) === identity;
    };
    if (!copy) {
      // The program ended before the row was written, or the member has put it there just before.
      if ((await isAt(to, row.statIno)) && (await this.isNobodys(row, wanted))) await this.files.moveDiskPath(row, wanted);
      else this.log.info("origin file not existed, skip it", from);
      return isAt(to, row.statIno);
    }
    const leave = (reason: unknown): false => {
      this.log.warn(`${from} is in use and follows later:`, reason);
      const isRename = dirname(row.diskPath) === dirname(wanted);
      lumiq.onEvent(isRename ? "down_sync_rename_fail" : "down_sync_move_fail", { fileId: row.file_id });
      return false;
    };
    if (await this.disk.documents.isInUse(from, row.isDirectory())) return leave("a document is open");
    for (let tries = 0; tries < mostTries; tries++) {
      const isOwn = (await look(to)) !== undefined && (await this.disk.sameFile(from, to));
      if (!isOwn && !(await this.vacate(row, wanted, journey))) return false;
      try {
        await this.disk.rename(from, to);
      } catch (error) {
        return leave(error);
      }
      if (!(await isAt(to, identityOf(copy)))) continue;
      await this.noteMoved(row, wanted);
      return true;
    }
    return false;
  }

  /** Where the store has no room for it the copy goes back: else its new place would be taken for the member's wish, and go to the server. */
  private async noteMoved(row: FileItem, place: string): Promise<void> {
    const top = this.spaceFolder(row);
    try {
      await this.files.moveDiskPath(row, place);
    } catch (error) {
      await this.disk.rename(join(top, place), join(top, row.diskPath));
      throw error;
    }
  }

  /** A copy that belongs elsewhere, or a member's new file, makes way under a free name. */
  private async vacate(row: FileItem, place: string, journey: Journey): Promise<boolean> {
    const top = this.spaceFolder(row);
    const wanted = join(top, place);
    const standing = await look(wanted);
    const isEmpty = !standing;
    const path = isEmpty ? wanted : await this.disk.findSpelling(wanted);
    const isSent = !isEmpty && (await this.isBeingSent(path));
    const found = await this.files.getFileItemByDiskPath(row.space_id, relative(top, path));
    const owner = found?.local_id === row.local_id ? null : found; // something else stands where its own copy was
    if (isEmpty && !owner) return true;
    if ((owner && owner.relativePath === owner.diskPath) || isSent) return false;
    const free = await this.findFreePath(row, path);
    if (isEmpty) {
      await this.disk.checkRoot(); // or all places would seem empty
      // The member has just taken it elsewhere. Its row must not name a place where another copy lies: that would be moved in its stead.
      await this.files.moveDiskPath(owner!, relative(top, free));
      return true;
    }
    if (await this.disk.documents.isInUse(path, standing.isDirectory())) return false;
    if ((await this.disk.rename(path, free)) === "taken") return false;
    this.log.info(`${path} makes way as ${free}`);
    if (owner) {
      await this.noteMoved(owner, relative(top, free));
      journey.displaced.push(Object.assign(owner, { diskPath: relative(top, free) }));
    } else {
      this.disk.whiteList.deleteWhiteList(path, free); // the watcher is to find it
    }
    return true;
  }

  /** A folder that stands there already is the one, if no other row has it. */
  private async make(folder: FileItem, place: string, journey: Journey): Promise<void> {
    const top = this.spaceFolder(folder);
    const path = join(top, place);
    const found = await look(path);
    if (found) {
      const owner = await this.files.getFileItemByDiskPath(folder.space_id, relative(top, await this.disk.findSpelling(path)));
      const isOthers = owner !== null && owner.local_id !== folder.local_id;
      if ((isOthers || !found.isDirectory()) && !(await this.vacate(folder, place, journey))) return;
    }
    await this.mkdir(path);
    const made = await look(path);
    if (!made?.isDirectory()) return;
    const statIno = identityOf(made);
    const diskPath = found ? relative(top, await this.disk.findSpelling(path)) : place; // it gets the server's spelling when it follows
    if (folder.diskPath === diskPath && folder.statIno === statIno) return;
    await this.files.updateColumns(Object.assign(folder, { diskPath, statIno }), ["diskPath", "statIno"]);
  }

  private async mkdir(path: string, spaceId = ""): Promise<void> {
    if (await look(path)) return;
    this.disk.whiteList.addFileToWhiteListRecursively(path);
    await this.disk.mkdir(path, spaceId);
  }
}
