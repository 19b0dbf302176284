/*
 * Keeps the list of file operations that run for one sign-in and turns requests from the file list
 * into tasks with a card. A task gets into the list through show, which announces it and hooks its
 * status updates; take brings it out again, and updates in between are gathered for a moment
 * before they are sent. Uploads note in a table what they have begun, so restore can bring back
 * what was cut off, while copy, cut, move and delete wrap calls of the server operator. An upload
 * that replaces a folder is tied to its replacement by the card's id.
 */
import { MSG_OPERATION, OPERATION_STATUS } from "@/common/constants/transfers";
import type { Calls, ServiceOf } from "@/common/contract/calls";
import type { Kept, LeftOut, Moment, OperationRecord, Replaceable } from "@/common/contract/fileOperationManager";
import type { SseMessage } from "@/common/contract/sseMessages";
import { foldName } from "@/common/foldName";
import { DriveResult } from "@/common/wire/results";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { BegunDownload } from "@/node/model/db_model/user_domain_model/BegunDownload";
import type { FolderReplacement } from "@/node/model/db_model/user_domain_model/FolderReplacement";
import type { FileOperator } from "@/node/service/file/FileOperator";
import type { FileListRequest } from "@/node/service/filelist/FileListRequest";
import type { SignIn } from "@/node/service/login/SignIn";
import { HttpError } from "@/node/service/rest/HttpError";
import type { ServerWatch } from "@/node/service/status/ServerWatch";
import { FileDownloadOperationTask } from "@/node/service/operation/FileDownloadOperationTask";
import type { FileOperationTask } from "@/node/service/operation/FileOperationTask";
import { FileOperatorTask, operatorKinds } from "@/node/service/operation/FileOperatorTask";
import { FileUploadOperationTask } from "@/node/service/operation/FileUploadOperationTask";
import { listContent, type FolderReplacements } from "@/node/service/operation/FolderReplacements";
import type { MissionInitiator } from "@/node/service/file/MissionInitiator";
import { readFolderVersion } from "@/node/service/file/readFolderVersion";
import { TransferTask, type TransferMissions } from "@/node/service/operation/TransferTask";

/** Long enough to be read. */
const successShownMs = 3_000;
/** Small files end by the dozen. */
const gatherMs = 100;

export type OperationParts = {
  readonly signIn: Pick<SignIn, "tables" | "signal" | "onEnd">;
  readonly operator: Pick<FileOperator, "copy" | "move" | "delete" | "copyAndCutReplace">;
  readonly missions: TransferMissions;
  readonly replacements: Pick<FolderReplacements, "begin" | "finish" | "getMoment" | "giveUp" | "list" | "settle">;
  readonly initiator: Pick<MissionInitiator, "uploadFilePaths" | "expectFolders">;
  readonly server: Pick<ServerWatch, "noteLoss" | "onReturn">;
  readonly request: Pick<FileListRequest, "fetch" | "fetchDirRecursively">;
  readonly isInDrive: (path: string) => boolean;
  /** Tells the pages. */
  readonly broadcast: (message: SseMessage) => void;
};

/**
 * The two writes a transfer makes to its store, so that unnoted and whileSignedIn can take the
 * place of the real table.
 */
type BegunTable<Begun> = {
  readonly save: (begun: Begun) => Promise<void>;
  readonly remove: (begun: Begun) => Promise<void>;
};
/**
 * Drops what it is given, so restore finds no trace of a download that was created with it.
 */
const unnoted: BegunTable<BegunDownload> = { save: async () => {}, remove: async () => {} };
/**
 * Spread into the operator's calls, so the order must stay theirs, with the folder before the
 * space. The upload methods take the space first, and as all of these are strings the compiler
 * notices no swap.
 */
type Onto = readonly [corpId: string, folderId: string, spaceId: string];
type Replacing = readonly [...onto: Onto, replaceable: Replaceable];
/** What comes, and what has to go for it. */
type Pairs = ReadonlyArray<readonly [FileItem, FileItem]>;

/** Runs what members begin in the file list and don't want to wait for, and tells every window how it goes. */
export class FileOperationManager implements ServiceOf<"FileOperationManager"> {
  /**
   * A Map keeps the order of insertion, so getTasks lists the oldest card first.
   */
  private readonly tasks = new Map<number, FileOperationTask>();
  /**
   * Tasks whose last change has not been told yet. While there is one in here, a timer for
   * tellChanges is pending.
   */
  private readonly changed = new Set<FileOperationTask>();
  /** Uploads of folders that are to take the place of others, by the ids of their cards. */
  private readonly replacing = new Map<number, FolderReplacement>();
  private readonly files: SignIn["tables"]["files"];

  constructor(private readonly parts: OperationParts) {
    this.files = parts.signIn.tables.files;
    parts.signIn.onEnd(parts.server.onReturn(() => this.goOn()));
    // The cards go, but neither cancel nor forget is called: the stored uploads and their
    // replacements stay for the next restore. Deleting from a Map while going through its keys is
    // well defined.
    parts.signIn.onEnd(() => {
      for (const id of this.tasks.keys()) this.take(id);
    });
  }

  /** The cards of transfers that the last run of the program has left undone. Once, when it is known how their files stand. */
  async restore(): Promise<void> {
    const { signIn, replacements } = this.parts;
    const { begunUploads } = signIn.tables;
    // Starts with every pending replacement. Each restored upload takes its own out, and what
    // remains at the end belongs to no card and is settled.
    const left = new Map((await replacements.list()).map((replacement) => [replacement.id, replacement]));
    for (const begun of await begunUploads.list()) {
      const task = this.createUpload();
      if (await task.restore(begun)) {
        const replacement = left.get(task.replacementId);
        if (replacement) this.replacing.set(task.id, replacement);
        left.delete(task.replacementId);
        // Shown after restore has filled it, so the message that adds the card already carries the
        // failures.
        this.show(task);
      } else {
        // It has never been in the list, so take would not find it and it has to be ended here.
        task.distroy();
        await begunUploads.remove(begun);
      }
    }
    await replacements.settle([...left.values()]);
    const { begunDownloads } = signIn.tables;
    for (const begun of await begunDownloads.list()) {
      const task = this.createDownload();
      if (await task.restore(begun)) this.show(task);
      else {
        task.distroy();
        await begunDownloads.remove(begun);
      }
    }
  }

  // Transfers

  async upload(paths: readonly string[], spaceId: string, folderId: string, source: string): Promise<void> {
    await this.show(this.createUpload()).uploadFiles(paths, spaceId, folderId, source);
  }

  async replaceFolder(
    ...[replacedId, path, spaceId, folderId, source, asked]: Parameters<Calls["FileOperationManager.replaceFolder"]>
  ): Promise<void> {
    const replaced = await this.files.getFileItemByRemoteFileId(replacedId);
    if (!replaced) return this.upload([path], spaceId, folderId, source); // a colleague has removed it meanwhile
    // Listed before the replacement begins: if the local folder can't be read, the error comes
    // while nothing has been started for it.
    const content = await listContent(path);
    const { folderId: newId, replacement } = await this.parts.replacements.begin(replaced, path, asked);
    const task = this.show(this.createUpload());
    // Has to be set before uploadFiles, whose first save writes it to the store. Without it
    // restore could not match the upload with its replacement, and would settle that as left over.
    task.replacementId = replacement?.id ?? 0;
    if (replacement) this.replacing.set(task.id, replacement);
    await task.uploadFiles(content, spaceId, newId, source);
  }

  getMoment(spaceId: string, folderId: string): Promise<Moment> {
    return this.parts.replacements.getMoment(spaceId, folderId);
  }

  async uploadByFileItemIds(ids: readonly number[], source: string): Promise<void> {
    const task = this.show(this.createUpload());
    try {
      // The task stores the ids before it starts them, so on an error the card and that record
      // both have to go, which remove does.
      await task.uploadByFileItemIds(ids, source);
    } catch (error) {
      await this.remove(task.id); // nothing has begun
      throw error;
    }
  }

  async download(fileIds: readonly string[], folderPath: string): Promise<void> {
    const rows = await this.files.getFilesInOrder(fileIds);
    if (rows.length === 0) throw new Error("the files to download are not known");
    // What is known is downloaded even if some ids have no row. Of five ids with four rows, four
    // are saved and then the error tells the caller that one is gone.
    await this.show(this.createDownload()).save(rows, folderPath);
    if (rows.length < fileIds.length)
      throw new HttpError("some of the files are gone", { ret: DriveResult.noSuchFile, url: "disk/download" });
  }

  async keepFolders(folderIds: readonly number[]): Promise<void> {
    const { signal } = this.parts.signIn;
    const task = this.createDownload(unnoted); // the sync drive brings what the end of the program cuts off
    // No card is shown while it goes well. On a failure show adds one and puts its own handler in
    // place of this, so later changes, such as those of a retry, are told like those of other
    // tasks.
    task.onStatusUpdate = () => {
      if (task.status === OPERATION_STATUS.SUCCESS || signal.aborted) task.distroy();
      else if (task.status === OPERATION_STATUS.FAIL) this.show(task);
    };
    void task.keepHere(await this.files.getFileItemById(folderIds)); // to list them may take minutes
  }

  private createDownload(
    begunDownloads = this.whileSignedIn(this.parts.signIn.tables.begunDownloads),
  ): FileDownloadOperationTask {
    return new FileDownloadOperationTask(this.parts.missions, { files: this.files, begunDownloads });
  }

  /** What breaks off with the sign-in is neither done nor given up. */
  private whileSignedIn<Begun>(table: BegunTable<Begun>): BegunTable<Begun> {
    const { signal } = this.parts.signIn;
    return {
      // In an async function the throw becomes a rejection, which reaches the callers' usual error
      // handling. The stored row stays as it was, and the next restore finds it.
      save: async (begun) => (signal.throwIfAborted(), table.save(begun)),
      remove: async (begun) => (signal.throwIfAborted(), table.remove(begun)),
    };
  }

  private createUpload(): FileUploadOperationTask {
    const { missions, initiator, isInDrive, server, signIn } = this.parts;
    const { files, begunUploads } = signIn.tables;
    return new FileUploadOperationTask(missions, {
      initiator,
      files,
      isInDrive,
      // Wrapped, so that noteLoss is still called on the server watch.
      noteLoss: () => server.noteLoss(),
      begunUploads: this.whileSignedIn(begunUploads),
    });
  }

  private async goOn(): Promise<void> {
    // One after the other, to start the uploads in turn. Those that have lost nothing return at
    // once.
    for (const task of this.tasks.values()) if (task instanceof FileUploadOperationTask) await task.goOn();
  }

  // What the server does by itself

  async copy(fileIds: readonly string[], ...onto: Onto): Promise<LeftOut> {
    const task = await this.createOperation("copy", fileIds);
    return task.run(() => this.parts.operator.copy(fileIds, ...onto));
  }

  async move(fileIds: readonly string[], ...onto: Onto): Promise<void> {
    const task = await this.createOperation("move", fileIds);
    await task.run(() => this.parts.operator.move(fileIds, ...onto));
  }

  async delete(ids: readonly number[], corpId: string): Promise<void> {
    // Counted and looked up before the deletion, as the rows may be gone afterwards. The ids are
    // local ones here, so createOperation, which takes remote ids, does not fit.
    const folderCount = await this.files.getDirCountByFileItemIds(ids);
    const first = ids[0] === undefined ? null : await this.files.getFileItemById(ids[0]);
    const task = this.show(new FileOperatorTask(operatorKinds.delete, { count: ids.length, folderCount, first }));
    await task.run(() => this.parts.operator.delete(ids, corpId));
  }

  async copyReplace(fileIds: readonly string[], ...[corpId, folderId, spaceId, replaceable]: Replacing): Promise<LeftOut & Kept> {
    const { operator } = this.parts;
    const onto = [corpId, folderId, spaceId] as const;
    const task = await this.createOperation("copy", fileIds);
    // The conflicts are looked for inside run, so that a failure there shows on the card as well.
    return task.run(async () => {
      const { others, pairs, kept } = await this.findConflicts(fileIds, onto, replaceable);
      // What is in nobody's way goes by the plain copy, and so does an entry whose namesake is
      // kept. An empty list is not sent.
      const copied = others.length > 0 ? await operator.copy(others, ...onto) : { copy_fail_files: [] };
      const replaced = await this.replace(pairs, onto, true);
      return { kept, copy_fail_files: [...copied.copy_fail_files, ...replaced.copy_fail_files] };
    });
  }

  async cutReplace(fileIds: readonly string[], ...[corpId, folderId, spaceId, replaceable]: Replacing): Promise<LeftOut & Kept> {
    const { operator } = this.parts;
    const onto = [corpId, folderId, spaceId] as const;
    const task = await this.createOperation("cut", fileIds);
    return task.run(async () => {
      const { others, pairs, kept } = await this.findConflicts(fileIds, onto, replaceable);
      // Pairs follow after the plain move, grouped by the space they come from: with two pairs
      // from one space and one from another, replace is called twice, with two pairs and then with
      // one.
      if (others.length > 0) await operator.move(others, ...onto);
      // Each space by itself: what has been replaced goes from here as soon as the server has done it.
      for (const from of new Set(pairs.map(([{ space_id }]) => space_id)))
        await this.replace(
          pairs.filter(([{ space_id }]) => space_id === from),
          onto,
          false,
        );
      return { kept, copy_fail_files: [] };
    });
  }

  private async replace(pairs: Pairs, onto: Onto, isCopy: boolean): Promise<LeftOut> {
    if (pairs.length === 0) return { copy_fail_files: [] };
    // Both lists come from the same pairs in the same order: the entry at an index replaces the
    // one at that index in the other list.
    const fileIds = pairs.map(([{ file_id }]) => file_id);
    const replaced = pairs.map(([, there]) => there);
    const { error, ...leftOut } = await this.parts.operator.copyAndCutReplace(fileIds, ...onto, isCopy, replaced);
    // The operator hands this error back in its result. Thrown, it makes run mark the card as
    // failed.
    if (error) throw error;
    return leftOut;
  }

  /** Folders first. An entry is not in its own way, and each is replaced once. */
  private async findConflicts(
    fileIds: readonly string[],
    [, folderId, spaceId]: Onto,
    replaceable: Replaceable,
  ): Promise<Kept & { readonly others: readonly string[]; readonly pairs: Pairs }> {
    // Fetched first, since the conflicts are then looked up in the local rows of the folder.
    await this.parts.request.fetch(spaceId, folderId);
    // The kind is part of the key, so a file and a folder of the same name don't count as a
    // conflict.
    const keyOf = (row: FileItem): string => `${row.isDirectory()} ${foldName(row.name)}`;
    const chosen = new Set(fileIds);
    const there = (await this.files.listFileByParentId(folderId)).filter(({ file_id }) => !chosen.has(file_id));
    const taken = new Map(there.map((row) => [keyOf(row), row]));
    const pairs: Array<readonly [FileItem, FileItem]> = [];
    const kept: string[] = [];
    for (const row of await this.files.getFilesInOrder(fileIds)) {
      const inTheWay = taken.get(keyOf(row));
      if (!inTheWay) continue;
      // Taken out whether it is replaced or kept. If two chosen files are both called a.txt and
      // one a.txt is there, the first is paired with it and the second finds nothing and goes with
      // the others.
      taken.delete(keyOf(row));
      if (await this.isAsShown(inTheWay, replaceable[inTheWay.file_id])) pairs.push([row, inTheWay]);
      else kept.push(inTheWay.name);
    }
    // For a file and a folder the difference is 1 - 0 = 1, which puts the folder ahead. Entries of
    // the same kind keep their order.
    pairs.sort(([one], [other]) => Number(other.isDirectory()) - Number(one.isDirectory()));
    const replacing = new Set(pairs.map(([{ file_id }]) => file_id));
    // Filtered from the ids and not from the rows, so an id without a row here still goes to the
    // server.
    return { pairs, kept, others: fileIds.filter((id) => !replacing.has(id)) };
  }

  private async isAsShown(row: FileItem, version: string | undefined): Promise<boolean> {
    // A file is compared by its store id. One that is missing from replaceable has no version to
    // match, so it is kept and not overwritten.
    if (!row.isDirectory() || !version) return version === row.store_id; // of a folder that was never listed nobody knows more
    // The version of a folder is read from the tables, so the whole tree has to be fetched before
    // it is compared.
    await this.parts.request.fetchDirRecursively(row.local_id!, true);
    return version === (await readFolderVersion(this.parts.signIn.tables, row));
  }

  private async createOperation(kind: keyof typeof operatorKinds, fileIds: readonly string[]): Promise<FileOperatorTask> {
    const folderCount = await this.files.getDirCountByFileItemRemoteIds(fileIds);
    const first = await this.files.getFileItemByRemoteFileId(fileIds[0] ?? "");
    return this.show(new FileOperatorTask(operatorKinds[kind], { count: fileIds.length, folderCount, first }));
  }

  // Cards

  async getTasks(): Promise<readonly OperationRecord[]> {
    return Array.from(this.tasks.values(), (task) => task.toJSON());
  }

  async cancel(id: number): Promise<void> {
    // Taken first, so that an upload which succeeds while giveUp is still waiting can no longer
    // finish the replacement.
    const replacement = this.takeReplacing(id);
    if (replacement) await this.parts.replacements.giveUp(replacement);
    const task = this.take(id);
    // Other tasks merely lose their card: the call to the server that they wrap goes on.
    if (task instanceof TransferTask) await task.cancel();
  }

  async retry(id: number): Promise<void> {
    const task = this.tasks.get(id);
    // An unknown id, or a task that can't be retried, is passed over without an error.
    if (task instanceof TransferTask && task.mayRetry) await task.retry();
  }

  async remove(id: number): Promise<void> {
    const replacement = this.takeReplacing(id);
    if (replacement) void this.parts.replacements.settle([replacement]); // nobody has said yet that the old folder stays
    const task = this.take(id);
    // Takes what an upload has stored out of the table, or the next restore would bring the closed
    // card back.
    if (task instanceof FileUploadOperationTask || task instanceof FileDownloadOperationTask) await task.forget();
  }

  private show<Task extends FileOperationTask>(task: Task): Task {
    this.tasks.set(task.id, task);
    // The card is announced before the handler is set, so no update can reach the pages ahead of
    // it.
    this.parts.broadcast({ type: MSG_OPERATION.ADD, data: task.toJSON() });
    task.onStatusUpdate = () => this.noteChange(task);
    return task;
  }

  private take(id: number): FileOperationTask | undefined {
    const task = this.tasks.get(id);
    if (!task) return undefined;
    // Out of both collections before distroy, so a status change that this sets off is ignored and
    // no update follows the deletion. An id that is already gone returns above, without a second
    // message.
    this.tasks.delete(id);
    this.changed.delete(task);
    task.distroy();
    this.parts.broadcast({ type: MSG_OPERATION.DELETE, data: id });
    return task;
  }

  private takeReplacing(id: number): FolderReplacement | undefined {
    // Read and deleted in one step, so just one of finish, giveUp and settle gets hold of a
    // replacement.
    const replacement = this.replacing.get(id);
    this.replacing.delete(id);
    return replacement;
  }

  private noteChange(task: FileOperationTask): void {
    // Done at once and not with the gathered changes, so the replacement does not depend on the
    // card still being there when they are told.
    const replacement = task.status === OPERATION_STATUS.SUCCESS ? this.takeReplacing(task.id) : undefined;
    if (replacement) void this.parts.replacements.finish(replacement);
    if (!this.tasks.has(task.id) || this.changed.has(task)) return;
    this.changed.add(task);
    // The first change starts the timer and the others join it: ten changes of one task within 100
    // ms make one update, with the state at its end. The timer does not keep the process alive.
    if (this.changed.size === 1) setTimeout(() => this.tellChanges(), gatherMs).unref();
  }

  private tellChanges(): void {
    // Copied and cleared first: take changes the set, and a change that comes during the loop has
    // to start a new timer.
    const changed = [...this.changed];
    this.changed.clear();
    for (const task of changed) {
      const isDone = task.status === OPERATION_STATUS.SUCCESS;
      // A card of nothing says nothing.
      if (isDone && task.fileCount === 0) this.take(task.id);
      else this.parts.broadcast({ type: MSG_OPERATION.UPDATE, data: task.toJSON() });
      if (isDone && !task.isToBeRead) this.removeLater(task);
    }
  }

  /** A retry from elsewhere may have taken it up again by then. */
  private removeLater(task: FileOperationTask): void {
    setTimeout(() => {
      // If the card has been closed before, take finds nothing and sends nothing.
      if (task.status === OPERATION_STATUS.SUCCESS) this.take(task.id);
    }, successShownMs).unref();
  }
}
