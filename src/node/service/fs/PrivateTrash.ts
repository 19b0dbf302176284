import { randomUUID } from "node:crypto";
import { appendFile, mkdir, readdir, readFile, rename, rm, rmdir, writeFile } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { Logger } from "@/common/logsink";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { DriveRoot } from "@/node/service/fs/DriveRoot";
import { look, type FileState } from "@/node/service/fs/Stats";

/** As long as the program is used so many days more, a member can get back what was removed. */
const daysKept = 30;
/** Holds the date on which a day's folder began. */
const dateFile = "date";
/** Holds a line for each file of the day that the server has, too. */
const servedFile = "served";

type Version = Pick<FileState, "size" | "mtimeMs">;
type Note = Version & { readonly path: string };

/** What files were when the server had the same, by their paths. They go for good sooner than others. */
export type ServedFiles = ReadonlyMap<string, Version>;
const none: ServedFiles = new Map();

export const versionColumns = ["diskPath", "baseSize", "localBaseMTime"] as const;

export const servedAmong = (
  copies: ReadonlyArray<Pick<FileItem, (typeof versionColumns)[number]>>,
  spaceFolder: string,
): ServedFiles => {
  const served = copies.filter(({ diskPath, baseSize }) => diskPath !== "" && baseSize !== "");
  return new Map(
    served.map(({ diskPath, baseSize, localBaseMTime }) => [
      join(spaceFolder, diskPath),
      { size: Number(baseSize), mtimeMs: Number(localBaseMTime) },
    ]),
  );
};

export async function isAsServed(path: string, served: Version | undefined): Promise<boolean> {
  const found = served && (await look(path));
  return found !== undefined && found.size === served?.size && found.mtimeMs === served.mtimeMs;
}

/** Where files go that the program removes from the drive folder: nobody else may have what is in them. */
export class PrivateTrash {
  private readonly log = new Logger("PrivateTrash");
  private today?: { readonly name: string; readonly folder: Promise<string> };

  constructor(private readonly root: Pick<DriveRoot, "getPath" | "tempFolder">) {}

  private get folder(): string {
    return join(this.root.tempFolder, ".trash");
  }

  /** A file or a whole folder, in one step. `served` holds files by the paths that they had below `origin`. */
  async remove(path: string, served = none, origin = path): Promise<void> {
    try {
      await this.move(path, served, origin);
    } catch (error) {
      const isFull = (error as NodeJS.ErrnoException).code === "ENOSPC";
      if (!isFull || !(await this.makeRoom())) throw error;
      await this.move(path, served, origin);
    }
  }

  private async move(path: string, served: ServedFiles, origin: string): Promise<void> {
    const day = await this.openDay();
    const folder = randomUUID();
    const placeOf = (from: string): string => join(folder, relative(this.root.getPath(), from));
    const place = join(day, placeOf(origin));
    await mkdir(dirname(place), { recursive: true });
    const notes = Array.from(served, ([from, { size, mtimeMs }]): Note => ({ path: placeOf(from), size, mtimeMs }));
    if (notes.length > 0) await appendFile(join(day, servedFile), notes.map((note) => `${JSON.stringify(note)}\n`).join(""));
    await rename(path, place);
  }

  /** Days are counted, not dated: a clock that jumps begins a new day and empties nothing. */
  async autoClean(): Promise<void> {
    const today = await this.openDay();
    const days = await this.listDays();
    for (const day of days.slice(0, -daysKept)) await rm(join(this.folder, String(day)), { recursive: true, force: true });
    for (const day of days.slice(-daysKept)) {
      const folder = join(this.folder, String(day));
      if (folder !== today) await this.dropServed(folder);
    }
  }

  /** For a disk that is full: whatever the server has goes now. False when there was nothing of the kind. */
  async makeRoom(): Promise<boolean> {
    let count = 0;
    for (const day of await this.listDays()) count += await this.dropServed(join(this.folder, String(day)));
    this.log.info(`the disk is full, ${count} files went`);
    return count > 0;
  }

  /** Answers how many went. A program may have gone on writing into a file: that one stays. */
  private async dropServed(day: string): Promise<number> {
    const notes = join(day, servedFile);
    let count = 0;
    for (const line of (await readFile(notes, "utf8").catch(() => "")).split("\n")) {
      const served = readServed(line);
      const path = served && join(day, served.path);
      if (!path || !(await isAsServed(path, served))) continue;
      await rm(path);
      for (let at = dirname(path); at !== day; at = dirname(at)) if (!(await canRemove(at))) break;
      count++;
    }
    await rm(notes, { force: true });
    return count;
  }

  private openDay(): Promise<string> {
    const date = new Date().toDateString();
    const { folder } = this;
    const name = join(folder, date); // the drive folder may have been moved
    if (this.today?.name !== name) {
      const opened = this.findDay(folder, date);
      this.today = { name, folder: opened };
      opened.catch(() => (this.today = undefined));
    }
    return this.today.folder;
  }

  private async findDay(folder: string, date: string): Promise<string> {
    const last = (await this.listDays()).at(-1) ?? 0;
    const latest = join(folder, String(last));
    if ((await readFile(join(latest, dateFile), "utf8").catch(() => "")) === date) return latest;
    const day = join(folder, String(last + 1));
    await mkdir(day, { recursive: true });
    await writeFile(join(day, dateFile), date);
    return day;
  }

  /** The oldest first. */
  private async listDays(): Promise<readonly number[]> {
    const names = await readdir(this.folder).catch((): string[] => []);
    return names
      .filter((name) => /^\d+$/.test(name))
      .map(Number)
      .sort((one, other) => one - other);
  }
}

/** The last line is cut short when the program ended in it. */
function readServed(line: string): Note | undefined {
  try {
    return JSON.parse(line) as Note;
  } catch {
    return undefined;
  }
}

const canRemove = (folder: string): Promise<boolean> =>
  rmdir(folder).then(
    () => true,
    () => false,
  );
