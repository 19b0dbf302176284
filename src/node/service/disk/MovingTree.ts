import { createHash } from "node:crypto";
import type { Stats } from "node:fs";
import { link, lstat, mkdir, readdir, readlink, rename, rm, symlink } from "node:fs/promises";
import { dirname, sep } from "node:path";
import { inChunks } from "@/common/utils/inChunks";
import { copyToNew } from "@/node/service/disk/copyToNew";
import { findOpenFiles } from "@/node/service/disk/findOpenFiles";
import { isAsCopied, OldPlace, pathIn, type CopiedEntry } from "@/node/service/disk/OldPlace";
import { look } from "@/node/service/disk/Stats";

const filesAtOnce = 16;
const mostPasses = 10;

/** Another volume, or one that can't hold two names of a file. */
const linkRefusals = new Set(["EXDEV", "EPERM", "ENOSYS", "EOPNOTSUPP", "ENOTSUP", "EMLINK"]);

const canMove = (entry: Stats): boolean => entry.isDirectory() || entry.isFile() || entry.isSymbolicLink();
/**
 * Copies a folder with all that is in it to another place, and notes there what has to go from the old one, which `OldPlace` sees to.
 * Whatever ends it in between, be it the power, leaves the old tree whole. People may go on working in it.
 */
export class MovingTree {
  /** What a move that was cut short has left here may go. */
  private readonly draft: string;
  /** What is at the new place too, by its path below the folder, as it was when it got there. */
  private readonly copied = new Map<string, CopiedEntry>();
  /** What programs have had open there meanwhile. */
  private readonly open = new Set<string>();

  constructor(
    private readonly from: string,
    private readonly to: string,
    /** Ends the copying. */
    private readonly signal?: AbortSignal,
  ) {
    this.draft = `${to}.moving`;
  }

  /** Fails when the new place can't hold it all. Then nothing is left there. */
  async copy(): Promise<void> {
    try {
      await rm(this.draft, { recursive: true, force: true });
      await mkdir(dirname(this.draft), { recursive: true });
      await mkdir(this.draft);
      for (let pass = 1; await this.catchUp(); pass++) {
        if (pass === mostPasses) throw new Error(`${this.from} does not stop changing`);
      }
      await this.noteOpen();
      await OldPlace.write(this.draft, this.from, this.copied, this.open);
      await rename(this.draft, this.to);
    } catch (error) {
      await rm(this.draft, { recursive: true, force: true });
      throw error;
    }
  }

  async removeCopy(): Promise<void> {
    await rm(this.to, { recursive: true, force: true });
  }

  private async noteOpen(): Promise<void> {
    for (const place of (await findOpenFiles(this.from)) ?? []) this.open.add(place);
  }

  /** Compares the whole tree with its copy and mends what differs. False when nothing did. */
  private async catchUp(): Promise<boolean> {
    await this.noteOpen();
    const gone = new Set(this.copied.keys());
    let isChanged = false;

    /** What goes while it is looked at is seen to by the next pass. */
    const orGone = async <Result>(path: string, act: () => Promise<Result>, instead: Result): Promise<Result> => {
      try {
        return await act();
      } catch (error) {
        if (path === "" || (await look(pathIn(this.from, path)))) throw error;
        isChanged = true;
        await rm(pathIn(this.draft, path), { recursive: true, force: true });
        return instead;
      }
    };
    const compare = async (path: string): Promise<boolean> => {
      const now = await lstat(pathIn(this.from, path));
      if (!canMove(now)) return false;
      const known = this.copied.get(path);
      gone.delete(path);
      if (known && isAsCopied(known, now)) await this.check(path, now);
      else {
        isChanged = true;
        if (known) await rm(pathIn(this.draft, path), { recursive: true });
        this.copied.set(path, await copyEntry(pathIn(this.from, path), pathIn(this.draft, path), now));
      }
      return now.isDirectory();
    };
    const walk = async (folder: string): Promise<void> => {
      const names = await orGone(folder, () => readdir(pathIn(this.from, folder), "latin1"), []);
      const paths = names.map((name) => (folder === "" ? name : folder + sep + name));
      for (const chunk of inChunks(paths, filesAtOnce)) {
        this.signal?.throwIfAborted();
        const running = chunk.map((path) => orGone(path, () => compare(path), false));
        const areFolders = await Promise.all(running).finally(() => Promise.allSettled(running)); // nobody writes on after a failure
        for (const path of chunk.filter((_path, at) => areFolders[at])) await walk(path);
      }
    };
    await walk("");

    for (const path of gone) {
      await rm(pathIn(this.draft, path), { recursive: true, force: true });
      this.copied.delete(path);
    }
    return isChanged || gone.size > 0;
  }

  private async check(path: string, { size }: Stats): Promise<void> {
    const copy = await lstat(pathIn(this.draft, path));
    if (!copy.isDirectory() && copy.size !== size) throw new Error(`the copy of ${path} is not whole`);
  }
}

/** Answers by what it is known whether the original stays as it was copied. `entry` is what was found before. */
export async function copyEntry(original: Buffer, copy: Buffer, entry: Stats): Promise<CopiedEntry> {
  const { mode, ino, size, mtimeMs, ctimeMs } = entry;
  const copied: CopiedEntry = { mode, ino, size, mtimeMs };
  if (entry.isSymbolicLink()) {
    await symlink(await readlink(original, "buffer"), copy);
    return copied;
  }
  if (entry.isDirectory()) await mkdir(copy, { mode: mode | 0o700 });
  else if (await canLink(original, copy)) return copied;
  else if (!entry.isFile()) throw new Error("neither a file nor a folder"); // to open a pipe would be to wait for ever
  else Object.assign(copied, { ctimeMs, md5: await copyContent(original, copy) });
  await copyAttributes(String(original), String(copy));
  return copied;
}

/** Answers the digest of what was copied; none where the disk has made the copy without reading. */
async function copyContent(original: Buffer, copy: Buffer): Promise<string | undefined> {
  const hash = createHash("md5");
  let readBytes = 0;
  // Never over another file: the new volume may take two names for one.
  const { size } = await copyToNew(original, copy, (part) => {
    hash.update(part);
    readBytes += part.length;
  });
  return readBytes === size ? hash.digest("hex") : undefined;
}

/** On the same volume a second name is enough. It takes neither time nor room, and the file stays the one that is known. */
async function canLink(original: Buffer, copy: Buffer): Promise<boolean> {
  try {
    await link(original, copy);
    return true;
  } catch (error) {
    if (linkRefusals.has(String((error as NodeJS.ErrnoException).code))) return false;
    throw error;
  }
}

/** They say which file of the drive it is. Some volumes keep none, and do without. */
async function copyAttributes(original: string, copy: string): Promise<void> {
  if (process.platform === "win32") return; // has none of this kind
  const { getAttribute, listAttributes, setAttribute } = await import("fs-xattr");
  const names = await listAttributes(original).catch((): string[] => []);
  for (const name of names) await setAttribute(copy, name, await getAttribute(original, name)).catch(() => {});
}
