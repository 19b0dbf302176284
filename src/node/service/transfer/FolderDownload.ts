import PQueue from "p-queue";
import { MSG_FILE, VersionAction, VersionState } from "@/common/constants/fileItem";
import type { MissionOptions } from "@/common/contract/missionManager";
import type { SseMessage } from "@/common/contract/sseMessages";
import { Logger } from "@/common/logsink";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { isAtWork, type TransferState } from "@/node/service/transfer/TransferState";

/** Brings what the server lists into the store. */
export type FolderLists = {
  readonly fetch: (spaceId: string, folderId: string, refetch?: boolean) => Promise<void>;
  readonly fetchDir: (spaceId: string, folderId: string, fetchType: "downloadFetch") => Promise<void>;
  /** Every folder below it that was never listed, or all `again`. */
  readonly fetchDirRecursively: (folderId: number, again?: boolean) => Promise<void>;
  /** Of entries that a list over all spaces has named. Answers the rows as they are then. */
  readonly findPlaces: (rows: readonly FileItem[]) => Promise<readonly FileItem[]>;
  /** Before the server makes something of an upload. False when it has forgotten the file that is to get a new version. */
  readonly isServed: (spaceId: string, fileId?: string) => Promise<boolean>;
  /** Of an entry that the server does not have. */
  readonly followLoss: (fileId: string) => Promise<void>;
};

type Transfers = {
  add(ids: number | readonly number[], options?: MissionOptions, label?: string): Promise<readonly number[]>;
  start(ids: readonly number[], label?: string): Promise<void>;
  stateOf(row: FileItem): TransferState;
  getMissions(): Promise<ReadonlyArray<{ readonly fileItemId: number }>>;
};

/** What is wanted of the files. `added` hears which are to come, before they begin. */
type Wish = { readonly options: MissionOptions; readonly label: string; readonly added: (ids: readonly number[]) => void };

const { NotSync } = FileItem.SyncFlag;

const chosenAtOnce = 4;
/** Transfers of the first folders begin before the last ones are listed. */
const foldersAtOnce = 10;

/** Downloads whole folders, also where their files are still to be listed. */
export class FolderDownload {
  private readonly log = new Logger("node/service/FolderDownload");

  constructor(
    private readonly transfers: Transfers,
    private readonly tables: Pick<UserTables, "files" | "rooms">,
    private readonly lists: FolderLists,
    private readonly broadcast: (message: SseMessage) => void,
  ) {}

  async run(folderIds: readonly number[], wish: Wish): Promise<void> {
    const { options } = wish;
    const { files } = this.tables;
    const chosen = await files.getFileItemById(folderIds);
    const folders = chosen.filter((row) => row.isDirectory());
    if (folders.length < folderIds.length) this.log.warn("downloadDir: not all of these are folders", folderIds);
    // Before anything else: the lists may take minutes, and what fails or ends until then is tried again only for a kept folder.
    if (!options.isAutoSync) for (const folder of folders) await files.updateFileSyncFlag(folder, FileItem.SyncFlag.Sync);
    const turns = new PQueue({ concurrency: chosenAtOnce });
    const ends = await Promise.allSettled(folders.map(({ local_id = 0 }) => turns.add(() => this.bring(local_id, wish))));
    for (const end of ends) if (end.status === "rejected") throw end.reason; // not all of it is on its way
  }

  private async bring(folderId: number, wish: Wish): Promise<void> {
    const { files, rooms } = this.tables;
    const chosen = await files.getFileItemById(folderId);
    if (!chosen || chosen.syncFlag === NotSync) return; // the member has changed their mind before its turn
    const [folder = chosen] = await this.lists.findPlaces([chosen]);
    const isListedByFolder = await rooms.getPageRequestByRoomId(folder.space_id);
    const isIncomplete = isListedByFolder && (await files.getCountOfNeverListChildDirUnderCertainFolder(folder)) > 0;
    const failures: unknown[] = [];
    const done = isIncomplete ? await this.listAndDownload(folder, wish, failures) : await this.download([folder], wish);
    await this.markUpToDate(done);
    if (!wish.options.isAutoSync) await this.downloadNews(folder, wish);
    if (failures.length > 0) throw failures[0];
  }

  /** What was listed before may have been long ago. Never fails: the next list of the folder brings the same. */
  private async downloadNews(folder: FileItem, wish: Wish): Promise<void> {
    try {
      await this.lists.fetchDirRecursively(folder.local_id!, true);
      const untried = await this.tables.files.getUntriedDownloads(folder);
      // Rows hear later of what has begun, or is done.
      const known = new Set((await this.transfers.getMissions()).map(({ fileItemId }) => fileItemId));
      const news = untried.filter((id) => !known.has(id));
      await this.begin(news, wish);
    } catch (error) {
      this.log.warn("what colleagues have added to a folder comes later", folder.file_id, error);
    }
  }

  /** Answers the folders that had nothing to download. */
  private async listAndDownload(top: FileItem, wish: Wish, failures: unknown[]): Promise<FileItem[]> {
    const { files } = this.tables;
    const done: FileItem[] = [];
    const tried = new Set<number | undefined>();
    const begun = new Set<number | undefined>();
    for (let folders = [top]; folders.length > 0; folders = await this.nextUnlisted(top, tried)) {
      for (const folder of folders) {
        tried.add(folder.local_id);
        try {
          if (!folder.hasFetched()) await this.lists.fetchDir(folder.space_id, folder.file_id, "downloadFetch");
        } catch (error) {
          this.log.warn("a folder is not downloaded whole, its list fails", folder.file_id, error);
          failures.push(error);
          continue;
        }
        const left = await files.getUnDownloadFilesInsideCertainFolderRecursively(folder);
        if (left.length === 0) done.push(folder);
        // What lies deeper was there before its folder was listed, perhaps. The member may have stopped keeping some of it meanwhile.
        const fresh = left.filter(
          (row) =>
            !begun.has(row.local_id) &&
            row.syncFlag !== NotSync &&
            row.versionState !== VersionState.Synced_LocalChanged && // it has to go up
            !isAtWork(this.transfers.stateOf(row)),
        );
        for (const { local_id } of fresh) begun.add(local_id);
        if (fresh.length > 0) await this.download(fresh, { ...wish, options: { ...wish.options, isBulk: true } });
      }
    }
    return done;
  }

  /** Those that can't be listed are asked for once. */
  private async nextUnlisted(top: FileItem, tried: ReadonlySet<number | undefined>): Promise<FileItem[]> {
    const found = await this.tables.files.getUnFetchDirInsideCertainFolder(top.relativeIds, foldersAtOnce + tried.size);
    return found.filter(({ local_id }) => !tried.has(local_id)).slice(0, foldersAtOnce);
  }

  /** Answers the rows when there was nothing to add. */
  private async download(rows: FileItem[], wish: Wish): Promise<FileItem[]> {
    const ids = rows.map(({ local_id }) => local_id!);
    return (await this.begin(ids, wish)) ? [] : rows;
  }

  /** False when there is nothing to bring. */
  private async begin(ids: readonly number[], { options, label, added }: Wish): Promise<boolean> {
    const missions = await this.transfers.add(ids, options, label);
    if (missions.length === 0) return false;
    added(missions);
    await this.transfers.start(missions, label);
    return true;
  }

  private async markUpToDate(folders: readonly FileItem[]): Promise<void> {
    const changed = folders.filter((folder) => folder.isDirectory() && folder.versionState === VersionState.Not_Synced_Download);
    if (changed.length === 0) return;
    for (const folder of changed) folder.performVersionAction(VersionAction.NotSyncDownload_trigger_UpToDate);
    await this.tables.files.updateVersionState(changed, true);
    this.broadcast({ type: MSG_FILE.DIRECTORY_UPDATE, data: changed });
  }
}
