import { createHash, randomUUID } from "node:crypto";
import { closeSync, existsSync, lstatSync, openSync, renameSync } from "node:fs";
import { link, mkdir, readdir, rename, rm, rmdir, unlink } from "node:fs/promises";
import { dirname, join, relative, sep } from "node:path";
import { copyToNew } from "@/node/service/disk/copyToNew";
import { HeldFiles } from "@/node/service/disk/HeldFiles";
import { tempFolderName, type DriveRoot } from "@/node/service/disk/DriveRoot";
import { FileWalker } from "@/node/service/disk/FileWalker";
import { identityOf, listNames, look } from "@/node/service/disk/Stats";

/** Volumes that can't hold two names of a file. */
const linkRefusals = new Set(["EPERM", "ENOSYS", "EOPNOTSUPP", "ENOTSUP", "EMLINK"]);

/** A file that was out of its place when the program ended or the drive folder's disk went away. */
export type TakenFile = { readonly path: string; readonly origin: string };

/**
 * The two moves by which files change their places in the drive folder. Members save at any moment, so to look first and then to
 * rename over what is there would lose files: a file is taken away, and given a name only where nothing stands.
 */
export class TakenFiles {
  /** By the folders that they lie in. Somebody sees to them at this moment. */
  private readonly inWork = new Set<string>();
  /** On their way to places on other disks, or to the member's own. */
  private readonly copies = new Set<string>();
  /** Those that have got a place again. */
  readonly given = new HeldFiles();

  constructor(private readonly root: Pick<DriveRoot, "getPath" | "tempFolder">) {}

  private get folder(): string {
    return join(this.root.tempFolder, ".taken");
  }

  /** Answers where it lies meanwhile: the path tells where it was, should the program end now. */
  async take(path: string): Promise<string> {
    const top = randomUUID();
    const place = join(this.folder, top, relative(this.root.getPath(), path));
    this.inWork.add(top);
    try {
      await mkdir(dirname(place), { recursive: true });
      await rename(path, place);
    } catch (error) {
      await this.leave(place);
      throw error;
    }
    return place;
  }

  /** False when something stands there: then the file is still where it was. */
  async give(file: string, to: string): Promise<boolean> {
    try {
      await link(file, to);
      await unlink(file);
    } catch (error) {
      const { code = "" } = error as NodeJS.ErrnoException;
      if (code === "EEXIST") return false;
      if (code === "EXDEV") return this.giveCopy(file, to);
      if (!linkRefusals.has(code)) throw error;
      if (!giveAtOnce(file, to)) return false;
    }
    const found = file.startsWith(this.folder + sep) ? await look(to) : undefined;
    if (found?.isFile()) this.given.note(to, found);
    await this.leave(file);
    return true;
  }

  /** Into which programs have written since. They may go on. */
  async findWritten(): Promise<readonly string[]> {
    const written = await this.given.findWritten(this.root.getPath());
    for (const { path, version } of written) this.given.note(path, version);
    return written.map(({ path }) => path);
  }

  /** What nobody sees to any more. */
  async list(): Promise<readonly TakenFile[]> {
    const found: TakenFile[] = [];
    for (const place of await listNames(this.folder)) {
      if (this.inWork.has(place)) continue;
      const top = join(this.folder, place);
      const entries = await readdir(top, { recursive: true, withFileTypes: true });
      const files = entries.filter((entry) => !entry.isDirectory()).map((entry) => join(entry.parentPath, entry.name));
      if (files.length === 0) await rm(top, { recursive: true, force: true });
      for (const path of files) found.push({ path, origin: join(this.root.getPath(), relative(top, path)) });
    }
    return found;
  }

  /** One that was cut off between its two names loses the new one: no row knows of that yet. */
  async dropNewName(file: string): Promise<void> {
    const stats = await look(file);
    if (!stats?.isFile() || stats.nlink === 1) return;
    const root = this.root.getPath();
    for (const name of await listNames(root)) {
      if (name === tempFolderName) continue;
      const place = await FileWalker.searchFileByInode(join(root, name), identityOf(stats)).catch(() => null); // some may be closed
      if (place !== null) return unlink(place);
    }
  }

  /** Removes the folders that led to a taken file. One that is still there goes back to its place when the drive folder is opened. */
  async leave(file: string): Promise<void> {
    const { folder } = this;
    this.inWork.delete(relative(folder, file).split(sep)[0]!);
    for (let at = dirname(file); at.startsWith(folder) && at !== folder; at = dirname(at)) {
      if (
        !(await rmdir(at).then(
          () => true,
          () => false,
        ))
      )
        return;
    }
  }

  /**
   * Has a whole copy beside `to` while `act` gives it its name. Should the program end meanwhile, the next try finds what is left there: it
   * has the same name.
   */
  async whileCopied<Result>(file: string, to: string, act: (copy: string) => Promise<Result>): Promise<Result> {
    const usual = join(dirname(to), `.~${createHash("md5").update(file).digest("hex")}`);
    const copy = this.copies.has(usual) ? join(dirname(to), `.~${randomUUID()}`) : usual;
    this.copies.add(copy);
    try {
      await rm(copy, { force: true });
      await copyToNew(file, copy);
      return await act(copy);
    } finally {
      await rm(copy, { force: true });
      this.copies.delete(copy);
    }
  }

  private async giveCopy(file: string, to: string): Promise<boolean> {
    if ((await look(to)) || !(await this.whileCopied(file, to, (copy) => this.give(copy, to)))) return false;
    await rm(file);
    await this.leave(file);
    return true;
  }
}

/** The name is claimed by an empty file, which the real one replaces before anybody else gets a turn in this process. */
function giveAtOnce(file: string, to: string): boolean {
  // The member has put a folder there right before it was taken. It replaces none that holds something.
  if (lstatSync(file).isDirectory()) {
    if (existsSync(to)) return false;
    renameSync(file, to);
    return true;
  }
  try {
    closeSync(openSync(to, "wx"));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") return false;
    throw error;
  }
  renameSync(file, to);
  return true;
}
