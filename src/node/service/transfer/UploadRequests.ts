import { setTimeout as delay } from "node:timers/promises";
import { NimbraCGIError } from "@/common/constants/MissionErrorCode";
import { Vorlix_FileCreateFunc, Vorlix_NewFileMgrFunc } from "@/common/wire/files";
import { disk, Vorlix_FileCreateReq, type Vorlix_FileCreateRsp, Vorlix_NewFileMgrReq } from "@/node/model/logic_model/disk";
import type { Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";
import type { SignIn } from "@/node/service/login/SignIn";
import { askForFiles } from "@/node/service/filelist/fileRequests";
import { HttpError, isRefusal } from "@/node/service/rest/HttpError";
import type { UploadedFile } from "@/node/service/transfer/engines";
import type { FolderLists } from "@/node/service/transfer/FolderDownload";
import type { Upload } from "@/node/service/transfer/Upload";

/** What the server has made of an upload: a file or its new version, or a file beside that of a colleague who was quicker. */
export type UploadOutcome = { readonly file: Vorlix_FileInfo; readonly conflict?: Vorlix_FileInfo };

type Listing = { readonly startedAt: number; readonly files: Promise<readonly Vorlix_FileInfo[]> };

const attempts = 3;
const pauseMs = 300;
const filesInPage = 3000;
/** A folder may have 100,000 files. */
const longestKeptMs = 60_000;

/** Tells the drive server of an upload, before its first block and after the last one. */
export class UploadRequests {
  /** The latest of a folder. Many uploads into it are retried together. */
  private readonly listings = new Map<string, Listing>();
  /** When the server was last told that the upload is complete. */
  private readonly reportedAt = new WeakMap<Upload, number>();

  constructor(
    private readonly signIn: Pick<SignIn, "identity" | "rest" | "signal">,
    private readonly lists: Pick<FolderLists, "isServed">,
  ) {}

  /** Answers where the content goes. It makes no file yet, so it may be repeated. */
  register({ raw: mission, name, size, sha, md5, encry_size }: UploadedFile): Promise<Vorlix_FileCreateRsp> {
    const request = new Vorlix_FileCreateReq({
      ...this.signIn.identity,
      func: Vorlix_FileCreateFunc.kNewCreateFile,
      name: mission.name || name,
      size: String(size),
      sha,
      md5,
      father_id: mission.parentId,
      space_id: mission.roomId,
      encry_size: String(encry_size),
      encry_key: mission.fileInfoEncryKey,
    });
    return this.repeat(() => disk.filecreate(this.signIn.rest, request));
  }

  /** Makes the file, once: when an answer is lost, the folder tells whether it is there. */
  async report(mission: Upload, store_id: string, size: number): Promise<UploadOutcome> {
    const { isOverrideUpload, fileItemRemoteId } = mission;
    const version = {
      update: true,
      update_file_id: fileItemRemoteId,
      update_store_id: mission.overideUploadStoreId,
      update_conflict_bg: true,
    };
    const request = new Vorlix_FileCreateReq({
      ...this.signIn.identity,
      func: Vorlix_FileCreateFunc.kNewUploadResult,
      store_id,
      father_id: mission.parentId,
      space_id: mission.roomId,
      name: mission.name,
      size: String(size),
      batch_upload: mission.batchUpload,
      encry_key: mission.fileInfoEncryKey,
      ...(isOverrideUpload ? version : { file_id: fileItemRemoteId }),
    });
    const outcome = await this.repeat(async (attempt) => {
      const earlier = attempt > 1 ? await this.find(mission, store_id) : undefined;
      if (earlier) return earlier;
      if (!(await this.lists.isServed(mission.roomId, isOverrideUpload ? fileItemRemoteId : undefined))) return undefined;
      this.reportedAt.set(mission, performance.now());
      const reply = await disk.filecreate(this.signIn.rest, request);
      if (!reply.new_file_2) throw new Error("the server does not name the file that it has made");
      return { file: reply.new_file_2, ...(reply.update_conflict && { conflict: reply.conflict_file_2 ?? reply.new_file_2 }) };
    });
    // Not tried again: soon another file may have the id.
    if (!outcome) throw new HttpError("the file is gone", { ret: NimbraCGIError.FILE_NOT_FOUND, url: "disk/filecreate" });
    return outcome;
  }

  /** What has become of an upload whose report may have reached the server. */
  async find(mission: Upload, storeId: string): Promise<UploadOutcome | undefined> {
    const { parentId, fileItemRemoteId, isOverrideUpload } = mission;
    let listing = this.listings.get(parentId);
    if (!listing || listing.startedAt <= (this.reportedAt.get(mission) ?? mission.createdAt)) {
      listing = { startedAt: performance.now(), files: this.list(mission) };
      this.listings.set(parentId, listing);
      const forget = (): void => void this.listings.delete(parentId);
      listing.files.catch(forget);
      setTimeout(forget, longestKeptMs).unref();
    }
    const files = await listing.files;
    const file = files.find(({ store_id }) => store_id === storeId) ?? (await this.findNewer(mission, storeId, files));
    if (!file) return undefined;
    const isBesideOther = isOverrideUpload && file.file_id !== fileItemRemoteId;
    const conflict = isBesideOther ? files.find(({ file_id }) => file_id === fileItemRemoteId) : undefined;
    return { file, ...(isBesideOther && { conflict: conflict ?? file }) };
  }

  /** A colleague may have saved a newer version before the end of the upload could be noted here. */
  private async findNewer(
    { newFileInfo, fileItemRemoteId, overideUploadStoreId }: Upload,
    storeId: string,
    files: readonly Vorlix_FileInfo[],
  ): Promise<Vorlix_FileInfo | undefined> {
    if (newFileInfo) return files.find(({ file_id }) => file_id === newFileInfo.file_id);
    const file = files.find(({ file_id }) => file_id === fileItemRemoteId);
    if (!file || file.store_id === overideUploadStoreId) return undefined; // nobody has saved one since
    const request = { func: Vorlix_NewFileMgrFunc.kGetFileRecord, file_id: fileItemRemoteId };
    try {
      const { cgi_oper_record_list: history } = await askForFiles(this.signIn, request);
      return history.some(({ store_id }) => store_id === storeId) ? file : undefined;
    } catch (error) {
      if (isRefusal(error)) return undefined; // not every member may see it
      throw error;
    }
  }

  private async list({ roomId: space_id, parentId: father_id }: Upload): Promise<readonly Vorlix_FileInfo[]> {
    const func = Vorlix_NewFileMgrFunc.kGetFileListWithDir;
    const found: Vorlix_FileInfo[] = [];
    for (let seq = 0; ;) {
      const page = { ...this.signIn.identity, func, space_id, father_id, seq, limit: filesInPage, bg_call: true };
      const reply = await disk.newfilemgr(this.signIn.rest, new Vorlix_NewFileMgrReq(page));
      found.push(...reply.files);
      if (reply.files.length === 0 || reply.seq === seq) return found;
      seq = reply.seq;
    }
  }

  /** Only what looks like spam is refused for good. */
  private async repeat<Result>(request: (attempt: number) => Promise<Result>): Promise<Result> {
    const { signal } = this.signIn;
    for (let attempt = 1; ; attempt++) {
      try {
        return await request(attempt);
      } catch (error) {
        signal.throwIfAborted();
        if (attempt === attempts || (error as { ret?: number }).ret === NimbraCGIError.FILE_SPAM) throw error;
        await delay(pauseMs, undefined, { signal });
      }
    }
  }
}
