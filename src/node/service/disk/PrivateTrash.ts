import { randomUUID } from "node:crypto";
import { appendFile, mkdir, readFile, rename, rm, rmdir, writeFile } from "node:fs/promises";
import { dirname, join, relative, sep } from "node:path";
import { Logger } from "@/common/logsink";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { tempFolderName, type DriveRoot } from "@/node/service/disk/DriveRoot";
import { findOpenFiles } from "@/node/service/disk/findOpenFiles";
import { HeldFiles, type Version } from "@/node/service/disk/HeldFiles";
import { identityOf, listNames, look, type FileState } from "@/node/service/disk/Stats";
import type { TakenFile } from "@/node/service/disk/TakenFiles";

/** As long as the program is used so many days more, a member can get back what was removed. */
const daysKept = 30;
const trashName = ".trash";
/** Holds the date on which a day's folder began. */
const dateFile = "date";
/** Holds a line for each file of the day that the server has, too. */
const servedFile = "served";

type Mark = {
  /** Set when the member has not removed it themselves: what a program still writes into it is to come back. */
  readonly isWithdrawn?: true;
  /** Of the file that a program may have open. Missing in notes of earlier versions. */
  readonly statIno?: string;
};
type Note = Version & Mark & { readonly path: string };

/** Where something was that lies at `place` in the drive folder, and so in its private trash; else empty. */
export function originOf(place: string): string {
  const [top, folder, _day, _removal, ...origin] = place.split(sep);
  return top === tempFolderName && folder === trashName ? origin.join(sep) : "";
}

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
  private readonly withdrawn = new HeldFiles();
  private today?: { readonly name: string; readonly folder: Promise<string> };

  constructor(private readonly root: Pick<DriveRoot, "getPath" | "tempFolder">) {}

  private get folder(): string {
    return join(this.root.tempFolder, trashName);
  }

  /** A copy that makes way. `state` is that in which the server has it, too. Answers where it lies now. */
  async withdraw(file: string, state: FileState, origin: string): Promise<string> {
    const mark = { isWithdrawn: true, statIno: state.statIno } as const;
    const place = await this.removePatiently(file, new Map([[origin, state]]), origin, mark);
    this.withdrawn.note(place, state);
    return place;
  }

  /** Withdrawn copies that the member wants no longer here, for the room that they take. What a program has open stays: it may write yet. */
  async release(files: ServedFiles): Promise<void> {
    const open = files.size > 0 ? await findOpenFiles(this.folder) : undefined;
    if (!open) return;
    for (const [path, served] of files)
      if (!open.has(relative(this.folder, path)) && (await isAsServed(path, served))) await this.drop(path);
  }

  private async drop(path: string): Promise<void> {
    await rm(path);
    for (let at = dirname(path); dirname(at) !== this.folder; at = dirname(at)) if (!(await canRemove(at))) break;
  }

  /** Withdrawn copies into which programs have written since. */
  async findWritten(): Promise<readonly TakenFile[]> {
    const written = await this.withdrawn.findWritten(this.folder);
    const root = this.root.getPath();
    return written.map(({ path }) => ({ path, origin: join(root, originOf(relative(root, path))) }));
  }

  /** A file or a whole folder, in one step. `served` holds files by the paths that they had below `origin`. */
  async remove(path: string, served = none): Promise<void> {
    await this.removePatiently(path, served, path);
  }

  private async removePatiently(path: string, served: ServedFiles, origin: string, mark: Mark = {}): Promise<string> {
    try {
      return await this.move(path, served, origin, mark);
    } catch (error) {
      const isFull = (error as NodeJS.ErrnoException).code === "ENOSPC";
      if (!isFull || !(await this.makeRoom())) throw error;
      return this.move(path, served, origin, mark);
    }
  }

  private async move(path: string, served: ServedFiles, origin: string, mark: Mark = {}): Promise<string> {
    const day = await this.openDay();
    const folder = randomUUID();
    const placeOf = (from: string): string => join(folder, relative(this.root.getPath(), from));
    const place = join(day, placeOf(origin));
    await mkdir(dirname(place), { recursive: true });
    const notes = Array.from(served, ([from, { size, mtimeMs }]): Note => ({ path: placeOf(from), size, mtimeMs, ...mark }));
    if (notes.length > 0) await appendFile(join(day, servedFile), notes.map((note) => `${JSON.stringify(note)}\n`).join(""));
    await rename(path, place);
    return place;
  }

  /** Days are counted, not dated: a clock that jumps begins a new day and empties nothing. */
  async autoClean(): Promise<void> {
    const today = await this.openDay();
    const days = await this.listDays();
    for (const day of days) await this.noteWithdrawn(join(this.folder, String(day)));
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

  /** The program may have ended before it could see what was written there. Nobody has a copy open that came here from another disk. */
  private async noteWithdrawn(day: string): Promise<void> {
    for (const note of await readNotes(day)) {
      const path = join(day, note.path);
      const found = note.isWithdrawn && (await look(path).catch(() => undefined));
      const isCopy = found && note.statIno !== undefined && identityOf(found) !== note.statIno;
      if (note.isWithdrawn && !isCopy) this.withdrawn.note(path, note);
    }
  }

  /** Answers how many went. What a program has written into, or may yet write into, stays. */
  private async dropServed(day: string): Promise<number> {
    let count = 0;
    let isAnyHeld = false; // it may still have to come back
    const notes = await readNotes(day);
    const open = notes.length > 0 ? await findOpenFiles(this.folder) : undefined;
    for (const served of notes) {
      const path = join(day, served.path);
      if (open?.has(relative(this.folder, path)) || !(await isAsServed(path, served))) {
        isAnyHeld ||= served.isWithdrawn === true && (await look(path)) !== undefined;
        continue;
      }
      await this.drop(path);
      count++;
    }
    if (!isAnyHeld) await rm(join(day, servedFile), { force: true });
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

  /** The oldest first. Fails when nobody can tell: what is removed would get into the oldest, and go with it. */
  private async listDays(): Promise<readonly number[]> {
    const names = await listNames(this.folder);
    return names
      .filter((name) => /^\d+$/.test(name))
      .map(Number)
      .sort((one, other) => one - other);
  }
}

async function readNotes(day: string): Promise<readonly Note[]> {
  const text = await readFile(join(day, servedFile), "utf8").catch(() => "");
  return text.split("\n").flatMap((line) => {
    try {
      return [JSON.parse(line) as Note];
    } catch {
      return []; // the last line is cut short when the program ended in it
    }
  });
}

const canRemove = (folder: string): Promise<boolean> =>
  rmdir(folder).then(
    () => true,
    () => false,
  );
