/*
 * Follows one download from choice to end and keeps a stored row of what is unfinished, so that a
 * later run can show it. `save` copies the chosen entries one after another and `keepHere` fetches
 * whole folders; both report counts and ids through `follower`. Failures with a row id are held
 * apart from those known only by name, since only the former can be retried. Success removes the
 * stored row, failure rewrites it, and `stopping` ends both copying and writing.
 */
import { VersionState } from "@/common/constants/fileItem";
import { OPERATE_TYPE, OPERATION_STATUS } from "@/common/constants/transfers";
import type { OperationRecord } from "@/common/contract/fileOperationManager";
import { Logger } from "@/common/logsink";
import { Vldiskfilecomm_EntryType } from "@/common/wire/files";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { BegunDownload } from "@/node/model/db_model/user_domain_model/BegunDownload";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { HttpError } from "@/node/service/rest/HttpError";
import type { MissionItem } from "@/node/service/transfer/MissionItem";
import { TransferTask, type Failure, type TransferMissions } from "@/node/service/operation/TransferTask";

const { ACTION, FAIL, SUCCESS } = OPERATION_STATUS;
const { kEntryFile } = Vldiskfilecomm_EntryType;

/** What the member wants to have copied: files, and folders with all that is in them. */
type Chosen = Pick<FileItem, "file_id" | "name" | "file_type">;

type DownloadTaskParts = {
  readonly files: Pick<UserTables["files"], "getFileItemById">;
  readonly begunDownloads: Pick<UserTables["begunDownloads"], "save" | "remove">;
};

/** Puts copies of files and folders into a folder of the member's choice, or keeps whole folders in the drive folder. */
export class FileDownloadOperationTask extends TransferTask {
  private readonly log = new Logger("node/service/FileDownloadOperationTask");
  /**
   * Must be declared before `follower`, whose initializer reads its signal.
   */
  private readonly stopping = new AbortController();
  /** Files that were on this machine already. */
  private existCount = 0;
  /**
   * Grows as `follower.counted` reports files, shrinks when missions are taken away, and is the
   * second number in the title.
   */
  private totalSaveAsFileCount = 0;
  private chosen: readonly Chosen[] = [];
  /** Online documents in the folders. */
  private leftOut: readonly string[] = [];
  /** What could not even begin. */
  protected readonly otherFailures: Failure[] = [];
  /** As it stands in the store. */
  private begun = new BegunDownload();

  constructor(
    missions: TransferMissions,
    private readonly parts: DownloadTaskParts,
  ) {
    super(OPERATE_TYPE.DOWNLOAD, missions);
  }

  get operateTitle(): string {
    if (this.status === SUCCESS) return "下载成功";
    // Files that were here already count as done: 3 completed and 2 existing of 10 give [5/10].
    return `正在下载 [${this.completeFileItemIds.size + this.existCount}/${this.totalSaveAsFileCount}]`;
  }

  async save(rows: readonly FileItem[], folderPath: string): Promise<void> {
    this.choose(rows);
    this.isPreparing = true;
    this.status = ACTION;
    for (const [at, { file_id, name }] of rows.entries()) {
      if (this.stopping.signal.aborted) return;
      // The row about to be copied is still in the list: with A, B, C and `at` 1, the names B and
      // C are stored. If the program ends during the copy, the next start still tells of B.
      await this.keep(rows.slice(at));
      try {
        await this.missions.saveAs(file_id, folderPath, this.follower);
      } catch (error) {
        // After a stop an error is not noted as a failure, and no further row is begun.
        if (this.stopping.signal.aborted) return;
        this.log.error("a copy is not complete", name, error);
        this.otherFailures.push({ name, errorCode: (error as HttpError).ret });
      }
    }
    this.isPreparing = false;
    // Stores the list without waiting rows. It is awaited before finishing, because success
    // removes the stored row and a save still under way could bring it back.
    await this.keep();
    this.handleOperationTaskFinish();
  }

  /** Brings whole folders into the drive folder. */
  async keepHere(folders: readonly FileItem[]): Promise<void> {
    this.choose(folders);
    this.isPreparing = true;
    const ids = folders.map(({ local_id = 0 }) => local_id);
    try {
      // The callback may add files in several lots; each raises the total and hands over its ids
      // together, so the two stay in step.
      await this.missions.downloadDir(ids, {}, "Client", (added) => {
        this.follower.counted(added.length);
        this.follower.added(added);
      });
    } catch (error) {
      this.log.error("not all of a folder comes", error);
      // One failure stands for the whole request and bears the first folder's name, even when
      // several were asked for.
      this.otherFailures.push({ name: this.fileName });
    }
    this.isPreparing = false;
    this.handleOperationTaskFinish(true);
  }

  /** Shows what the last run of the program has left undone. False when that is nothing. */
  async restore(begun: BegunDownload): Promise<boolean> {
    // Taking over the stored object lets later saves and removals work on that same row.
    this.begun = begun;
    const rows = await this.parts.files.getFileItemById(JSON.parse(begun.fileItemIds) as number[]);
    // The stored ids include files that were finished since, so only copies not yet up to date are
    // shown again.
    const left = rows.filter((row) => row.isSaveAs === 1 && row.versionState !== VersionState.Synced_UpToDate);
    for (const row of left) {
      this.fileItemIds.add(row.local_id!);
      this.failFileItemInfo.set(row.local_id!, { name: row.name, errorCode: row.transmitErrorCode });
    }
    for (const name of JSON.parse(begun.others) as string[]) this.otherFailures.push({ name });
    this.totalSaveAsFileCount = this.failures.length;
    // Names without a row get an empty id and count as plain files, since nothing else about them
    // was stored.
    this.choose([...left, ...this.otherFailures.map(({ name }) => ({ file_id: "", name, file_type: kEntryFile }))]);
    this.handleOperationTaskFinish();
    return this.failures.length > 0;
  }

  /** What could not even begin is known by its name alone. */
  protected override mayHelp(): boolean {
    return this.failFileItemInfo.size > 0;
  }

  async retry(): Promise<void> {
    // Only failures with a row id are started again; entries in `otherFailures` have none to pass
    // on.
    await this.missions.start([...this.failFileItemInfo.keys()], "retry");
  }

  /** The member wants to see no more of it. */
  async forget(): Promise<void> {
    // Aborting before the removal makes `keep` return early from here on, so a running `save` does
    // not write the row anew.
    this.stopping.abort();
    await this.parts.begunDownloads.remove(this.begun);
  }

  override async cancel(): Promise<void> {
    await Promise.all([this.forget(), super.cancel()]);
  }

  /** So that the next start tells of it. Never fails: it goes on all the same. */
  private async keep(rest: readonly FileItem[] = []): Promise<void> {
    if (this.stopping.signal.aborted) return;
    // Ids cover all files added so far, finished or not; `restore` sorts them out. The names join
    // failures with rows still waiting.
    const fileItemIds = JSON.stringify([...this.fileItemIds]);
    const others = JSON.stringify([...this.otherFailures, ...rest].map(({ name }) => name));
    await this.parts.begunDownloads
      .save(Object.assign(this.begun, { fileItemIds, others }))
      .catch((error: unknown) => this.log.warn("the next start does not tell of a download", error));
  }

  protected override handleOperationTaskFinish(isEmptied = false): void {
    super.handleOperationTaskFinish(isEmptied);
    // Not awaited, as `keep` logs a failed write instead of rejecting.
    if (this.status === FAIL) void this.keep();
    if (this.status !== SUCCESS) return;
    // If the removal fails the row stays, and `restore` then drops the files that are up to date.
    this.parts.begunDownloads
      .remove(this.begun)
      .catch((error: unknown) => this.log.warn("the next start looks at a download again", error));
  }

  override get isToBeRead(): boolean {
    return this.leftOut.length > 0;
  }

  /** The first one stands for all. */
  private choose(entries: readonly Chosen[]): void {
    this.chosen = entries;
    // An empty list is allowed, as `noteIds` may filter out the last entry; name and type then
    // fall back to blank and 0.
    this.fileName = entries[0]?.name ?? "";
    this.fileType = entries[0]?.file_type ?? 0;
    this.fileCount = entries.length;
  }

  protected override noteIds(gone: readonly MissionItem[]): void {
    // Every mission gone lowers the total, but an entry leaves `chosen` only if its own id
    // matches. Two files gone from inside a chosen folder turn 10 into 8 and keep the folder.
    this.totalSaveAsFileCount -= gone.length;
    const goneIds = new Set(gone.map(({ fileItemRemoteId }) => fileItemRemoteId));
    this.choose(this.chosen.filter(({ file_id }) => !goneIds.has(file_id)));
  }

  override toJSON(): OperationRecord {
    // Spreading `false` adds nothing, so `leftOut` appears only after success and when there are
    // names in it.
    const record = { ...super.toJSON(), ...(this.status === SUCCESS && this.isToBeRead && { leftOut: this.leftOut }) };
    const { failures } = this;
    const fileName = failures[0]?.name;
    if (this.status !== FAIL || fileName === undefined) return record;
    const fileCount = failures.length;
    // A failed record is named after its first failure, not the first chosen entry: three failures
    // beginning with a.xlsx give "a.xlsx 等 3 个文件下载异常".
    return { ...record, fileName, fileCount, fileTitle: `${fileName} 等 ${fileCount} 个文件下载异常` };
  }

  /**
   * Handed to the missions as a plain object; arrow functions keep `this` bound to the task. New
   * counts and existing copies set the status back to `ACTION`.
   */
  private readonly follower = {
    signal: this.stopping.signal,
    counted: (count: number): void => {
      this.totalSaveAsFileCount += count;
      this.status = ACTION;
    },
    copied: (): void => {
      this.existCount++;
      this.status = ACTION;
    },
    leftOut: (names: readonly string[]): void => void (this.leftOut = [...this.leftOut, ...names]),
    added: (ids: readonly number[]): void => {
      for (const id of ids) this.fileItemIds.add(id);
    },
  };
}
