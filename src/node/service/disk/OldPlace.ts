import { randomUUID } from "node:crypto";
import type { Stats } from "node:fs";
import { appendFile, lstat, readdir, readFile, rm, rmdir, stat, writeFile } from "node:fs/promises";
import { join, sep } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { markerName } from "@/common/node/encodeFileName";
import { orNothing } from "@/common/node/orNothing";
import { Logger } from "@/common/logsink";
import { readDriveMark, writeDriveMark } from "@/node/service/disk/DriveMark";
import { findVolume, isUnmounted } from "@/node/service/disk/DriveRoot";
import { findOpenFiles } from "@/node/service/disk/findOpenFiles";
import { listNames } from "@/node/service/disk/Stats";

/** What tells whether an entry is as it was when it was copied. */
export type CopiedEntry = Pick<Stats, "mode" | "ino" | "size" | "mtimeMs"> & {
  /** Not known where a second name was enough: that changes it. */
  readonly ctimeMs?: number;
  /** Of the content that was copied, where that was read. */
  readonly md5?: string;
  /** Where the copy lies below the new place, when it was brought there after the move. */
  readonly broughtTo?: string;
};

/** Something that was saved there since, or that has changed. */
export type LeftEntry = {
  /** Byte for byte. */
  readonly path: Buffer;
  /** Below the old place. */
  readonly place: string;
  readonly stats: Stats;
  /** As it was copied; undefined when it is new. */
  readonly copied?: CopiedEntry;
};

/** The last ones are missing in notes of earlier versions. */
type NotedEntry = [
  path: string,
  mode: number,
  ino: number,
  size: number,
  mtimeMs: number,
  ctimeMs?: number | null,
  md5?: string | null,
  broughtTo?: string | null,
];

const noteOf = (path: string, { mode, ino, size, mtimeMs, ctimeMs, md5, broughtTo }: CopiedEntry): string =>
  JSON.stringify([path, mode, ino, size, mtimeMs, ctimeMs, md5, broughtTo] satisfies NotedEntry);

/** The program may have ended in the middle of the last line. */
function readNoted(line: string): ReadonlyArray<readonly [string, CopiedEntry]> {
  try {
    const [path, mode, ino, size, mtimeMs, ctimeMs, md5, broughtTo] = JSON.parse(line) as NotedEntry;
    const known = { ctimeMs: ctimeMs ?? undefined, md5: md5 ?? undefined, broughtTo: broughtTo ?? undefined };
    return [[path, { mode, ino, size, mtimeMs, ...known }]];
  } catch {
    return [];
  }
}

/** No file has this time. */
const never = -1;
const notePrefix = `${markerName}.moved-`;
const folderMode = 0o040000;
const kindMask = 0o170000;
const isFolderMode = ({ mode }: Pick<Stats, "mode">): boolean => (mode & kindMask) === folderMode;

export const isAsCopied = (one: CopiedEntry, other: CopiedEntry): boolean =>
  isFolderMode(one)
    ? isFolderMode(other)
    : one.mode === other.mode &&
      one.ino === other.ino &&
      one.size === other.size &&
      one.mtimeMs === other.mtimeMs &&
      (one.ctimeMs === undefined || one.ctimeMs === other.ctimeMs); // the other time can be put back

/** Names are kept byte for byte, as "latin1" holds them: those from old archives are no text in UTF-8. */
export const pathIn = (folder: string, path: string): Buffer =>
  path === "" ? Buffer.from(folder) : Buffer.concat([Buffer.from(folder + sep), Buffer.from(path, "latin1")]);

/** As the system spells it. */
const textOf = (path: string): string => Buffer.from(path, "latin1").toString();

/**
 * Where a folder lay before it was moved. It is noted at the new place, with what was copied, until nothing is left there: programs go on
 * saving at the old path, and the move may be cut short.
 */
export class OldPlace {
  private readonly log = new Logger("OldPlace");

  /** Where files of the new place have their second names here. */
  private device = NaN;
  /** What programs have open here: they go on saving into it. */
  private open: ReadonlySet<string> = new Set();

  private constructor(
    private readonly root: string,
    private readonly note: string,
    private readonly from: string,
    private readonly volume: string,
    private readonly copied: Map<string, CopiedEntry>,
  ) {}

  /**
   * `copy` holds all that is in `copied`, and is about to be the folder. What was `open` meanwhile may have changed without any of its times:
   * programs write through maps.
   */
  static async write(
    copy: string,
    from: string,
    copied: ReadonlyMap<string, CopiedEntry>,
    open: ReadonlySet<string>,
  ): Promise<void> {
    const lines = Array.from(copied, ([path, entry]) =>
      noteOf(path, entry.ctimeMs !== undefined && open.has(textOf(path)) ? { ...entry, ctimeMs: never } : entry),
    );
    const text = [JSON.stringify([from, await findVolume(from)]), ...lines].join("\n");
    await writeFile(join(copy, notePrefix + randomUUID()), text, { flush: true });
  }

  /** Those of the folder at `root`. */
  static async list(root: string): Promise<readonly OldPlace[]> {
    const notes = (await listNames(root)).filter((name) => name.startsWith(notePrefix)).map((name) => join(root, name));
    return Promise.all(notes.map((note) => OldPlace.read(root, note)));
  }

  private static async read(root: string, note: string): Promise<OldPlace> {
    const [head = "", ...lines] = (await readFile(note, "utf8")).split("\n");
    const [from, volume] = JSON.parse(head) as [string, string];
    return new OldPlace(root, note, from, volume, new Map(lines.flatMap(readNoted)));
  }

  /**
   * Answers whether nothing is left. What is as it was copied goes: it may have another name at the new place by now, or be deleted. For
   * all else `bring` has to see to it that it is at the new place, too, once nobody has written to it for `quietMs`, and answers what it has
   * copied. What a program has open stays.
   */
  async clear(
    bring: (entry: LeftEntry) => Promise<CopiedEntry | undefined>,
    quietMs: number,
    signal?: AbortSignal,
  ): Promise<boolean> {
    if (!(await stat(this.from).catch(orNothing))?.isDirectory()) {
      if (await isUnmounted(this.volume, this.from)) return false;
      return this.forget();
    }
    // Somebody has made another folder there.
    if ((await readDriveMark(this.from)).id !== (await readDriveMark(this.root)).id) return this.forget();
    this.device = (await stat(this.root)).dev;
    await this.findOpen();
    const left = await this.sweep("", signal);
    if (left.length > 0) {
      await delay(quietMs);
      await this.findOpen();
    }
    for (const entry of left) {
      signal?.throwIfAborted();
      try {
        const now = await lstat(entry.path);
        if (!isAsCopied(entry.stats, now) || this.open.has(entry.place)) continue;
        const copied = await bring(entry);
        if (copied) await this.noteCopied(entry, copied);
        if (now.isDirectory()) continue;
        const brought = await lstat(entry.path);
        if (brought.nlink > now.nlink || isAsCopied(now, brought)) await rm(entry.path);
      } catch (error) {
        this.log.warn("left where it was:", entry.place, error);
      }
    }
    for (const { path, stats } of left.toReversed()) if (stats.isDirectory()) await rmdir(path).catch(() => {});
    if (left.length > 0) await this.sweep("", signal);
    return (await this.removeTop()) && this.forget();
  }

  /** What is saved there next is the next version of that. */
  private async noteCopied({ path }: LeftEntry, copied: CopiedEntry): Promise<void> {
    const place = path.toString("latin1", Buffer.byteLength(this.from + sep));
    await appendFile(this.note, `\n${noteOf(place, copied)}`);
    this.copied.set(place, copied);
  }

  private async findOpen(): Promise<void> {
    this.open = (await findOpenFiles(this.from)) ?? new Set();
  }

  private async forget(): Promise<true> {
    await rm(this.note, { force: true });
    return true;
  }

  /** Removes what was copied, and answers the rest, a folder before what is in it. */
  private async sweep(folder: string, signal?: AbortSignal): Promise<LeftEntry[]> {
    const left: LeftEntry[] = [];
    for (const name of await readdir(pathIn(this.from, folder), "latin1")) {
      signal?.throwIfAborted();
      if (folder === "" && name === markerName) continue;
      const place = folder === "" ? name : folder + sep + name;
      const path = pathIn(this.from, place);
      try {
        const stats = await lstat(path);
        const copied = this.copied.get(place);
        if (!stats.isDirectory()) {
          // Written to at the new place, perhaps, where it has another name.
          const isThere = copied?.ino === stats.ino && stats.nlink > 1 && stats.dev === this.device;
          if (isThere) await rm(path);
          else if (this.open.has(textOf(place))) continue;
          else if (copied && isAsCopied(copied, stats)) await rm(path);
          else left.push({ path, place: textOf(place), stats, copied });
          continue;
        }
        if (!copied) left.push({ path, place: textOf(place), stats });
        for (const entry of await this.sweep(place, signal)) left.push(entry);
        if (copied) await rmdir(path).catch(() => {});
      } catch (error) {
        signal?.throwIfAborted();
        this.log.warn("left where it was:", place, error);
      }
    }
    return left;
  }

  /** The mark goes last: by it the folder is known again. */
  private async removeTop(): Promise<boolean> {
    const names = await readdir(this.from);
    if (names.some((name) => name !== markerName)) return false;
    const mark = await readDriveMark(this.from);
    await rm(join(this.from, markerName), { force: true });
    try {
      await rmdir(this.from);
      return true;
    } catch (error) {
      this.log.warn("the old folder stays:", error);
      if (mark.id !== "") await writeDriveMark(this.from, mark);
      return false;
    }
  }
}
