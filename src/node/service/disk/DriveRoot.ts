import type { Stats } from "node:fs";
import { stat } from "node:fs/promises";
import { dirname, join, sep } from "node:path";
import { askTogether } from "@/node/lib/askTogether";
import { readDriveMark } from "@/node/service/disk/DriveMark";
import { identityOf } from "@/node/service/disk/Stats";

/** Beside the companies' folders: what the program keeps for itself on the drive folder's volume. */
export const tempFolderName = ".Temp";

/** How often what lies there for a company has changed. */
type Counted = { readonly corpId: string; readonly count: number };

/** The folder in which the drive lies. Its disk may be away for a while, and another folder stand in its place. */
export class DriveRoot {
  /** The folder that the rows tell of, as long as the drive lies there; undefined until somebody has said which it is. */
  private held?: { readonly path: string; readonly identity: string; readonly counted?: Counted };

  /** One question after the other: each that a network disk leaves without an answer keeps one of the few threads for files. */
  private found: Promise<Stats | undefined> = Promise.resolve(undefined);

  constructor(readonly getPath: () => string) {}

  get tempFolder(): string {
    return join(this.getPath(), tempFolderName);
  }

  /** Empty as long as nobody has said which it is, and while it is away. */
  get identity(): string {
    return this.held?.identity ?? "";
  }

  /** From now on it is that one, and no other, nor an older copy of it. */
  hold(identity: string, counted?: Counted): void {
    this.held = { path: this.getPath(), identity, counted };
  }

  noteCount(counted: Counted): void {
    if (this.held) this.held = { ...this.held, counted };
  }

  /** Nothing in its place is touched before somebody holds it again. */
  lose(): void {
    this.held = { path: this.getPath(), identity: "" };
  }

  async isThere(): Promise<boolean> {
    if (this.held?.path !== this.getPath()) return true;
    const { identity, counted } = this.held;
    return identity !== "" && (await this.identify()) === identity && !(counted && (await this.isBehind(counted)));
  }

  /** Whether somebody has copied an older state over it. The mark alone may have been deleted. */
  private async isBehind({ corpId, count }: Counted): Promise<boolean> {
    const mark = await this.readMark().catch(() => undefined);
    return !mark || (mark.id !== "" && (mark.counts[corpId] ?? 0) < count);
  }

  private readonly readMark = askTogether(async (asked: readonly void[]) => {
    const mark = await readDriveMark(this.getPath());
    return asked.map(() => mark);
  });

  /** Of the folder that is there now; empty when there is none. Whoever does something in it asks before. */
  identify(): Promise<string> {
    return this.look();
  }

  private readonly look = askTogether(async (asked: readonly void[]) => {
    // Members move it to a larger disk and leave a link.
    this.found = this.found.then(() => stat(this.getPath()).catch(() => undefined));
    const found = await this.found;
    const identity = found?.isDirectory() ? `${found.dev}-${identityOf(found)}` : "";
    return asked.map(() => identity);
  });
}

/** Where the volume is mounted that holds the folder. */
export async function findVolume(folder: string): Promise<string> {
  const { dev } = await stat(folder);
  let at = folder;
  while (dirname(at) !== at && (await stat(dirname(at))).dev === dev) at = dirname(at);
  return at;
}

/** Whether the folder lay on that volume, and there is none now. What is made in its mount point would be hidden when it comes back. */
export async function isUnmounted(volume: string, folder: string): Promise<boolean> {
  if (volume === "" || (folder !== volume && !folder.startsWith(volume.endsWith(sep) ? volume : volume + sep))) return false;
  return (await findVolume(volume).catch(() => "")) !== volume;
}
