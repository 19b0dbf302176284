import { randomBytes } from "node:crypto";
import { access } from "node:fs/promises";
import { join, sep } from "node:path";
import PQueue from "p-queue";
import { NimbraCGIError, UploadError } from "@/common/constants/MissionErrorCode";
import { Events } from "@/common/events";
import { isNothingThere } from "@/common/node/orNothing";
import { Logger } from "@/common/logsink";
import { FaultlogHelper } from "@/common/node/FaultlogHelper";
import { lumiq } from "@/common/lumiq";
import { isDiskFull } from "@/node/lib/isDiskFull";
import { isRefusal } from "@/node/service/rest/HttpError";
import { compareSources, readNoted, readSource } from "@/node/service/transfer/blocks/sourceState";
import type {
  BlockFailure,
  BlockUploader,
  NewUpload,
  Registration,
  TransferFailure,
  UploadedFile,
} from "@/node/service/transfer/engines";
import type { Upload } from "@/node/service/transfer/Upload";
import type { MissionRepair } from "@/node/service/transfer/MissionRepair";
import type { MissionRows } from "@/node/service/transfer/MissionRows";
import type { UploadOutcome, UploadRequests } from "@/node/service/transfer/UploadRequests";

type One = (mission: Upload) => void;

export type UploaderEvents = {
  Add: One;
  /** How far files have been read before they are sent, in per cent. */
  Sign: (missions: readonly Upload[], percentages: readonly number[]) => void;
  /** The server has registered it. */
  Create: One;
  Upload: (mission: Upload, byteCount: number) => void;
  /** The server has the file. */
  Complete: One;
  /** It has it beside that of a colleague who was quicker. */
  Conflict: One;
  Error: (mission: Upload, error: TransferFailure) => void;
  /** The file that was to get a new version is gone, or closed to the member. */
  Cancel: One;
};

export type UploaderParts = {
  readonly blocks: BlockUploader;
  readonly requests: Pick<UploadRequests, "register" | "report" | "find">;
  readonly rows: Pick<MissionRows, "saveRegistration" | "saveServed">;
  readonly repair: Pick<MissionRepair, "handleFileNotFound" | "handleFileNotPermission">;
  /** Whatever a member unpacks there goes up, and links in archives may lead to any file of theirs. */
  readonly isInDrive: (path: string) => boolean;
};

const signGatherMs = 100;
/** Small files end by the dozen, and would need a new connection each. */
const reportsAtOnce = 10;
/** Less is sent again sooner than its registration is stored. */
const leastBytesToResume = 8 * 1_048_560;

const { NIMBRA_CGI_ERROR_NOT_PERMISSION } = UploadError;
const registrationErrors = new Map<number | undefined, number>([
  [NimbraCGIError.NOT_PERMISSION, NIMBRA_CGI_ERROR_NOT_PERMISSION],
  [NimbraCGIError.PERSONAL_CAPACITY_FULL, UploadError.NIMBRA_CGI_ERROR_CARGON_OVER_CAPACITY_PERSON],
  [NimbraCGIError.CORP_CAPACITY_FULL, UploadError.NIMBRA_CGI_ERROR_CARGON_OVER_CAPACITY_CORP],
  [NimbraCGIError.FILE_SPAM, UploadError.CREATE_FILE_ANTI_SPAM],
]);

const reportErrors = new Map<number | undefined, number>([
  [NimbraCGIError.NOT_PERMISSION, NIMBRA_CGI_ERROR_NOT_PERMISSION],
  [NimbraCGIError.FILE_SPAM, UploadError.UPLOAD_RESULT_ANTI_SPAM],
]);

const failure = (error: unknown, errorCode: number): TransferFailure => {
  const { message, ret: cgiErrorCode } = error as Error & { ret?: number };
  return Object.assign(new Error(message), { errorCode, cgiErrorCode });
};

/** To the developers. The headers name the server that has answered. */
function reportBlock(error: BlockFailure): void {
  FaultlogHelper.captureException(error);
  const { reply, message } = error;
  const { "set-cookie": _secret, ...headers } = reply?.headers ?? {};
  const reason = reply ? `1>, status[${reply.status}], headers[${JSON.stringify(headers)}]` : `2>, error.message[${message}]`;
  FaultlogHelper.captureMessage(`_sendData2CARGONByAjax, error type <${reason}`);
}

/** Takes uploads from the first byte that is read to the file on the server. */
export class Uploader extends Events<UploaderEvents> {
  private readonly log = new Logger("node/module/Uploader");
  /** With the run that each is in: what an earlier one still does must not disturb it. */
  private readonly runs = new Map<Upload, { readonly isResumed: boolean }>();
  private signingMap = new Map<Upload, number>();
  private readonly reports = new PQueue({ concurrency: reportsAtOnce });

  constructor(private readonly parts: UploaderParts) {
    super();
    const { blocks } = parts;
    blocks.createFile = (file) => this.createFile(file);
    const ifHeld = (mission: Upload, act: () => void): void => {
      if (this.runs.has(mission)) act();
    };
    blocks.on("fileAdd", ({ raw }) => ifHeld(raw, () => this.emit("Add", raw)));
    blocks.on("fileSign", ({ raw }, percent) => ifHeld(raw, () => this.noteSigning(raw, percent)));
    blocks.on("fileUpload", (_percent, { raw, uploadedSize }) => ifHeld(raw, () => this.emit("Upload", raw, uploadedSize)));
    blocks.on("fileComplete", (file) => ifHeld(file.raw, () => void this.report(file)));
    blocks.on("fileError", ({ raw }, error) => {
      const isForbidden = raw.isOverrideUpload && error.errorCode === NIMBRA_CGI_ERROR_NOT_PERMISSION;
      ifHeld(raw, () => (isForbidden ? void this.giveUp(raw) : this.fail(raw, error)));
    });
    blocks.on("httpError", reportBlock);
  }

  add(mission: Upload): void {
    this.runs.set(mission, { isResumed: false });
    this.parts.blocks.add([this.describe(mission)]);
  }

  /** Goes on with what the server has registered, and with what storage has. */
  resume(mission: Upload): void {
    const run = { isResumed: true };
    this.runs.set(mission, run);
    const isCurrent = (): boolean => this.runs.get(mission) === run;
    this.goOn(mission, isCurrent).catch((error: unknown) => {
      if (isCurrent()) this.fail(mission, failure(error, UploadError.CARGON_RESUME_UPLOAD_FILE_ERROR));
    });
  }

  cancel(mission: Upload): void {
    if (!this.runs.delete(mission)) return;
    this.signingMap.delete(mission);
    try {
      this.parts.blocks.cancel(mission.fileItemId);
    } catch (error) {
      this.log.info("the block uploader does not hold it", mission.fileItemId, error);
    }
  }

  private async goOn(mission: Upload, isCurrent: () => boolean): Promise<void> {
    const { uploadFileId: fileId } = mission;
    const outcome = await this.parts.requests.find(mission, fileId);
    const isEdited = outcome !== undefined && !outcome.conflict && (await this.hasChanged(mission));
    if (!isCurrent()) return;
    if (isEdited) {
      const { file_id: fileItemRemoteId, father_id: parentId, name, encry_key: fileInfoEncryKey } = outcome.file;
      // Of the version that was sent: where a colleague has saved another one since, the server finds the conflict.
      mission.becomeVersionOf({ fileItemRemoteId, storeId: fileId, parentId, name, fileInfoEncryKey });
      await this.parts.rows.saveServed(mission);
      return isCurrent() ? this.add(mission) : undefined;
    }
    if (outcome) return this.finish(mission, outcome);
    const isThere = await access(mission.uploadFilePath).then(
      () => true,
      (error: unknown) => !isNothingThere(error),
    );
    if (!isCurrent()) return;
    if (!isThere) {
      this.log.warn("uploader add error, resume file not exist", mission.name);
      return this.fail(mission, failure(new Error("File NOT Exist"), UploadError.LOCAL_FILE_NOT_EXIST));
    }
    const { name, sha, md5, uploadDomain, uploadFileKey: fileKey, uploadSource: source, syncByteCount: uploadedSize } = mission;
    const registered = { name, sha, md5, uploadDomain, fileKey, fileId, source, uploadedSize };
    this.parts.blocks.resumeUpload({ ...this.describe(mission), ...registered });
  }

  private async createFile(file: UploadedFile): Promise<Registration> {
    const { raw: mission, sha, md5, size } = file;
    const run = this.runs.get(mission);
    try {
      const { dns, url, key: fileKey, store_id: fileId, is_exist: isExist } = await this.parts.requests.register(file);
      // A later run may have read the file anew meanwhile.
      if (!run || this.runs.get(mission) !== run) throw new Error("the upload was stopped");
      const domain = dns || url;
      mission.register(file, { uploadDomain: domain, uploadFileKey: fileKey, uploadFileId: fileId });
      if (size >= leastBytesToResume) await this.parts.rows.saveRegistration(mission);
      this.emit("Create", mission);
      return { domain, fileKey, fileId, isExist };
    } catch (error) {
      const { ret } = error as { ret?: number };
      this.log.error("uploader createFile error", { ret, sha, md5 }, error);
      lumiq.onEvent("fileCreate_fail", { errorCode: ret ?? "" });
      throw failure(error, registrationErrors.get(ret) ?? UploadError.NIMBRA_CGI_ERROR_BEFORE_CARGON);
    }
  }

  /** From here on the upload can't be stopped: the server may have it, whatever it answers. */
  private async report(file: UploadedFile): Promise<void> {
    const { raw: mission, fileId, size } = file;
    mission.noteSent(file);
    let outcome: UploadOutcome;
    try {
      // A later run of the program finds out by this whether the file is there.
      await this.parts.rows.saveRegistration(mission);
      outcome = await this.reports.add(() => this.parts.requests.report(mission, fileId, size));
    } catch (error) {
      await this.takeRefusal(mission, error as Error & { ret?: number });
      return mission.unStoppablePromiseResolve();
    }
    this.finish(mission, outcome);
  }

  private finish(mission: Upload, outcome: UploadOutcome): void {
    const { file, conflict } = outcome;
    this.runs.delete(mission);
    mission.noteOutcome(outcome);
    if (!conflict) return this.emit("Complete", mission);
    this.log.info("the upload is a file of its own:", file.store_id, conflict.store_id, conflict.update_vid);
    this.emit("Conflict", mission);
  }

  private async takeRefusal(mission: Upload, error: Error & { readonly ret?: number }): Promise<void> {
    const { ret } = error;
    this.log.error("uploader result error", { ret, sha: mission.sha, md5: mission.md5 }, error);
    lumiq.onEvent("fileCreate_result_fail", { errorCode: ret ?? "" });
    const isGone = ret === NimbraCGIError.FILE_NOT_FOUND;
    if (mission.isOverrideUpload && (isGone || ret === NimbraCGIError.NOT_PERMISSION)) return this.giveUp(mission, isGone);
    if (isRefusal(error)) mission.noteRefusal();
    // It was registered before a colleague's newer version brought another key.
    if (isRefusal(error) && this.runs.get(mission)?.isResumed) return this.add(mission);
    // Nothing was reported: its registration could not be stored.
    if (isDiskFull(error)) return this.fail(mission, failure(error, UploadError.NIMBRA_CGI_ERROR_DRIVE_OVER_CAPACITY));
    this.fail(mission, failure(error, reportErrors.get(ret) ?? UploadError.NIMBRA_CGI_ERROR_AFTER_CARGON_SUCCEED));
  }

  /** The file that was to get a new version is gone, or the member may not change it any more. */
  private async giveUp(mission: Upload, isGone = false): Promise<void> {
    const { fileItemRemoteId: fileId } = mission;
    const { repair } = this.parts;
    await (isGone ? repair.handleFileNotFound(fileId) : repair.handleFileNotPermission(fileId)).catch((reason: unknown) =>
      this.log.error("the row of a refused file is as it was", reason),
    );
    this.runs.delete(mission);
    this.signingMap.delete(mission);
    if (!isGone) mission.noteError(NIMBRA_CGI_ERROR_NOT_PERMISSION);
    this.emit("Cancel", mission);
  }

  private fail(mission: Upload, error: TransferFailure): void {
    this.runs.delete(mission);
    this.signingMap.delete(mission);
    this.emit("Error", mission, error);
  }

  private noteSigning(mission: Upload, percent: number): void {
    if (this.signingMap.size === 0) setTimeout(() => this.tellSigning(), signGatherMs).unref();
    this.signingMap.set(mission, percent);
  }

  private tellSigning(): void {
    const signing = this.signingMap;
    this.signingMap = new Map();
    if (signing.size > 0) this.emit("Sign", [...signing.keys()], [...signing.values()]);
  }

  /** Since it was read for the upload. In the drive folder a colleague's file may have come to its place, which is no edit of it. */
  private async hasChanged({ uploadFilePath: path, uploadSource, drivePath }: Upload): Promise<boolean> {
    const [noted, found] = [readNoted(uploadSource), await readSource(path, !this.parts.isInDrive(path)).catch(() => undefined)];
    if (!noted || !found || compareSources(noted, found) !== "changed") return false;
    const spaceFolder = join(sep, ...drivePath.split(sep).slice(0, 2), sep);
    return found.statIno === noted.statIno || !path.includes(spaceFolder);
  }

  private describe(mission: Upload): NewUpload {
    mission.takeKey(() => randomBytes(16).toString("base64"));
    const { fileItemId: id, uploadFilePath: path, size, fileInfoEncryKey: contentKey, isBulk } = mission;
    return { id, path, size, contentKey, isBulk, followsLinks: !this.parts.isInDrive(path), raw: mission };
  }
}
