import { constants, type Dirent, type Stats } from "node:fs";
import { access, lstat, readdir, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { UploadError } from "@/common/constants/MissionErrorCode";
import { Logger } from "@/common/logsink";
import { isNothingThere } from "@/common/node/orNothing";
import { inChunks } from "@/common/utils/inChunks";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { DriveFileFilter, type Candidate } from "@/node/service/disk/DriveFileFilter";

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

/** What of a folder's content goes up, or is told of. Pipes can't, links may lead anywhere, and nobody misses leftovers of programs. */
export function findUploads(entries: readonly Dirent[]): readonly Dirent[] {
  const siblings = entries.map(({ name }) => name);
  const isMissed = (name: string): boolean =>
    DriveFileFilter.isNamedOddly(name) || DriveFileFilter.filterAmong({ name, isFolder: false, siblings, mtimeMs: 0 });
  return entries.filter((entry) => entry.isDirectory() || (entry.isFile() && isMissed(entry.name)));
}

/** Why the disk does not give it, as far as the member can do something about it. */
function codeOfDisk(error: unknown): number | undefined {
  if (isNothingThere(error)) return UploadError.LOCAL_FILE_NOT_EXIST;
  return (error as NodeJS.ErrnoException).code === "EACCES" ? UploadError.LOCAL_FILE_CLOSED : undefined;
}

/** Reads files and whole folders for an upload, in batches. What the caller does with a batch is done before the next one is read. */
export class LocalWalk {
  /** What could not be read, and whatever comes after `interrupt`. The caller takes them out. */
  readonly lost: LostPath[] = [];
  private readonly log = new Logger("node/service/LocalWalk");
  private folders: MissionTreeParam[] = [];
  private files: MissionFileParam[] = [];
  private readonly unread: MissionTreeParam[] = [];
  /** What has not been looked at: of the chosen paths, or of the folder that is being read. */
  private listAhead: () => readonly LostPath[] = () => [];
  private isInterrupted = false;

  /** Larger files are left out: whoever sets the limit has told the member of them. */
  constructor(private readonly mostBytes = Infinity) {}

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
      const candidate = { name: basename(filePath), isFolder, siblings, mtimeMs: found.mtimeMs };
      const isRefused = isFolder ? DriveFileFilter.isNamedOddly(candidate.name) : !DriveFileFilter.filterAmong(candidate);
      if (isRefused) return this.refuse({ filePath, father }, candidate);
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
    const uploads = new Set(findUploads(entries));
    let lookedAt = 0;
    this.listAhead = () =>
      entries
        .slice(lookedAt)
        .filter((entry) => uploads.has(entry))
        .map(({ name }) => ({ filePath: join(father.filePath, name), father }));
    for (const some of inChunks(entries, maxBatchFileCount)) {
      // Side by side: earlier batches are going up, and keep the disk so busy that each answer takes a while.
      const looks = some.map(({ name }) => lstat(join(father.filePath, name)));
      await Promise.allSettled(looks);
      for (const [at, entry] of some.entries()) {
        if (father.hasFailed) return;
        lookedAt++;
        if (uploads.has(entry)) await this.takeEntry(entry, looks[at]!, father, siblings);
        else this.log.info("DriveFileFilter ignore", father.filePath, entry.name);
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
      else {
        const { size, mtimeMs } = await look;
        const candidate = { name: entry.name, isFolder: false, siblings, mtimeMs };
        if (DriveFileFilter.filterAmong(candidate)) this.takeFile({ filePath, father, size });
        else this.refuse({ filePath, father }, candidate);
      }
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
    if (file.size > this.mostBytes) this.log.warn("upload file size over max fileSize, ignore", file.filePath);
    else if (this.isInterrupted) this.lost.push(file);
    else this.files.push(file);
  }

  private refuse(path: LostPath, candidate: Candidate): void {
    const { FILE_CHANGE_SIGNING, FILE_NAME_REFUSED } = UploadError;
    const errorCode = DriveFileFilter.mayBeDraft(candidate) ? FILE_CHANGE_SIGNING : FILE_NAME_REFUSED;
    this.lose({ ...path, errorCode }, "its name");
  }

  private lose(path: LostPath, error: unknown): void {
    this.log.warn("not read, and so not uploaded:", path.filePath, error);
    this.lost.push({ errorCode: codeOfDisk(error), ...path });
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
