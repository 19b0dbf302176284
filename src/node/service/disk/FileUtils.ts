import type { Stats } from "node:fs";
import { mkdir, open, readdir, rename, rm, stat, writeFile } from "node:fs/promises";
import { randomUUID } from "node:crypto";
import { basename, dirname, extname, join, relative, sep } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import PQueue from "p-queue";
import { foldName } from "@/common/foldName";
import { FaultlogHelper } from "@/common/node/FaultlogHelper";
import { liesBelow } from "@/common/node/liesBelow";
import { Logger } from "@/common/logsink";
import { lumiq } from "@/common/lumiq";
import { askTogether } from "@/node/lib/askTogether";
import { TurnQueue } from "@/node/lib/TurnQueue";
import { markerName, markFileName } from "@/common/node/encodeFileName";
import { orNothing } from "@/common/node/orNothing";
import { findFittingPath } from "@/common/node/isNameRefused";
import { DriveFileFilter } from "@/node/service/disk/DriveFileFilter";
import type { DriveWhiteList } from "@/node/service/disk/DriveWhiteListManager";
import { CopyThread } from "@/node/service/disk/CopyThread";
import { EA_KEY_INODE, ExtendedAttributeHelper } from "@/node/service/disk/ExtendedAttributeHelper";
import { DiskNames } from "@/node/service/disk/DiskNames";
import { DriveRoot } from "@/node/service/disk/DriveRoot";
import { FsChecksum } from "@/node/service/disk/FsChecksum";
import { FsRetrySet } from "@/node/service/disk/FsRetrySet";
import { OpenDocuments } from "@/node/service/disk/OpenDocuments";
import { isAsServed, PrivateTrash, type ServedFiles } from "@/node/service/disk/PrivateTrash";
import { findName, identityOf, isOfKind, isOtherFolder, listNames, look, type FileState } from "@/node/service/disk/Stats";
import { TakenFiles } from "@/node/service/disk/TakenFiles";
import { Turn } from "@/node/service/disk/Turn";
import { isKnownDigest } from "@/node/lib/isKnownDigest";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { ShellManager } from "@/node/service/shell/ShellManager";

export { markerName };

const copyAttempts = 3;
const lockRetryMs = 2_000;
/** Another program has the file open. */
const busyCodes = new Set(["EBUSY", "EPERM"]);

const codeOf = (error: unknown): string => String((error as NodeJS.ErrnoException).code);

const copiesAtOnce = 32;

/** What has become of a change of places: nothing is there to change, or something stands in the way. */
export type Outcome = "done" | "missing" | "taken";

export type TempCopy = { readonly path: string; readonly state: FileState };

/**
 * The one door to what lies in the member's drive folder. It tells the watcher which changes are the program's own. What can't
 * be done because of what is or isn't on the disk is logged and left, and the answer says so.
 */
export class FileUtils {
  /** Spaces' folders change one after the other, and not while the whole drive folder moves. */
  private readonly folderTurns = new TurnQueue();
  readonly root: DriveRoot;
  readonly names: DiskNames;
  readonly taken: TakenFiles;
  readonly trash: PrivateTrash;
  readonly documents: OpenDocuments;
  private readonly copying = new Set<string>();
  /** Files go up faster than a slow disk takes their copies, and each holds up to a mebibyte of memory. */
  private readonly copies = new PQueue({ concurrency: copiesAtOnce });
  private readonly copyThread = new CopyThread();
  private isClosed = false;
  private readonly log = new Logger("FileUtils");

  constructor(
    readonly getDriveRoot: () => string,
    private readonly shell: Pick<ShellManager, "hideFile">,
    readonly whiteList: DriveWhiteList,
    readonly checksum: Pick<FsChecksum, "md5"> = new FsChecksum(),
  ) {
    this.root = new DriveRoot(getDriveRoot);
    this.names = new DiskNames(this.root);
    this.taken = new TakenFiles(this.root);
    this.trash = new PrivateTrash(this.root);
    this.documents = new OpenDocuments(this.root);
  }

  /** Nobody needs the drive folder any more. */
  async close(): Promise<void> {
    await this.folderTurns.onIdle();
    this.isClosed = true; // others may wait for the copy that fails now
    await this.copyThread.close();
  }

  /**
   * Runs when nobody else changes places in the drive folder, and fails while that is away, or when another one has taken its place
   * since the call. What runs in a turn takes that as an argument: to ask for another one there would be to wait for ever.
   */
  inTurn<Result>(task: (turn: Turn) => Promise<Result>): Promise<Result> {
    const { identity } = this.root;
    return this.alone(async () => {
      if (identity !== "" && this.root.identity !== identity) throw new Error("the drive folder is another one by now");
      await this.checkRoot();
      return task(new Turn());
    });
  }

  /** The same for whoever says which the drive folder is. */
  alone<Result>(task: () => Promise<Result>): Promise<Result> {
    return this.folderTurns.add(task);
  }

  /** Fails while the drive folder is away: then nothing that seems to be missing is gone. */
  async checkRoot(): Promise<void> {
    if (!(await this.root.isThere())) throw new Error("the drive folder is away");
  }

  // Places

  /** Where a company, a space or a file belongs; empty while its place is not known, or nobody is signed in. */
  localPath({ drivePath }: { readonly drivePath: string }): string {
    const root = this.getDriveRoot();
    return root === "" || drivePath === "" ? "" : join(root, drivePath);
  }

  /** Where the copy of a row lies, which may not be where it belongs yet; empty when there is none. */
  copyPath({ copyDrivePath }: { readonly copyDrivePath: string }): string {
    return this.localPath({ drivePath: copyDrivePath });
  }

  /** On the volume of the drive folder, so that what is complete needs but a new name. */
  getDownloadTempdDir(): string {
    return this.root.tempFolder;
  }

  readonly ensureDownloadTempDir: () => Promise<string> = askTogether(async (asked: readonly void[]) => {
    await this.checkRoot();
    const folder = this.getDownloadTempdDir();
    await mkdir(folder, { recursive: true });
    this.shell.hideFile(folder);
    return asked.map(() => folder);
  });

  isTemporary(path: string): boolean {
    return path.startsWith(this.getDownloadTempdDir() + sep);
  }

  /** "report(1).docx", "report(2).docx", …: the first that is free, and that nobody else lays claim to. */
  async findFreePath(path: string, isClaimed: (path: string) => Promise<boolean> = async () => false): Promise<string> {
    for (let index = 1; ; index++) {
      const free = join(dirname(path), markFileName(basename(path), `(${index})`));
      if (!(await look(free)) && !(await isClaimed(free))) return free;
    }
  }

  // Questions

  delay(durationMs: number): Promise<void> {
    return delay(durationMs);
  }

  /** Where a link leads to counts. Fails when nobody can tell. */
  async exists(path: string): Promise<boolean> {
    return (await stat(path).catch(orNothing)) !== undefined;
  }

  /** Those where nothing is for certain. Many lie in one folder, which is read once. */
  async findMissing(paths: readonly string[]): Promise<readonly string[]> {
    const there = new Set<string>();
    for (const folder of new Set(paths.map((path) => dirname(path))))
      for (const name of await listNames(folder).catch(() => [])) there.add(join(folder, name));
    const missing: string[] = [];
    // Some disks call a file otherwise than it was called when it was made, and a folder may be closed.
    for (const path of paths) if (!there.has(path) && !(await this.exists(path).catch(() => true))) missing.push(path);
    return missing;
  }

  /** The copy that is to lie there. Undefined when it is gone, whatever has its place: a link above it may lead out of the drive folder. */
  async findCopy(path: string, isFolder: boolean): Promise<Stats | undefined> {
    const found = path === "" ? undefined : await look(path);
    return isOfKind(found, isFolder) && (await liesBelow(this.getDriveRoot(), path)) ? found : undefined;
  }

  /** The same of a row. A folder is the one with its number: the member may have renamed it, and made another one in its place. */
  async findCopyOf(row: FileItem): Promise<Stats | undefined> {
    const found = await this.findCopy(this.copyPath(row), row.isDirectory());
    return found && row.isDirectory() && isOtherFolder(found, row.statIno) ? undefined : found;
  }

  /** Also on a disk that takes "A.txt" and "a.txt" for the same. */
  async existsCaseSensitive(path: string): Promise<boolean> {
    return (await listNames(dirname(path))).includes(basename(path));
  }

  /**
   * The path as its folder lists what stands there, and as rows have it: some disks find "Plan" under "plan", too. Whoever found something
   * at a place asks by this whose it is.
   */
  async findSpelling(path: string): Promise<string> {
    if (!(await this.names.foldsNames())) return path;
    const [folder, name] = [dirname(path), basename(path)];
    const names = await (await this.listTogether(folder)).names;
    if (names.includes(name)) return path;
    return join(folder, names.find((other) => foldName(other) === foldName(name)) ?? name);
  }

  /** Each by itself: one that can't be read must not fail the others. */
  private readonly listTogether = askTogether(async (folders: readonly string[]) => {
    const lists = new Map(Array.from(new Set(folders), (folder) => [folder, { names: listNames(folder) }]));
    await Promise.allSettled(Array.from(lists.values(), ({ names }) => names));
    return folders.map((folder) => lists.get(folder)!);
  });

  /** Two spellings of one name, on a disk that takes them for the same. */
  async sameFile(one: string, other: string): Promise<boolean> {
    if (foldName(one) !== foldName(other)) return false; // a file may have two names
    const [first, second] = await Promise.all([look(one), look(other)]);
    return first !== undefined && second !== undefined && first.ino === second.ino && first.dev === second.dev;
  }

  isCopingFile(path: string): boolean {
    return this.copying.has(path);
  }

  /** Whether the program itself has put the file there. */
  async isNimbraIndexedFile(path: string): Promise<boolean> {
    const found = await look(path);
    return found !== undefined && (await ExtendedAttributeHelper.getEa(path, EA_KEY_INODE)) === identityOf(found);
  }

  async findFileInDirByInode(folder: string, statIno: string): Promise<string | null> {
    return (await findName(folder, (found, name) => name !== markerName && identityOf(found) === statIno)) ?? null;
  }

  /** Anywhere below: their paths by their numbers. Those that can't be read are passed over, and then these are not all. */
  async findFolders(top: string): Promise<{ readonly places: ReadonlyMap<string, string>; readonly isWhole: boolean }> {
    const places = new Map<string, string>();
    const folders = [top];
    let isWhole = true;
    const passOver = (): undefined => void (isWhole = false);
    for (const folder of folders) {
      for (const entry of (await readdir(folder, { withFileTypes: true }).catch(passOver)) ?? []) {
        if (!entry.isDirectory()) continue;
        const path = join(folder, entry.name);
        const found = await look(path).catch(passOver);
        if (found) places.set(identityOf(found), path);
        folders.push(path);
      }
    }
    return { places, isWhole };
  }

  /** Whether that content lies there. A digest that is not known proves nothing. */
  async checkFileWithSizeAndMd5(path: string, size: string, md5: string): Promise<boolean> {
    const found = await look(path);
    if (!found?.isFile() || found.size !== Number.parseInt(size, 10) || !isKnownDigest(md5)) return false;
    const digest = await this.checksum.md5(path);
    return digest.success && digest.checksum.toLowerCase() === md5.toLowerCase();
  }

  /** Waits as long as another program holds the file, or until the member has changed it. */
  async ensureFileNotLocked(path: string): Promise<void> {
    FsRetrySet.add(path);
    for (let attempt = 1; ; attempt++) {
      this.log.info(`ensure file is not locked ${path} for ${attempt} times`);
      try {
        await (await open(path, "r+")).close();
        return void FsRetrySet.delete(path);
      } catch (error) {
        if (codeOf(error) !== "EBUSY") {
          FsRetrySet.delete(path);
          this.log.error("ensureFileNotLocked fail", error);
          throw error;
        }
        if (!FsRetrySet.has(path)) {
          this.log.info("ensureFileNotLocked is interrupted");
          throw error;
        }
      }
      await delay(lockRetryMs);
    }
  }

  // Changes

  /** Never overwrites. */
  async rename(from: string, to: string): Promise<Outcome> {
    this.log.info(`rename from ${from} to ${to}`);
    if (from === to) return "done";
    if (!(await this.existsCaseSensitive(from))) return this.quit("rename", "missing", from);
    if (await this.existsCaseSensitive(to)) return this.quit("rename", "taken", to);
    if (await this.leadsOutside(to)) return "taken";
    return this.change("rename", from, to, () => this.changePlace(from, to));
  }

  /** What stands at the new place goes into the private trash. */
  async move(from: string, to: string): Promise<Outcome> {
    this.log.info(`move from ${from} to ${to}`);
    if (from === to) return "done";
    if (!(await look(from))) return this.quit("move", "missing", from);
    if (await this.leadsOutside(to)) return "taken";
    return this.change("move", from, to, async () => {
      if ((await look(to)) && !(await this.sameFile(from, to))) await this.remove(to);
      return this.changePlace(from, to);
    });
  }

  /** A folder with all that is in it. Never overwrites. */
  async copy(from: string, to: string): Promise<Outcome> {
    if (!(await this.exists(from))) return this.quit("copy", "missing", from);
    if (await look(to)) return this.quit("copy", "taken", to);
    if (await this.leadsOutside(to)) return "taken";
    this.copying.add(to);
    return this.change("copy", from, to, () => this.copyPatiently(from, to)).finally(() => this.copying.delete(to));
  }

  private async quit(name: "rename" | "move" | "copy", outcome: "missing" | "taken", path: string): Promise<Outcome> {
    if (outcome === "missing") await this.checkRoot();
    const cause = outcome === "missing" ? "prewLocalPath not exist" : "nextLocalPath exist";
    this.log.error(`quit ${name} operation! caused by ${cause} ${path}`);
    return outcome;
  }

  /**
   * A file or a whole folder, but nothing outside the drive folder, and not that folder itself. It goes into the private trash;
   * what the program keeps for itself below ".Temp" is gone at once.
   */
  async remove(path: string, served?: ServedFiles): Promise<void> {
    if (!(await look(path))) return this.log.warn("remove file is not exist", path);
    if (!(await liesBelow(this.getDriveRoot(), path)))
      return this.log.error(`Dangerous action!!!! you try to delete a illegal folder ${path}`);
    if (this.isTemporary(path)) return rm(path, { recursive: true, force: true, maxRetries: 3 });
    try {
      await this.trash.remove(path, served);
    } catch (error) {
      // Something in the folder is open elsewhere: the rest goes all the same.
      if (!busyCodes.has(codeOf(error)) || !(await look(path))?.isDirectory()) throw error;
      for (const name of await readdir(path)) await this.remove(join(path, name));
      await this.trash.remove(path);
    }
  }

  /** With the folders above it. `spaceId` is given for the folder of a space. */
  async mkdir(path: string, spaceId = ""): Promise<void> {
    if (await this.exists(path)) return this.log.info("the folder exists already", path);
    if (await this.leadsOutside(path)) return;
    await this.checkRoot();
    await mkdir(path, { recursive: true });
    await this.createFolderHidedFile(path, spaceId);
  }

  /**
   * Marks a copy as that of its row. `ctimeMs` is what the file had when its content was known: one that somebody has touched since, or
   * touches from now on, is compared.
   */
  async markCopy(path: string, row: Pick<FileItem, "file_id" | "statIno">, ctimeMs?: number): Promise<void> {
    const before = await look(path);
    await ExtendedAttributeHelper.storeFileItemDetailIntoEa(path, row);
    const marked = await look(path);
    const isAsKnown = ctimeMs === undefined || before?.ctimeMs === ctimeMs;
    if (marked && isAsKnown) this.whiteList.noteMarked(path, marked.ctimeMs);
  }

  /** Marks a folder of the drive. It counts without the mark, too. That of a space's folder tells in its last line which space it is. */
  async createFolderHidedFile(folder: string, spaceId = ""): Promise<void> {
    const marker = join(folder, markerName);
    try {
      if (spaceId !== "") await rm(marker, { force: true }); // another space may have had the folder
      await writeFile(marker, spaceId === "" ? folder : `${folder}\n${spaceId}`, { flag: "wx" });
      this.shell.hideFile(marker);
    } catch (error) {
      if (codeOf(error) !== "EEXIST") this.log.warn("a folder stays without its mark:", error);
    }
  }

  /** A copy below ".Temp", with the time of the file. */
  async copyToTemp(from: string): Promise<TempCopy> {
    try {
      return await this.copyOnce(from);
    } catch (error) {
      if (codeOf(error) !== "ENOSPC" || !(await this.trash.makeRoom())) throw error;
      return this.copyOnce(from);
    }
  }

  private async copyOnce(from: string): Promise<TempCopy> {
    const path = join(await this.ensureDownloadTempDir(), randomUUID() + extname(from).slice(0, 20));
    return this.copies.add(async () => {
      if (this.isClosed) throw new Error("nobody needs the copy any more");
      try {
        return { path, state: await this.copyThread.copy(from, path) };
      } catch (error) {
        await rm(path, { force: true }); // the thread may have ended in the middle of it
        throw error;
      }
    });
  }

  /** A folder on the way may have been replaced by a link. Places that are not meant to be in the drive folder are free. */
  private async leadsOutside(path: string): Promise<boolean> {
    const root = this.getDriveRoot();
    if (root === "" || !path.startsWith(root + sep)) return false;
    let at = path;
    while (at !== root && !(await look(dirname(at)))) at = dirname(at);
    if (at === root || (await liesBelow(root, at))) return false;
    this.log.error(`Dangerous action!!!! ${path} leads out of the drive folder`);
    return true;
  }

  /** A folder never replaces one that holds something. */
  private async changePlace(from: string, to: string): Promise<Outcome> {
    if (!(await look(from))?.isFile() || (await this.sameFile(from, to))) {
      await rename(from, to);
      return "done";
    }
    return this.whileTaken(from, async (file) => {
      if (await this.taken.give(file, to)) return "done";
      const back = await this.giveFreely(file, from);
      this.log.error(`quit rename operation! caused by nextLocalPath exist ${to}, the file is at ${back}`);
      return "taken";
    });
  }

  /** Has a file out of its place while `act` sees to it. When that fails it goes back: else it would count as deleted. */
  async whileTaken<Result>(path: string, act: (file: string) => Promise<Result>): Promise<Result> {
    const file = await this.taken.take(path);
    try {
      return await act(file);
    } catch (error) {
      if (await look(file)) await this.giveFreely(file, path);
      throw error;
    } finally {
      await this.taken.leave(file);
    }
  }

  /** Under that name, or where it is taken or refused under the first free one like it. Answers the path. */
  async giveFreely(file: string, path: string): Promise<string> {
    try {
      for (let free = path; ; free = await this.findFreePath(path)) if (await this.taken.give(file, free)) return free;
    } catch (error) {
      const fitting = findFittingPath(path, error);
      if (fitting === undefined) throw error;
      return this.giveFreely(file, fitting);
    }
  }

  private async change(
    name: "rename" | "move" | "copy",
    from: string,
    to: string,
    act: () => Promise<Outcome>,
  ): Promise<Outcome> {
    const touched = name === "copy" ? [to] : [from, to];
    this.whiteList.addFileToWhiteList(...touched);
    try {
      return await act();
    } catch (error) {
      this.whiteList.deleteWhiteList(...touched);
      const { code, message } = error as NodeJS.ErrnoException;
      FaultlogHelper.captureMessage(`fs.${name} exception code = ${code} message = ${message} from ${from} to ${to}`);
      throw error;
    }
  }

  /** Other programs hold files for a moment. */
  private async copyPatiently(from: string, to: string): Promise<"done"> {
    const { copy } = await import("fs-extra/esm");
    let errorCode = "";
    for (let attempt = 1; ; attempt++) {
      try {
        await copy(from, to);
        if (errorCode) lumiq.onEvent("fs_fail_copy_retry_success", { errorCode });
        return "done";
      } catch (error) {
        errorCode = codeOf(error);
        if (attempt === copyAttempts) {
          lumiq.onEvent("fs_fail_copy", { errorCode });
          throw error;
        }
        await delay(100);
      }
    }
  }
}

/** Where a path lies below the folder; undefined when it doesn't. By the texts alone. */
export function pathBelow(folder: string, path: string): string | undefined {
  return folder !== "" && path.startsWith(folder + sep) ? relative(folder, path) : undefined;
}

/** But for files that are as `served`, and leftovers of systems and programs; also in folders below. */
export async function isEmptyFolder(folder: string, served?: ServedFiles): Promise<boolean> {
  const entries = await readdir(folder, { withFileTypes: true });
  const siblings = entries.map(({ name }) => name);
  for (const entry of entries) {
    const isFolder = entry.isDirectory();
    if (!isFolder && !entry.isFile()) continue;
    const isOwn = DriveFileFilter.isNamedOddly(entry.name);
    // Whatever may be the member's own counts, also what is too new to go up.
    if (!isOwn && !DriveFileFilter.filterAmong({ name: entry.name, isFolder, siblings, mtimeMs: 0 })) continue;
    const path = join(folder, entry.name);
    if (!(isFolder ? await isEmptyFolder(path, served) : await isAsServed(path, served?.get(path)))) return false;
  }
  return true;
}
