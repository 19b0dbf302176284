import { randomUUID } from "node:crypto";
import type { Stats } from "node:fs";
import { lstat, readdir, readFile, rm, rmdir, stat, writeFile } from "node:fs/promises";
import { join, sep } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { markerName } from "@/common/node/encodeFileName";
import { orNothing } from "@/common/node/orNothing";
import { Logger } from "@/common/logsink";
import { readDriveMark, writeDriveMark } from "@/node/service/disk/DriveMark";
import { findVolume, isUnmounted } from "@/node/service/disk/DriveRoot";
import { listNames } from "@/node/service/disk/Stats";

/** What tells whether an entry is as it was when it was copied. */
type CopiedEntry = Pick<Stats, "mode" | "ino" | "size" | "mtimeMs">;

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

const notePrefix = `${markerName}.moved-`;
const folderMode = 0o040000;
const kindMask = 0o170000;
const isFolderMode = ({ mode }: Pick<Stats, "mode">): boolean => (mode & kindMask) === folderMode;

export const isAsCopied = (one: CopiedEntry, other: CopiedEntry): boolean =>
  isFolderMode(one)
    ? isFolderMode(other)
    : one.mode === other.mode && one.ino === other.ino && one.size === other.size && one.mtimeMs === other.mtimeMs;

/** Names are kept byte for byte, as "latin1" holds them: those from old archives are no text in UTF-8. */
export const pathIn = (folder: string, path: string): Buffer =>
  path === "" ? Buffer.from(folder) : Buffer.concat([Buffer.from(folder + sep), Buffer.from(path, "latin1")]);

/**
 * Where a folder lay before it was moved. It is noted at the new place, with what was copied, until nothing is left there: programs go on
 * saving at the old path, and the move may be cut short.
 */
export class OldPlace {
  private readonly log = new Logger("OldPlace");

  /** Where files of the new place have their second names here. */
  private device = NaN;

  private constructor(
    private readonly root: string,
    private readonly note: string,
    private readonly from: string,
    private readonly volume: string,
    private readonly copied: ReadonlyMap<string, CopiedEntry>,
  ) {}

  /** `copy` holds all that is in `copied`, and is about to be the folder. */
  static async write(copy: string, from: string, copied: ReadonlyMap<string, CopiedEntry>): Promise<void> {
    const lines = Array.from(copied, ([path, { mode, ino, size, mtimeMs }]) => JSON.stringify([path, mode, ino, size, mtimeMs]));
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
    const copied = lines.map((line) => {
      const [path, mode, ino, size, mtimeMs] = JSON.parse(line) as [string, number, number, number, number];
      return [path, { mode, ino, size, mtimeMs }] as const;
    });
    return new OldPlace(root, note, from, volume, new Map(copied));
  }

  /**
   * Answers whether nothing is left. What is as it was copied goes: it may have another name at the new place by now, or be deleted. For
   * all else `bring` has to see to it that it is at the new place, too, once nobody has written to it for `quietMs`.
   */
  async clear(bring: (entry: LeftEntry) => Promise<void>, quietMs: number, signal?: AbortSignal): Promise<boolean> {
    if (!(await stat(this.from).catch(orNothing))?.isDirectory()) {
      if (await isUnmounted(this.volume, this.from)) return false;
      return this.forget();
    }
    // Somebody has made another folder there.
    if ((await readDriveMark(this.from)).id !== (await readDriveMark(this.root)).id) return this.forget();
    this.device = (await stat(this.root)).dev;
    const left = await this.sweep("", signal);
    if (left.length > 0) await delay(quietMs);
    for (const entry of left) {
      signal?.throwIfAborted();
      try {
        const now = await lstat(entry.path);
        if (!isAsCopied(entry.stats, now)) continue;
        await bring(entry);
        if (!now.isDirectory() && isAsCopied(now, await lstat(entry.path))) await rm(entry.path);
      } catch (error) {
        this.log.warn("left where it was:", entry.place, error);
      }
    }
    for (const { path, stats } of left.toReversed()) if (stats.isDirectory()) await rmdir(path).catch(() => {});
    if (left.length > 0) await this.sweep("", signal);
    return (await this.removeTop()) && this.forget();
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
          if (isThere || (copied && isAsCopied(copied, stats))) await rm(path);
          else left.push({ path, place: Buffer.from(place, "latin1").toString(), stats, copied });
          continue;
        }
        if (!copied) left.push({ path, place: Buffer.from(place, "latin1").toString(), stats });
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
