import { constants, type Dirent, type Stats } from "node:fs";
import { access, lstat, readdir, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { Logger } from "@/common/logsink";
import { inChunks } from "@/common/utils/inChunks";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { DriveFileFilter } from "@/node/service/fs/DriveFileFilter";

const maxBatchFileCount = 100;

/** A folder that entries of this machine go into. But for the one that all go into, the server gets it on the way. */
export class MissionTreeParam {
  /** The server's id; empty until it is there. */
  fileRemoteId = "";
  /** The top of a space has none. */
  row?: FileItem;
  /** The server has not made it: its failure stands for all that is in it. */
  hasFailed = false;

  constructor(
    readonly filePath = "",
    readonly father?: MissionTreeParam,
  ) {}

  get name(): string {
    return basename(this.filePath);
  }
}

export type MissionFileParam = { readonly filePath: string; readonly father: MissionTreeParam; readonly size: number };
export type LostPath = Pick<MissionFileParam, "filePath" | "father"> & { readonly errorCode?: number };

export type Batch = {
  /** Each after the one that it lies in. */
  readonly folders: readonly MissionTreeParam[];
  readonly files: readonly MissionFileParam[];
};

/** Pipes and the like can't, and links may lead anywhere. */
export const canGoUp = (entry: Dirent): boolean => entry.isFile() || entry.isDirectory();

/** Reads files and whole folders for an upload, in batches. What the caller does with a batch is done before the next one is read. */
export class LocalWalk {
  /** What could not be read, and whatever comes after `interrupt`. The caller takes them out. */
  readonly lost: LostPath[] = [];
  private readonly log = new Logger("node/service/MissionInitiator");
  private folders: MissionTreeParam[] = [];
  private files: MissionFileParam[] = [];
  private readonly unread: MissionTreeParam[] = [];
  /** What has not been looked at: of the chosen paths, or of the folder that is being read. */
  private listAhead: () => readonly LostPath[] = () => [];
  private isInterrupted = false;

  /** No more is sent. The folders that are there already are still read, so that nothing in them is forgotten. */
  interrupt(): void {
    this.isInterrupted = true;
  }

  /** What comes after the last batch. A folder with an id is on the server: only what is in it has still to go. */
  listRest(): ReadonlyArray<LostPath & { readonly madeId?: string }> {
    const folders = this.unread.filter(({ hasFailed }) => !hasFailed);
    return [
      ...this.listAhead(),
      ...folders.map(({ filePath, father, fileRemoteId: madeId }) => ({ filePath, father: father!, madeId })),
    ];
  }

  async *read(paths: readonly string[], top: MissionTreeParam): AsyncGenerator<Batch> {
    const siblings = new Map<string, readonly string[]>();
    for (const [at, filePath] of paths.entries()) {
      this.listAhead = () => paths.slice(at + 1).map((path) => ({ filePath: path, father: top }));
      const place = dirname(filePath);
      if (!siblings.has(place)) siblings.set(place, await readdir(place).catch(() => []));
      await this.takeChosen(filePath, top, siblings.get(place)!);
      if (this.isFull()) yield this.takeBatch();
    }
    for (let folder = this.unread.pop(); folder; folder = this.unread.pop()) yield* this.readFolder(folder);
    if (this.folders.length + this.files.length > 0) yield this.takeBatch();
  }

  /** A link stands for what it leads to: the member has chosen that. */
  private async takeChosen(filePath: string, father: MissionTreeParam, siblings: readonly string[]): Promise<void> {
    try {
      const found = await stat(filePath);
      const isFolder = found.isDirectory();
      if (!DriveFileFilter.filterAmong({ name: basename(filePath), isFolder, siblings }))
        return this.leaveOut({ filePath, father });
      if (isFolder) await this.takeFolder(filePath, father);
      else if (found.isFile()) this.takeFile({ filePath, father, size: found.size });
      else throw new Error("unSupported file type"); // reading a pipe would never end
    } catch (error) {
      this.lose({ filePath, father }, error);
    }
  }

  private async *readFolder(father: MissionTreeParam): AsyncGenerator<Batch> {
    if (father.hasFailed) return;
    let entries: readonly Dirent[];
    try {
      entries = await readdir(father.filePath, { withFileTypes: true });
    } catch (error) {
      return this.lose({ filePath: father.filePath, father: father.father! }, error);
    }
    const siblings = entries.map(({ name }) => name);
    let lookedAt = 0;
    this.listAhead = () =>
      entries
        .slice(lookedAt)
        .filter(canGoUp)
        .map(({ name }) => ({ filePath: join(father.filePath, name), father }));
    for (const some of inChunks(entries, maxBatchFileCount)) {
      // Side by side: earlier batches are going up, and keep the disk so busy that each answer takes a while.
      const looks = some.map(({ name }) => lstat(join(father.filePath, name)));
      await Promise.allSettled(looks);
      for (const [at, entry] of some.entries()) {
        if (father.hasFailed) return;
        lookedAt++;
        await this.takeEntry(entry, looks[at]!, father, siblings);
        if (this.isFull()) yield this.takeBatch();
      }
    }
  }

  private async takeEntry(
    entry: Dirent,
    look: Promise<Stats>,
    father: MissionTreeParam,
    siblings: readonly string[],
  ): Promise<void> {
    const filePath = join(father.filePath, entry.name);
    try {
      if (entry.isDirectory()) await this.takeFolder(filePath, father);
      else if (!entry.isFile()) this.log.info("unSupported file type", filePath);
      else if (!DriveFileFilter.filterAmong({ name: entry.name, isFolder: false, siblings })) this.leaveOut({ filePath, father });
      else this.takeFile({ filePath, father, size: (await look).size });
    } catch (error) {
      this.lose({ filePath, father }, error);
    }
  }

  /** One that can't be read is not made: a retry would make it again. */
  private async takeFolder(filePath: string, father: MissionTreeParam): Promise<void> {
    await access(filePath, constants.R_OK | constants.X_OK);
    if (this.isInterrupted) return void this.lost.push({ filePath, father });
    const folder = new MissionTreeParam(filePath, father);
    this.folders.push(folder);
    this.unread.push(folder);
  }

  private takeFile(file: MissionFileParam): void {
    if (this.isInterrupted) this.lost.push(file);
    else this.files.push(file);
  }

  /** Nobody misses leftovers of programs. */
  private leaveOut(path: LostPath): void {
    if (DriveFileFilter.isNamedOddly(basename(path.filePath))) this.lose(path, "its name");
    else this.log.info("DriveFileFilter ignore", path.filePath);
  }

  private lose(path: LostPath, error: unknown): void {
    this.log.warn("not read, and so not uploaded:", path.filePath, error);
    this.lost.push(path);
  }

  private isFull(): boolean {
    return this.folders.length + this.files.length >= maxBatchFileCount;
  }

  private takeBatch(): Batch {
    const { folders, files } = this;
    [this.folders, this.files] = [[], []];
    return { folders, files };
  }
}
