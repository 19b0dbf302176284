/*
 * Uploads local paths, or files that have rows already, and keeps what has failed so that it can
 * be tried again, even after a restart. Failures are held in two places: paths that got no row in
 * uploadFailFileParams, rows in failFileItemInfo. Paths go through initiate, which hands them to
 * the initiator folder by folder; rows go through startMissions. Before either begins, keep writes
 * the state to the store. Once the member leaves, shouldContinue is false and late results are
 * dropped.
 */
import { readdir, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { TransformSubState } from "@/common/constants/fileItem";
import { UploadError, UploaderLastingErrors } from "@/common/constants/MissionErrorCode";
import { OPERATE_TYPE, OPERATION_STATUS } from "@/common/constants/transfers";
import type { OperationRecord } from "@/common/contract/fileOperationManager";
import { Logger } from "@/common/logsink";
import { Vldiskfilecomm_EntryType } from "@/common/wire/files";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { BegunUpload, type UnsentPath } from "@/node/model/db_model/user_domain_model/BegunUpload";
import { readUnsent } from "@/node/model/db_model/user_domain_model/BegunUploadController";
import { displayContent } from "@/node/service/operation/FileOperationTask";
import { findUploads } from "@/node/service/file/LocalWalk";
import { codeOf, type KeepRest, type MissionInitiator, type UploadNews } from "@/node/service/file/MissionInitiator";
import { TransferTask, type Failure, type TransferMissions } from "@/node/service/operation/TransferTask";

const { ACTION, FAIL, PENDING, SUCCESS, UPDATE } = OPERATION_STATUS;
const { kEntryDir, kEntryFile } = Vldiskfilecomm_EntryType;
const source = "Client";
/**
 * Marks the paths that goOn takes up again when the server is back.
 */
const isUnanswered = ({ errorCode }: UnsentPath): boolean => errorCode === UploadError.NIMBRA_CGI_ERROR_BEFORE_CARGON;

/**
 * A path that can't be read counts as a folder.
 */
const typeOf = (path: string): Promise<number> =>
  stat(path).then(
    (found) => (found.isDirectory() ? kEntryDir : kEntryFile),
    () => kEntryDir,
  );

/** Paths that go up into the same folder. */
type PathList = readonly [paths: readonly string[], spaceId: string, folderId: string];

const describeList = ([paths, roomId, fatherId]: PathList): readonly UnsentPath[] =>
  paths.map((filePath) => ({ filePath, roomId, fatherId }));

/**
 * Paths to folders A, B and A give two lists, A with two paths and B with one. The space is that
 * of the first path in each list.
 */
function listByFolder(unsent: readonly UnsentPath[]): readonly PathList[] {
  const lists = new Map<string, [paths: string[], spaceId: string, folderId: string]>();
  for (const { filePath, roomId, fatherId } of unsent) {
    const list = lists.get(fatherId);
    if (list) list[0].push(filePath);
    else lists.set(fatherId, [[filePath], roomId, fatherId]);
  }
  return [...lists.values()];
}

/** Of a folder that the server has already, what is in it. */
async function openFolder({ madeId, ...path }: UnsentPath): Promise<readonly UnsentPath[]> {
  // Without madeId the server has no folder for the path yet, so the path goes up as a whole.
  if (madeId === undefined) return [path];
  try {
    const entries = await readdir(path.filePath, { withFileTypes: true });
    // The entries go into the folder that was made. They don't inherit madeId, which would mark
    // them as made too.
    return findUploads(entries).map(({ name }) => ({ ...path, filePath: join(path.filePath, name), fatherId: madeId }));
  } catch {
    return [path]; // a retry tells why
  }
}

type UploadTaskParts = {
  readonly initiator: Pick<MissionInitiator, "uploadFilePaths" | "expectFolders">;
  readonly files: Pick<UserTables["files"], "getFileItemById">;
  readonly begunUploads: Pick<UserTables["begunUploads"], "save" | "remove">;
  readonly isInDrive: (path: string) => boolean;
  /** Somebody asks for the server until it answers. */
  readonly noteLoss: () => void;
};

/** Brings local files and folders, or files that have a row already, to the server. */
export class FileUploadOperationTask extends TransferTask {
  private readonly log = new Logger("node/service/FileUploadOperationTask");
  /**
   * Replaced as a whole and not changed in place, so retry can hold on to the old list while new
   * failures gather.
   */
  private uploadFailFileParams: readonly UnsentPath[] = [];
  /** Of the first failed path. */
  private failedPathType: number = kEntryFile;
  /**
   * Turns false in leave and does not turn back. It is checked again after waits, as the member
   * may leave during them.
   */
  private shouldContinue = true;
  /** As it stands in the store. */
  private begun = new BegunUpload();

  constructor(
    missions: TransferMissions,
    private readonly parts: UploadTaskParts,
  ) {
    super(OPERATE_TYPE.UPLOAD, missions);
  }

  /** The first one's reason is shown, and tells whether a retry can help. */
  protected get otherFailures(): readonly Failure[] {
    // Puts failures that a retry can't mend behind the others, so one that can be mended comes
    // first if there is one.
    const isLasting = ({ errorCode = 0 }: Failure): boolean => UploaderLastingErrors.includes(errorCode);
    const failures = this.uploadFailFileParams.map(({ filePath, errorCode }) => ({ name: basename(filePath), errorCode }));
    return failures.sort((one, other) => Number(isLasting(one)) - Number(isLasting(other)));
  }

  get operateTitle(): string {
    const { status, failures } = this;
    if (status === FAIL) return `${failures[0]?.name}等${failures.length}个文件上传异常`;
    if (status === SUCCESS) return "上传成功";
    return status === PENDING || status === UPDATE ? "准备上传" : "正在上传";
  }

  async uploadFiles(paths: readonly string[], spaceId: string, folderId: string, from: string): Promise<void> {
    this.fileName = basename(paths[0] ?? "");
    this.fileType = await typeOf(paths[0] ?? "");
    // Counts the given paths until there are ids. One folder with 40 files shows as 1, and as 40
    // when the ids of its files have come in.
    this.fileCount = paths.length;
    this.status = UPDATE;
    await this.initiate([[paths, spaceId, folderId]], from);
  }

  async uploadByFileItemIds(ids: readonly number[], from: string): Promise<void> {
    this.status = UPDATE;
    // Stored before anything starts, so the ids survive if the program ends in between.
    await this.keep(ids, []);
    await this.startMissions(ids, from);
  }

  /** Shows what the last run of the program has left undone. False when that is nothing. */
  async restore(begun: BegunUpload): Promise<boolean> {
    // Kept as the task's own record, so later saves and the removal go to the same one.
    this.begun = begun;
    for (const row of await this.parts.files.getFileItemById(JSON.parse(begun.fileItemIds) as number[])) {
      const { local_id: id = 0, name, transmitErrorCode: errorCode, transformSubState } = row;
      // Rows in another state have not failed and don't belong on this card.
      if (transformSubState !== TransformSubState.UploadFail) continue;
      this.fileItemIds.add(id);
      this.failFileItemInfo.set(id, { name, errorCode });
    }
    const unsent = (await Promise.all(readUnsent(begun).map(openFolder))).flat();
    this.parts.initiator.expectFolders(unsent);
    await this.noteFailures(unsent);
    if (this.failures.length === 0) return false;
    this.handleOperationTaskFinish();
    return true;
  }

  /** The key of the `FolderReplacement` that waits for the upload, or 0. */
  get replacementId(): number {
    return this.begun.replacementId;
  }

  set replacementId(id: number) {
    // Changes just the record in memory; the next keep writes it.
    this.begun.replacementId = id;
  }

  protected override mayHelp(): boolean {
    return !UploaderLastingErrors.includes(this.failures[0]?.errorCode ?? 0);
  }

  async retry(): Promise<void> {
    // Keeps goOn from starting the same paths a second time while they are being prepared.
    this.isPreparing = true;
    this.status = UPDATE;
    // Copied before the originals are emptied: the copy says what to start, and what to put back
    // if that fails.
    const failed = new Map(this.failFileItemInfo);
    const paths = this.uploadFailFileParams;
    this.failFileItemInfo.clear();
    this.uploadFailFileParams = [];
    try {
      if (failed.size > 0) await this.startMissions([...failed.keys()], source);
    } catch (error) {
      this.log.error("failed uploads do not begin again", error);
      for (const [id, failure] of failed) this.failFileItemInfo.set(id, failure);
    }
    for (const [id, failure] of failed) {
      // startMissions takes the ids out and puts back those that were added. If 7, 8 and 9 had
      // failed and just 7 and 9 are added, 8 is missing here and is noted as failed again.
      if (this.fileItemIds.has(id)) continue;
      this.fileItemIds.add(id); // nothing is left of it here, as its space is gone: that is no success
      this.failFileItemInfo.set(id, failure);
    }
    // With no paths this goes straight to the finish, which is needed to end the preparation.
    await this.initiate(listByFolder(paths), source);
  }

  /** The server answers again. What has a row goes on by itself. */
  async goOn(): Promise<void> {
    if (this.isPreparing) return;
    const lost = this.uploadFailFileParams.filter(isUnanswered);
    if (lost.length === 0) return;
    // Taken off the list before they start, or a path that fails again would be on it twice.
    this.uploadFailFileParams = this.uploadFailFileParams.filter((path) => !isUnanswered(path));
    this.status = UPDATE;
    await this.initiate(listByFolder(lost), source);
  }

  /**
   * The member wants to see no more of it. What has failed for want of a connection goes on with that, but for what would replace a file on
   * the server: nobody expects that any more. The list of transfers offers it again.
   */
  async forget(): Promise<void> {
    await this.leave();
    const { files, isInDrive } = this.parts;
    const failed = await files.getFileItemById([...this.failFileItemInfo.keys()]);
    const replacing = failed.filter(({ file_id, uploadFilePath }) => file_id !== "" && !isInDrive(uploadFilePath));
    await this.missions.stop(replacing.map(({ local_id = 0 }) => local_id));
  }

  override async cancel(): Promise<void> {
    // leave runs up to its first await before super.cancel is called, so shouldContinue is already
    // false by then.
    await Promise.all([this.leave(), super.cancel()]);
  }

  private async leave(): Promise<void> {
    // Set before the record is removed, so a keep that begins later does not write it again.
    this.shouldContinue = false;
    await this.parts.begunUploads.remove(this.begun);
  }

  override toJSON(): OperationRecord {
    const record = super.toJSON();
    const { failures, failFileItemInfo, failedPathType } = this;
    const fileName = failures[0]?.name;
    // A failed card speaks of the failures alone: if 3 of 10 files have failed, it shows 3 and the
    // name of the first.
    if (this.status !== FAIL || fileName === undefined) return record;
    const fileType = failFileItemInfo.size > 0 ? kEntryFile : failedPathType;
    const fileCount = failures.length;
    return { ...record, fileName, fileType, fileCount, fileTitle: displayContent(fileName, fileCount) };
  }

  private async initiate(lists: readonly PathList[], from: string): Promise<void> {
    this.isPreparing = true;
    for (const [at, list] of lists.entries()) {
      if (!this.shouldContinue) return;
      // The lists still to come are part of each save. While the first of three is sent, the
      // record holds the other two as well, and an end of the program loses none of them.
      const later = lists.slice(at + 1).flatMap(describeList);
      const keepRest: KeepRest = (ids, unsent) => this.keep(ids, [...unsent, ...later]);
      try {
        // From now on all of it gets there, or the member hears of it.
        await keepRest([], describeList(list));
        await this.parts.initiator.uploadFilePaths(...list, this.handleProgress, from, keepRest);
      } catch (error) {
        this.log.error("nothing of these paths is uploaded", list[0].length, error);
        // One list that fails does not stop the next; its paths are noted with the reason.
        await this.noteFailures(describeList(list).map((path) => ({ ...path, errorCode: codeOf(error) })));
      }
    }
    this.isPreparing = false;
    if (!this.shouldContinue) return;
    this.handleOperationTaskFinish(true);
    // Asked for after the finish, when isPreparing is false again and goOn would not turn back at
    // once.
    if (this.uploadFailFileParams.some(isUnanswered)) this.parts.noteLoss();
  }

  /** With what has failed so far. */
  private async keep(moreIds: readonly number[], unsent: readonly UnsentPath[], isRunning = true): Promise<void> {
    if (!this.shouldContinue) return;
    const fileItemIds = JSON.stringify([...new Set([...this.fileItemIds, ...moreIds])]);
    // Failed paths are stored along with the unsent ones, so restore treats both alike.
    const all = JSON.stringify([...this.uploadFailFileParams, ...unsent]);
    await this.parts.begunUploads.save(Object.assign(this.begun, { fileItemIds, unsent: all, isRunning }));
  }

  protected override handleOperationTaskFinish(isEmptied = false): void {
    super.handleOperationTaskFinish(isEmptied);
    // Read after the base class has finished, as the status decides whether the record is updated
    // or removed.
    const { status } = this;
    if (status !== SUCCESS && status !== FAIL) return;
    const kept = status === FAIL ? this.keep([], [], false) : this.parts.begunUploads.remove(this.begun);
    kept.catch((error: unknown) => this.log.warn("the next start shows an upload as it was", error));
  }

  private readonly handleProgress = ({ fileItemLocalIds, errorInfos }: UploadNews): boolean => {
    if (!this.shouldContinue) {
      // These uploads were made after the member had left, so cancel could not know of them and
      // they are deleted here.
      this.missions.del(fileItemLocalIds).catch((error: unknown) => this.log.error("cancelled uploads are left", error));
      return false;
    }
    this.addIds(fileItemLocalIds);
    // Not awaited: the list itself is extended before the first wait, so the status change below
    // already finds it complete.
    void this.noteFailures(errorInfos);
    this.status = ACTION;
    return true;
  };

  private async noteFailures(failures: readonly UnsentPath[]): Promise<void> {
    const isFirst = this.uploadFailFileParams.length === 0 && failures.length > 0;
    this.uploadFailFileParams = [...this.uploadFailFileParams, ...failures];
    if (isFirst) this.failedPathType = await typeOf(failures[0]!.filePath);
  }

  private async startMissions(ids: readonly number[], from: string): Promise<void> {
    const added = await this.missions.add(ids, { syncType: 1 }, from);
    // Whoever cancelled during the add did not have these ids yet.
    if (!this.shouldContinue) return this.missions.del(added); // cancelled meanwhile
    for (const id of ids) this.fileItemIds.delete(id); // the rows of some may be gone
    this.addIds(added);
    this.status = ACTION;
    if (added.length > 0) await this.missions.start(added, from);
    else this.handleOperationTaskFinish(true);
  }

  private addIds(ids: readonly number[]): void {
    for (const id of ids) this.fileItemIds.add(id);
    this.noteIds();
  }

  protected override noteIds(): void {
    // Without ids the count stays as it was, taken from the paths.
    if (this.fileItemIds.size === 0) return;
    this.fileCount = this.fileItemIds.size;
    void this.updateDisplay();
  }

  /** The first one stands for all. */
  private async updateDisplay(): Promise<void> {
    const [id] = this.fileItemIds;
    const row = await this.parts.files.getFileItemById(id!);
    const [first] = this.fileItemIds;
    if (!row || first !== id || this.fileName === row.name) return; // it has gone meanwhile: the next one's answer counts
    this.fileName = row.name;
    this.fileType = kEntryFile;
    // The status is the same, so the listener is called directly to have the new name shown.
    this.onStatusUpdate();
  }
}
