import { basename } from "node:path";
import PQueue from "p-queue";
import { MSG_FILE, VersionState } from "@/common/constants/fileItem";
import { UploadError } from "@/common/constants/MissionErrorCode";
import { UPLOAD_MAX_FILE_SIZE } from "@/common/constants/transfers";
import type { SseMessage } from "@/common/contract/sseMessages";
import { Logger } from "@/common/logsink";
import { Vorlix_FileCreateFunc } from "@/common/wire/files";
import { DriveResult } from "@/common/wire/results";
import type { UnsentPath } from "@/node/model/db_model/user_domain_model/BegunUpload";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import type { Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";
import type { ServerFiles } from "@/node/service/file/ServerFiles";
import type { FileListRequest } from "@/node/service/filelist/FileListRequest";
import type { FileInfoSaver } from "@/node/service/filelist/FileInfoSaver";
import type { FileItemBuilder } from "@/node/service/copies/FileItemBuilder";
import type { PathBuilder } from "@/node/service/copies/PathBuilder";
import type { SignIn } from "@/node/service/login/SignIn";
import { LocalWalk, MissionTreeParam, type Batch, type LostPath, type MissionFileParam } from "@/node/service/file/LocalWalk";
import { isUnanswered, type HttpError } from "@/node/service/rest/HttpError";
import type { MissionManager } from "@/node/service/transfer/MissionManager";

const foldersAtOnce = 8;

export type UploadNews = { readonly fileItemLocalIds: readonly number[]; readonly errorInfos: readonly UnsentPath[] };
/** Is a part of the transaction that stores the rows of a batch: after a sudden end they and `unsent` tell all that is left to do. */
export type KeepRest = (fileItemLocalIds: readonly number[], unsent: readonly UnsentPath[]) => Promise<void>;

type InitiatorParts = {
  readonly signIn: SignIn;
  readonly server: Pick<ServerFiles, "create">;
  readonly request: Pick<FileListRequest, "fetch" | "fetchFileInfo" | "findPlaces">;
  readonly saver: Pick<FileInfoSaver, "saveUpdateFileInfoListInQueue">;
  readonly builder: Pick<FileItemBuilder, "createUploadFileItem">;
  readonly paths: Pick<PathBuilder, "mkdirForFileItem">;
  readonly missions: Pick<MissionManager, "add" | "start" | "del">;
  /** Tells the pages. */
  readonly broadcast: (message: SseMessage) => void;
};

type Job = {
  readonly room: RoomItem;
  readonly source: string;
  readonly walk: LocalWalk;
  /** Why the server or the store did not do their part. */
  readonly refusals: unknown[];
  /** Whether to go on. */
  readonly tell: (fileItemLocalIds: readonly number[]) => boolean;
  /** `paths` have no rows either. */
  readonly keep: (fileItemLocalIds: readonly number[], paths?: readonly LostPath[]) => Promise<void>;
};

/** Brings local files and folders to the server: folders are made there, files become uploads. */
export class MissionInitiator {
  private readonly log = new Logger("node/service/MissionInitiator");
  private readonly running = new Set<Promise<unknown>>();
  /** Folders that the server was asked to make, by their places. It did not answer, and may have made them. */
  private readonly unconfirmed = new Set<string>();

  constructor(private readonly parts: InitiatorParts) {
    parts.signIn.onEnd(() => Promise.allSettled(this.running));
  }

  /**
   * `onProgress` hears of each batch before it starts, and answers whether to go on; it sees to the uploads that it does not want.
   * Where nobody listens, a refusal of the server fails the call once all else is on its way.
   */
  async uploadFilePaths(
    paths: readonly string[],
    spaceId: string,
    folderId: string,
    onProgress: ((news: UploadNews) => boolean) | null,
    source: string,
    keepRest?: KeepRest,
  ): Promise<{ readonly fileItemLocalIds: readonly number[] }> {
    const run = this.run(paths, spaceId, folderId, onProgress, source, keepRest);
    this.running.add(run);
    try {
      return { fileItemLocalIds: await run };
    } finally {
      this.running.delete(run);
    }
  }

  /** The program ended while they were going up: the server may have folders that nobody has noted. */
  expectFolders(paths: readonly UnsentPath[]): void {
    for (const { filePath, fatherId } of paths) this.unconfirmed.add(placeOf(fatherId, basename(filePath)));
  }

  private async run(...args: Parameters<MissionInitiator["uploadFilePaths"]>): Promise<readonly number[]> {
    const [paths, spaceId, folderId, onProgress, source, keepRest] = args;
    const { signIn } = this.parts;
    const room = await signIn.tables.rooms.getRoomByRoomId(spaceId);
    if (!room) throw new Error(`space ${spaceId} is not known`);
    const top = await this.findTop(spaceId, folderId);
    // Nobody chooses what goes up from the drive folder.
    const walk = new LocalWalk(onProgress ? UPLOAD_MAX_FILE_SIZE : undefined);
    const all: number[] = [];
    // What lies in a folder that has failed is lost with that.
    const describe = (lost: readonly LostPath[]): readonly UnsentPath[] =>
      lost.flatMap(({ father, ...path }) =>
        father.hasFailed ? [] : { ...path, roomId: spaceId, fatherId: father.fileRemoteId },
      );
    const tell = (fileItemLocalIds: readonly number[]): boolean => {
      for (const id of fileItemLocalIds) all.push(id);
      const errorInfos = describe(walk.lost.splice(0));
      return (onProgress?.({ fileItemLocalIds, errorInfos }) ?? true) && !signIn.signal.aborted;
    };
    const keep = async (ids: readonly number[], more: readonly LostPath[] = []): Promise<void> =>
      keepRest?.(ids, describe([...walk.lost, ...more, ...walk.listRest()]));
    const job: Job = { room, source, walk, tell, keep, refusals: [] };
    for await (const batch of walk.read(paths, top)) {
      try {
        if (!(await this.send(batch, job))) return all;
      } catch (error) {
        this.log.error("a batch is not uploaded, and nothing after it", error);
        job.refusals.push(error);
        walk.lost.push(...batch.files);
        walk.interrupt();
      }
    }
    if (walk.lost.length > 0) tell([]);
    this.log.info(`${all.length} uploads from ${paths.length} paths, the first is`, paths[0]);
    if (!onProgress && job.refusals.length > 0) throw job.refusals[0];
    return all;
  }

  private async findTop(spaceId: string, folderId: string): Promise<MissionTreeParam> {
    const top = Object.assign(new MissionTreeParam(), { fileRemoteId: folderId });
    if (folderId === spaceId) return top;
    const { files } = this.parts.signIn.tables;
    const find = () => files.getFileItemByRemoteFileId(folderId);
    const found = (await find()) ?? (await this.noteFolder(spaceId, folderId), await find());
    if (!found) throw new Error(`folder ${folderId} is not known`);
    const [row] = await this.parts.request.findPlaces([found]);
    return Object.assign(top, { row });
  }

  /** One that the server has, and perhaps has made for an earlier try: the store had no room for it, nor for those above it. */
  private async noteFolder(spaceId: string, folderId: string): Promise<void> {
    const { signIn, request, saver } = this.parts;
    const missing = new Map<string, Vorlix_FileInfo>();
    for (let id = folderId; id !== spaceId && !missing.has(id);) {
      if (await signIn.tables.files.getFileItemByRemoteFileId(id)) break;
      const record = await request.fetchFileInfo(id);
      if (record?.space_id !== spaceId) return;
      missing.set(id, record);
      id = record.father_id;
    }
    await saver.saveUpdateFileInfoListInQueue([...missing.values()].reverse(), spaceId);
  }

  /** Answers whether to go on. */
  private async send({ folders, files }: Batch, job: Job): Promise<boolean> {
    await this.createFolders(folders, job);
    const uploads = files.filter(({ father }) => !father.hasFailed);
    if (folders.length > 0) await job.keep([], uploads);
    return this.startUploads(uploads, job);
  }

  // Folders

  private async createFolders(folders: readonly MissionTreeParam[], { room, walk, refusals }: Job): Promise<void> {
    if (folders.length === 0) return;
    const { signIn, saver, paths, broadcast } = this.parts;
    const { files } = signIn.tables;
    const turns = new PQueue({ concurrency: foldersAtOnce });
    const made = new Map<MissionTreeParam, Promise<unknown>>();
    const records: Vorlix_FileInfo[] = [];
    for (const folder of folders) {
      const create = async (): Promise<void> => {
        await made.get(folder.father!); // it began earlier
        try {
          if (folder.father!.hasFailed) folder.hasFailed = true;
          else records.push(await this.createFolder(folder, room.space_id));
        } catch (error) {
          this.log.error("create parent error, now skip all below it", folder.filePath, error);
          walk.lost.push({ filePath: folder.filePath, father: folder.father!, errorCode: codeOf(error) });
          folder.hasFailed = true;
          refusals.push(error);
        }
      };
      made.set(folder, turns.add(create));
    }
    await Promise.all(made.values());

    await saver.saveUpdateFileInfoListInQueue(records, room.space_id);
    const rows = new Map<string, FileItem>();
    for (const row of await files.getFileItemByRemoteFileIds(records.map(({ file_id }) => file_id))) rows.set(row.file_id, row);
    for (const folder of folders) folder.row = rows.get(folder.fileRemoteId);
    const added = records.flatMap(({ file_id }) => rows.get(file_id) ?? []);
    for (const row of added) row.versionState = VersionState.Synced_UpToDate; // nothing is in them yet
    await files.updateVersionState(added);
    for (const row of added) await paths.mkdirForFileItem(row);
    broadcast({ type: MSG_FILE.DIRECTORY_ADD, data: { fileItems: added, isCreateByUpload: true } });
  }

  private async createFolder(folder: MissionTreeParam, spaceId: string): Promise<Vorlix_FileInfo> {
    const { name } = folder;
    const father_id = folder.father!.fileRemoteId;
    const place = placeOf(father_id, name);
    let record = this.unconfirmed.has(place) ? await this.findMade(name, father_id, spaceId) : undefined;
    try {
      const request = { func: Vorlix_FileCreateFunc.kNewCreateDir, corp_id: this.parts.signIn.corpId, space_id: spaceId };
      record ??= (await this.parts.server.create({ ...request, father_id, name })).new_file_2;
    } catch (error) {
      if (isUnanswered(error)) this.unconfirmed.add(place);
      throw error;
    }
    if (!record) throw new Error("the answer has no folder");
    this.unconfirmed.delete(place);
    folder.fileRemoteId = record.file_id;
    return record;
  }

  /** One of the member's own without any files will do, whenever it was made. */
  private async findMade(name: string, fatherId: string, spaceId: string): Promise<Vorlix_FileInfo | undefined> {
    const { signIn, request } = this.parts;
    await request.fetch(spaceId, fatherId);
    const folders = await signIn.tables.files.listFoldersByParentId(fatherId);
    for (const { file_id } of folders.filter((row) => row.name === name && row.creater_vid === signIn.vid)) {
      const inside = await this.listOwnFolders(file_id, spaceId);
      if (!inside) continue;
      for (const row of inside) this.unconfirmed.add(placeOf(row.father_id, row.name)); // it was made with them
      return request.fetchFileInfo(file_id);
    }
    return undefined;
  }

  /** All that is below the folder; undefined when that is more than empty folders of the member's own. */
  private async listOwnFolders(folderId: string, spaceId: string): Promise<readonly FileItem[] | undefined> {
    const { signIn, request } = this.parts;
    await request.fetch(spaceId, folderId);
    const rows = await signIn.tables.files.listFileByParentId(folderId);
    if (!rows.every((row) => row.isDirectory() && row.creater_vid === signIn.vid)) return undefined;
    const found = [...rows];
    for (const { file_id } of rows) {
      const below = await this.listOwnFolders(file_id, spaceId);
      if (!below) return undefined;
      found.push(...below);
    }
    return found;
  }

  // Files

  private async startUploads(uploads: readonly MissionFileParam[], { room, source, tell, keep }: Job): Promise<boolean> {
    if (uploads.length === 0) return tell([]);
    const { signIn, builder, missions, broadcast } = this.parts;
    const { files } = signIn.tables;
    const rows: FileItem[] = [];
    for (const { filePath, father, size } of uploads) {
      if (!father.row && father.fileRemoteId !== room.space_id) throw new Error(`folder ${father.fileRemoteId} is not stored`);
      rows.push(await builder.createUploadFileItem(filePath, room, father.row, size));
    }
    const store = await files.getSqliteHelper();
    const ids = await store.runTogether(async () => {
      await files.save(rows, "MissionInitiator");
      const added = rows.map(({ local_id = 0 }) => local_id);
      await keep(added);
      return added;
    });
    try {
      await missions.add(ids, { syncType: 1 }, source);
      broadcast({ type: MSG_FILE.FILE_ADD, data: rows });
      const goesOn = tell(ids);
      if (goesOn) await missions.start(ids, source);
      return goesOn;
    } catch (error) {
      await missions.del(ids).catch(() => {});
      await files.deleteFileItem(rows);
      throw error;
    }
  }
}

const placeOf = (fatherId: string, name: string): string => `${fatherId} ${name}`;

/** Why a path is not on its way, as far as anybody can do something about it. */
export function codeOf(error: unknown): number | undefined {
  if (isUnanswered(error)) return UploadError.NIMBRA_CGI_ERROR_BEFORE_CARGON;
  return (error as HttpError).ret === DriveResult.notAllowed ? UploadError.NIMBRA_CGI_ERROR_NOT_PERMISSION : undefined;
}
