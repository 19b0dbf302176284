/*
 * Answers what pages ask about single files: paths, namesakes, history, forwarding and the end of
 * keeping files on this machine. Most methods are short and read stored rows or put a question to
 * the server through `ask`. The intricate part is `endSync`, which `stopSyncFileItem` and
 * `noteGone` share: each gives it a function that clears copies, and it brings transfers, rows and
 * pages into line with the result. What must not hold up a caller, such as reports to the server,
 * runs on without being awaited and only logs its failures.
 */
import { basename, join } from "node:path";
import { MSG_FILE, SyncFlag, TransformSubState, VersionState } from "@/common/constants/fileItem";
import type { ServiceOf } from "@/common/contract/calls";
import { readFolderVersion } from "@/node/service/file/readFolderVersion";
import type { FileHistoryRecord, PathSegment } from "@/common/contract/fileManager";
import type { SseMessage } from "@/common/contract/sseMessages";
import { foldName } from "@/common/foldName";
import { isUnreachable } from "@/common/node/exchange";
import { Logger } from "@/common/logsink";
import { inChunks } from "@/common/utils/inChunks";
import { VirusFlag, Vorlix_DownloadFunc, Vorlix_NewFileMgrFunc as Func, Vorlix_ReportAddrFunc } from "@/common/wire/files";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { toList, type OneOrMore } from "@/node/model/db_model/user_domain_model/TableController";
import { disk, Vorlix_DownloadReq, Vorlix_NewFileMgrReq, type Vorlix_NewFileMgrRsp } from "@/node/model/logic_model/disk";
import type { FileEvents } from "@/node/service/copies/FileEvents";
import { checkUploadFilesIsOverlimit } from "@/node/service/file/checkUploadFilesIsOverlimit";
import { getFolderPaths } from "@/node/service/file/getFolderPaths";
import { getTooLargePaths } from "@/node/service/file/getTooLargePaths";
import { writeFileByContent } from "@/node/service/file/writeFileByContent";
import type { FilePlaces } from "@/node/service/filelist/FilePlaces";
import type { DriveTree } from "@/node/service/copies/DriveTree";
import { pathBelow, type FileUtils } from "@/node/service/disk/FileUtils";
import type { LocalCopies } from "@/node/service/copies/LocalCopies";
import { statesOf } from "@/node/service/copies/statesOf";
import { look } from "@/node/service/disk/Stats";
import type { SignIn } from "@/node/service/login/SignIn";
import type { MissionInitiator } from "@/node/service/file/MissionInitiator";
import type { P2PManager } from "@/node/service/peers/P2PManager";
import { UnsentEdits } from "@/node/service/file/UnsentEdits";
import { retryHttpRequest } from "@/node/service/rest/retryHttpRequest";
import type { ShellManager } from "@/node/service/shell/ShellManager";
import type { MissionManager } from "@/node/service/transfer/MissionManager";
import { isGoingUp } from "@/node/service/transfer/TransferState";

export type FileManagerParts = {
  readonly signIn: SignIn;
  readonly places: FilePlaces;
  readonly disk: FileUtils;
  readonly tree: Pick<DriveTree, "spaceFolder">;
  readonly copies: Pick<LocalCopies, "drop" | "forget">;
  readonly shell: Pick<ShellManager, "openFile">;
  readonly missions: Pick<MissionManager, "del" | "forget" | "noteSources" | "stateOf">;
  readonly initiator: Pick<MissionInitiator, "uploadFilePaths">;
  readonly fileEvents: Pick<FileEvents, "emit">;
  /** Colleagues' machines get files from this one. */
  readonly peers?: Pick<P2PManager, "reportAddr">;
  /** Tells the pages. */
  readonly broadcast: (message: SseMessage) => void;
};

/**
 * Copies are dropped in groups of this size, and a group starts only when the one before it is
 * through, so at most 128 drops run at once.
 */
const filesAtOnce = 128;

/** Has a copy here, or a transfer that is not over and done with. A folder holds many that have neither. */
const isAround = ({ diskPath, versionState, transformSubState }: FileItem): boolean =>
  diskPath !== "" || versionState !== VersionState.Not_Synced_Download || transformSubState !== TransformSubState.Idle;

const virusCheckMs = 5_000;

/** What pages ask of single files beyond lists. */
export class FileManager implements ServiceOf<"FileManager"> {
  readonly checkUploadFilesIsOverlimit = checkUploadFilesIsOverlimit;
  readonly getFolderPaths = getFolderPaths;
  readonly getTooLargePaths = getTooLargePaths;
  readonly writeFileByContent = writeFileByContent;
  private readonly log = new Logger("node/service/FileManager");
  private readonly tables: UserTables;
  private readonly unsentEdits: UnsentEdits;

  constructor(private readonly parts: FileManagerParts) {
    this.tables = parts.signIn.tables;
    this.unsentEdits = new UnsentEdits(this.tables.files, parts.tree, parts.fileEvents);
  }

  // Copies on this machine

  /** What the server does not have yet stays, and goes up: nobody else has it. */
  async stopSyncFileItem(ids: OneOrMore<number>): Promise<void> {
    // Both lists are filled inside the callback, which `endSync` calls twice: first with files
    // that the server has, then with new uploads. They are used only after `endSync` is over.
    const unsent: string[] = [];
    const failures: unknown[] = [];
    await this.endSync(ids, async (rows) => {
      const left: FileItem[] = [];
      for (const some of inChunks(rows, filesAtOnce)) {
        const drop = async (row: FileItem): Promise<void> => {
          // For a new upload only the source path is noted. Its copy is left alone, because
          // `endSync` goes on to delete the row and the file may be the only one there is.
          if (row.isUploadingFileItem()) return void unsent.push(row.uploadFilePath);
          // A failed drop gives undefined, so the row counts as left and keeps its state, and the
          // remaining files are still dealt with.
          const isGone = await this.parts.copies.drop(row).catch((error: unknown) => void failures.push(error));
          if (!isGone) left.push(row);
        };
        await Promise.all(some.map(drop));
      }
      return left;
    });
    const sources = unsent.filter((path) => path !== "");
    // Comes after `endSync`, when the old upload rows are deleted, so that the files are looked at
    // afresh. It also comes before the throw, so a failed drop doesn't keep them from going up.
    this.parts.fileEvents.emit("PLACES_DOUBTED", sources);
    if (failures.length > 0) throw failures[0]; // the others are gone
  }

  sendEdits(ids: readonly number[]): Promise<boolean> {
    return this.unsentEdits.send(ids);
  }

  /** The member has taken the copies away. What has come to their places since is new, and stays. */
  noteGone(ids: OneOrMore<number>): Promise<void> {
    return this.endSync(ids, async (rows) => {
      await this.parts.copies.forget(rows); // together: there may be thousands
      // No row is answered as left, so each row that stays in the table is reset as having no copy
      // here.
      return [];
    });
  }

  /** `clear` answers the rows whose copies have to stay. */
  private async endSync(
    ids: OneOrMore<number>,
    clear: (rows: readonly FileItem[]) => Promise<readonly FileItem[]>,
  ): Promise<void> {
    const { files } = this.tables;
    const { missions, peers, broadcast } = this.parts;
    const chosen = await files.getFileItemByLocalIds(toList(ids));
    // Ids without a row end the call here, before anything is reported or changed.
    if (chosen.length === 0) return;
    // `id || []` makes `flatMap` drop rows that have no id on the server yet; an empty id would
    // mean nothing there.
    const reported = chosen.flatMap(({ file_id: id }) => id || []);
    peers?.reportAddr({ func: Vorlix_ReportAddrFunc.kReportRemoveFile, fileId: reported }).catch(this.logged("reportAddr"));
    // Keyed by `local_id`, so a file that is chosen both by itself and through its folder is
    // handled once.
    const rows = new Map<number | undefined, FileItem>();
    for (const row of chosen) {
      const below = row.isDirectory() ? await files.getFilesInsideCertainFolderRecursively(row) : [row];
      // An upload from outside the drive folder is spared only if it was reached through a folder.
      // If the member chose that very file, it is stopped like the others.
      for (const file of below)
        if (isAround(file) && !file.isLettrioType() && !(row.isDirectory() && this.comesFromElsewhere(file)))
          rows.set(file.local_id, file);
    }
    // The flag is set on what was chosen, not on the files below it, and also on a chosen folder
    // that has nothing around.
    for (const row of chosen) await files.updateFileSyncFlag(row, SyncFlag.NotSync);
    // Transfers end before the rows are read again and copies are cleared; one still running could
    // change the state or write to a copy that is being dropped.
    await missions.del([...rows.keys()].map(Number), true);

    // A new version on its way up belongs to a file that stays on the server; only new files end here.
    const ended = await files.readAgain([...rows.values()]); // some may have been through just before
    // These rows are new files that the server has not taken in, so they are deleted below. The
    // others stay in the table and only lose their local state.
    const uploads = ended.filter((row) => row.isUploadingFileItem());
    const others = ended.filter((row) => !row.isUploadingFileItem());
    // The set compares by identity, so `clear` has to answer the very row objects it was given;
    // equal copies would count as cleared.
    const left = new Set(await clear(others));
    const unkept = others.filter((row) => !left.has(row));
    // Has to come before the broadcast, which is built from these same objects: pages would
    // otherwise be told the old states.
    for (const row of unkept) row.resetUnSync();
    await missions.forget(others);
    // The answer is not used, as these rows are deleted whatever it says. The call has to come
    // before that, while the source paths can still be collected.
    await clear(uploads);
    await files.deleteFileItem(uploads);

    if (others.length > 0) broadcast({ type: MSG_FILE.FILE_UPDATE, data: others.map(statesOf) });
    // An upload without a server id can't be named to pages by this message, so it is left out.
    const gone = uploads.flatMap(({ file_id: id }) => id || []);
    if (gone.length > 0) broadcast({ type: MSG_FILE.FILE_DELETE, data: gone });
    // It has ended, whatever the server says; and thousands take it seconds.
    this.reportFileMarkNotSync(unkept.map(({ file_id }) => file_id)).catch(this.logged("reportFileMarkNotSync"));
  }

  async reportFileMarkNotSync(fileIds: readonly string[]): Promise<void> {
    // Without ids no request is made; `endSync` gets here with an empty list when every copy was
    // left.
    if (!fileIds?.length) return;
    this.log.info(`reportFileMarkNotSync reqsize = ${fileIds.length}`);
    await this.ask({ func: Func.kReportFileMarkNotSync, file_ids: fileIds });
  }

  async getLocalPathByFileRemoteId(id: string): Promise<string> {
    const { disk: drive } = this.parts;
    // The id may be that of a file, a folder or a whole space, so rooms are tried when no row is
    // found. An empty string means that neither is known.
    const row = await this.tables.files.getFileItemByRemoteFileId(id);
    // The path of the actual copy comes first; without one, the place where the copy would lie is
    // given, so the result need not exist on disk.
    if (row) return drive.copyPath(row) || drive.localPath(row);
    const room = await this.tables.rooms.getRoomByRoomId(id);
    if (!room) this.log.info("getLocalPathByFileRemoteId do not exist", id);
    return room ? drive.localPath(room) : "";
  }

  async getLocalPaths(fileIds: readonly string[]): Promise<readonly string[]> {
    const rows = await this.getFileItemByFileRemoteIds(fileIds);
    // Files without a copy drop out, so the answer can be shorter than `fileIds` and must not be
    // matched to it by position.
    return rows.flatMap((row) => this.parts.disk.copyPath(row) || []);
  }

  async moveFileByFilePaths(paths: OneOrMore<string>, folderId: string): Promise<void> {
    const { disk: drive, fileEvents } = this.parts;
    const folder = await this.getLocalPathByFileRemoteId(folderId);
    if (folder === "") return this.log.error("moveFileByFilePaths: There is no roomItem or fileItem!");
    for (const path of toList(paths)) {
      // The `try` stands inside the loop, so that one file that can't be copied is logged and the
      // next ones still get their turn.
      try {
        const wanted = join(folder, basename(path));
        // If `note.txt` is there already, the copy goes to a free name such as `note(1).txt`;
        // nothing in the folder is replaced.
        const copy = (await look(wanted)) ? await drive.findFreePath(wanted) : wanted;
        // Anything but "done" means there is no finished copy to look at, so the path is passed
        // over without an event.
        if ((await drive.copy(path, copy)) !== "done") continue;
        drive.whiteList.deleteWhiteList(copy); // it is the member's: from there it goes up
        fileEvents.emit("PLACES_DOUBTED", [copy]);
      } catch (error) {
        this.log.error("moveFileByFilePaths", path, error);
      }
    }
  }

  // Paths

  queryRelativePathByFileId(fileId: string): Promise<FileItem | null> {
    return this.parts.places.queryRelativePathByFileId(fileId);
  }

  getAllParentSegments(folderId: string): Promise<readonly PathSegment[]> {
    return this.parts.places.getAllParentSegments(folderId);
  }

  async getDocPathInDrive(docId: string): Promise<Vorlix_NewFileMgrRsp | 0> {
    // A failure is logged and answered with 0, so callers have to tell that from a reply and get
    // no exception.
    try {
      return await this.ask({ func: Func.kGetDocPathList, doc_id: docId });
    } catch (error) {
      this.log.error("getDocPathInDrive", docId, error);
      return 0;
    }
  }

  getDocPathListByDocId(docId: string): Promise<readonly FileItem[]> {
    return this.tables.files.getDocPathListByDocId(docId);
  }

  // Forwarding to Halyx

  async shareFileItemsToHalyx(fileIds: readonly string[]): Promise<void> {
    // The code stands for the whole list of files, so the link stays short however many are sent.
    const { scheme_code: code } = await this.askPatiently({ func: Func.kGenSchemeCode, file_ids: fileIds });
    this.parts.shell.openFile(`halyx://hyclouddisk/sendfiles?code=${code}`);
  }

  async getHxStoreId(
    ids: OneOrMore<string>,
    useNewFileCard = false,
  ): Promise<{ readonly hxStoreId: readonly string[]; readonly fileForwardInfos: readonly object[] }> {
    const func = useNewFileCard ? Func.kChangeHxFileCard : Func.kChangeHxStoreId;
    const { hx_store_id: hxStoreId, file_forward_infos: infos } = await this.askPatiently({ func, file_ids: toList(ids) });
    // The field may be missing or not a list; callers get an empty array then.
    const fileForwardInfos = Array.isArray(infos) ? (infos as object[]) : [];
    // Counts the list that belongs to the chosen function. A mismatch is only logged, so a caller
    // that pairs entries with files has to compare the lengths itself.
    const { length } = useNewFileCard ? fileForwardInfos : hxStoreId;
    if (length !== toList(ids).length) this.log.error("getHxStoreId, not one entry a file", length, toList(ids).length);
    return { hxStoreId, fileForwardInfos };
  }

  // Uploads

  newUploadFileWithPaths(paths: OneOrMore<string>, spaceId: string, folderId: string, source: string) {
    return this.parts.initiator.uploadFilePaths(toList(paths), spaceId, folderId, null, source);
  }

  async getNamesakes(folderId: string, names: readonly string[]): Promise<readonly FileItem[]> {
    const { files } = this.tables;
    // Both sides go through `foldName`, so "PLAN.TXT" finds "Plan.txt".
    const wanted = new Set(names.map(foldName));
    // Only two fields are read for the whole folder; full rows are then fetched just for the
    // matches, which matters in folders with many files.
    const stored = await files.listFileFieldsByParentId(["local_id", "name"], folderId);
    const ids = stored.flatMap(({ local_id, name }) => (wanted.has(foldName(String(name))) ? Number(local_id) : []));
    const namesakes = ids.length > 0 ? await files.getFileItemByLocalIds(ids) : [];
    // `store_id` is filled in on the returned object only; nothing is saved here.
    for (const row of namesakes) if (row.isDirectory()) row.store_id = await readFolderVersion(this.tables, row);
    return namesakes;
  }

  updateUploadMission(changes: Parameters<ServiceOf<"FileManager">["updateUploadMission"]>[0]): Promise<void> {
    return this.parts.missions.noteSources(changes);
  }

  // Single files

  /** Fails when the server can't tell: the page then asks the member. */
  /** A server that can't be reached has nothing against a file: members go on with what is here, and don't wait for it. */
  async getFileCheckVirus(fileIds: readonly string[]): Promise<number> {
    const { rest, vid, corpId: corpid } = this.parts.signIn;
    const request = new Vorlix_DownloadReq({ func: Vorlix_DownloadFunc.kFileCheckVirus, vid, corpid, file_ids: fileIds });
    try {
      // The server reads them in either field.
      return (await disk.download(rest, Object.assign(request, { file_id: fileIds }), { timeoutMs: virusCheckMs })).flag;
    } catch (error) {
      // Only a failure to reach the server gives `clean`. An error that the server itself answers
      // is thrown, and so must not be caught and treated as `clean` higher up.
      if (isUnreachable(error)) return VirusFlag.clean;
      throw error;
    }
  }

  async getHistoryFiles(fileId: string): Promise<readonly FileHistoryRecord[]> {
    return (await this.ask({ func: Func.kGetFileRecord, file_id: fileId })).cgi_oper_record_list;
  }

  async getFileIdsByFileRemoteIds(fileIds: readonly string[]): Promise<readonly number[]> {
    // A row without a `local_id` would give 0. The ids follow the rows found, so they need not
    // line up with `fileIds` if some are unknown.
    return (await this.getFileItemByFileRemoteIds(fileIds)).map(({ local_id = 0 }) => local_id);
  }

  getFileInfoByFileId(fileId: string): Promise<FileItem | null> {
    return this.tables.files.getFileItemByRemoteFileId(fileId);
  }

  /** Plain records: rows keep the key to themselves on their way to pages. */
  async getFileInfoByFileIds(fileIds: readonly string[]) {
    // `toJSON` leaves the key out, so it is added by hand. Returning the rows themselves would
    // lose it on the way to pages.
    return (await this.getFileItemByFileRemoteIds(fileIds)).map((row) => ({ ...row.toJSON(), encry_key: row.encry_key }));
  }

  getFileItemByFileRemoteIds(fileIds: readonly string[]): Promise<readonly FileItem[]> {
    return this.tables.files.getFilesInOrder(fileIds);
  }

  setImageResolutionByFileId(fileId: string, resolution: string): Promise<void> {
    return this.tables.files.updateImageResolution(fileId, resolution);
  }

  /** Whether the file is on its way up from outside the drive folder: that goes on, whatever is kept there. */
  private comesFromElsewhere(row: FileItem): boolean {
    const { uploadFilePath: path } = row;
    // A row without a source path isn't being sent from anywhere. Otherwise it is either a new
    // upload or a new version whose mission is going up, which the row alone doesn't tell.
    const isSending = path !== "" && (row.isUploadingFileItem() || isGoingUp(this.parts.missions.stateOf(row)));
    // `pathBelow` gives undefined for a path that doesn't lie under the drive root.
    return isSending && pathBelow(this.parts.disk.getDriveRoot(), path) === undefined;
  }

  private logged(what: string) {
    // For promises that nobody awaits: it turns a rejection into a warning with the name of the
    // call, where it would otherwise go unhandled.
    return (error: unknown): void => this.log.warn(what, error);
  }

  private ask(fields: Partial<Vorlix_NewFileMgrReq>): Promise<Vorlix_NewFileMgrRsp> {
    const { rest, identity } = this.parts.signIn;
    // Every request carries the identity of the signed-in member. `fields` comes after it and
    // would win if both had the same name.
    return disk.newfilemgr(rest, new Vorlix_NewFileMgrReq({ ...identity, ...fields }));
  }

  private askPatiently(fields: Partial<Vorlix_NewFileMgrReq>): Promise<Vorlix_NewFileMgrRsp> {
    // The closure calls `ask` anew for each try, so every try builds its own request. Callers that
    // use `ask` directly fail at the first error.
    return retryHttpRequest(() => this.ask(fields), 3, 300);
  }
}
