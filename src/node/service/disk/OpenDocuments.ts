import { basename, dirname, join, sep } from "node:path";
import type { DriveRoot } from "@/node/service/disk/DriveRoot";
import { listOpenFiles } from "@/node/service/disk/findOpenFiles";
import { listNames, look } from "@/node/service/disk/Stats";

/** Office programs put one beside each document that they have open. It outlives a crash. */
const ownerName = /^(?:\.~|~\$)/;
const ownersOf = (name: string): readonly string[] => [`.~lock.${name}#`, `.~${name}`, `~$${name}`, `~$${name.slice(2)}`];

/** Between two writes of a program that saves a large document. */
const savingMs = 10_000;
/** A program that has ended in the middle of it, or never closes a file, is not waited for any longer. */
export const longestSaveMs = 120_000;
/** Logs and databases are written to without end: they are no next version of anything. */
const longestWriteMs = 3_600_000;
/** To ask the system takes a while, and whole folders get other names at once. */
const answerMs = 1_000;

/**
 * Documents that office programs have open. They save where they have found a document, be it elsewhere by now: they write a new file
 * beside that place and give it the name. Systems for which an open file may change its place tell nobody of that.
 */
export class OpenDocuments {
  /** What all programs have open in the drive folder. */
  private last = { askedMs: -Infinity, open: Promise.resolve<ReadonlyMap<string, boolean>>(new Map()) };

  constructor(private readonly root: Pick<DriveRoot, "getPath">) {}

  /** Also a folder with such a document somewhere in it. */
  async isInUse(path: string, isFolder: boolean): Promise<boolean> {
    if (!isFolder) return (await hasOwner(path)) && ((await this.findOpen()).has(path) || this.isBeingSaved(path));
    for (const file of (await this.findOpen()).keys()) {
      if (!file.startsWith(path + sep)) continue;
      if ((await hasOwner(file)) || ((await isDraft(file)) && (await holdsOwner(dirname(file))))) return true;
    }
    return false;
  }

  /** A program is writing the file that will replace the document. */
  async isBeingSaved(path: string): Promise<boolean> {
    if (!(await hasOwner(path))) return false;
    for (const file of (await this.findOpen()).keys())
      if (file !== path && dirname(file) === dirname(path) && (await isDraft(file))) return true;
    return false;
  }

  /** A program has made the file, is still writing to it and has it open: perhaps it is the next version of another one. */
  async isBeingMade(path: string): Promise<boolean> {
    const found = await look(path);
    if (!found) return false;
    const { ctimeMs, birthtimeMs } = found;
    const isNew = Math.abs(Date.now() - (birthtimeMs || ctimeMs)) < longestWriteMs; // some disks tell no times of birth
    return isNew && Math.abs(Date.now() - ctimeMs) < longestSaveMs && (await this.findOpen()).get(path) === true;
  }

  /** By their paths, and whether somebody can write to them. */
  private findOpen(): Promise<ReadonlyMap<string, boolean>> {
    const now = performance.now();
    if (now - this.last.askedMs > answerMs) this.last = { askedMs: now, open: this.ask() };
    return this.last.open;
  }

  private async ask(): Promise<ReadonlyMap<string, boolean>> {
    const root = this.root.getPath();
    const open = await listOpenFiles(root).catch(() => undefined);
    return new Map(Array.from(open ?? [], ([place, isWritable]) => [join(root, place), isWritable]));
  }
}

const isThere = async (path: string): Promise<boolean> => (await look(path).catch(() => undefined)) !== undefined;

async function hasOwner(path: string): Promise<boolean> {
  const areThere = await Promise.all(ownersOf(basename(path)).map((name) => isThere(join(dirname(path), name))));
  return areThere.includes(true);
}

const holdsOwner = async (folder: string): Promise<boolean> =>
  (await listNames(folder).catch(() => [])).some((name) => ownerName.test(name));

async function isDraft(path: string): Promise<boolean> {
  if (path.endsWith(".tmp")) return true;
  const found = await look(path).catch(() => undefined);
  return found !== undefined && Math.abs(Date.now() - found.mtimeMs) < savingMs;
}
