/*
 * Sends the blocks of a file to storage over HTTP, unaltered, and turns what comes back into a
 * parsed reply or an error with a code. BaseUploader calls `sendData` for each block; `sendBlock`
 * builds the request head, `post` sends head and data, and the converter reads the answer. The
 * class of an error matters as well as its code: RegistrationRefused lets the base class register
 * anew, while others are repeated or end the upload.
 */
import { UploadError } from "@/common/constants/MissionErrorCode";
import type { HttpRoad } from "@/common/node/HttpRoad";
import { CargonConverter, type CARGONResponse } from "@/common/wire/cargonConverter";
import { BaseUploader, RegistrationRefused, type UploaderOptions } from "@/node/service/transfer/blocks/BaseUploader";
import { BaseUploaderError } from "@/node/service/transfer/blocks/BaseUploaderError";
import type { CargonFile } from "@/node/service/transfer/blocks/CargonFile";
import type { WorkerQueue } from "@/node/service/transfer/blocks/WorkerQueue";

const longestSilenceMs = 20_000;
const mostReplyBytes = 64 * 1024;

/** "User-ReturnCode" of the storage service. */
const isLocked = "-89110";
const wrongChecksum = "-89111";

/** Sends files as they are. */
export class CargonUploader<Raw> extends BaseUploader<Raw> {
  private readonly converter = new CargonConverter();

  constructor(
    private readonly road: Pick<HttpRoad, "read">,
    workers: WorkerQueue,
    options: Partial<UploaderOptions> = {},
  ) {
    // By default a block is tried four times in all, the first try and three repeats. Values from
    // the caller win.
    super(workers, { uploadFileBlockSize: 524_288, cacheThresholdLimitNum: 1, maxSingleRetryNum: 3, ...options });
  }

  protected async prepare(_file: CargonFile<Raw>): Promise<void> {}

  /**
   * The size in storage is the local one here, as nothing is altered on the way.
   */
  protected sendData(file: CargonFile<Raw>, offset: number, md5: string, data: Uint8Array): Promise<CARGONResponse> {
    return this.sendBlock(file, { offset, size: file.size }, md5, data);
  }

  /** `size` is that of the whole as storage gets it. */
  protected async sendBlock(
    file: CargonFile<Raw>,
    { offset, size }: { readonly offset: number; readonly size: number },
    md5: string,
    data: Uint8Array,
  ): Promise<CARGONResponse> {
    const { uploadDomain, fileKey, sha, fileId } = file;
    // Checked before anything is sent: the head needs the key, the digest and the id, and the
    // address needs the domain.
    if (!file.isRegistered) {
      this.log.error("CargonFile is missing something", file.toJSON());
      throw new BaseUploaderError("CargonFile is not complete", UploadError.CARGON_FILE_NOT_COMPLETE);
    }
    const head = this.converter.genCARGONRequestHead(fileKey, sha, { size }, data, offset, fileId);
    const reply = await this.post(`http://${uploadDomain}/cargon_handler/`, { md5, offset }, [head, data], file.stop.signal);
    try {
      // A reply that cannot be parsed gets a code of its own, and `sendPatiently` can answer it by
      // sending the block again.
      return this.converter.parseCARGONResponse(reply, fileId);
    } catch (error) {
      throw new BaseUploaderError((error as Error).message, UploadError.PARSE_CARGON_RESPONSE_ERROR);
    }
  }

  private async post(
    address: string,
    { md5, offset }: { readonly md5: string; readonly offset: number },
    body: readonly Uint8Array[],
    signal: AbortSignal,
  ): Promise<Uint8Array> {
    // Head and data go out as two parts, so the length is the sum of both.
    const length = body.reduce((sum, part) => sum + part.length, 0);
    const headers = { "DATA-MD5": md5, "content-type": "application/octet-stream", "content-length": length };
    const request = { method: "POST", headers, body, silenceMs: longestSilenceMs, mostBytes: mostReplyBytes, signal };
    try {
      const reply = await this.road.read(address, request);
      if (reply.status === 200) return reply.body;
      throw refusalOf(reply);
    } catch (error) {
      // Comes first, so a stopped upload neither logs a failure nor emits `httpError`.
      signal.throwIfAborted();
      const failure = error instanceof BaseUploaderError ? error : lossOf(error as NodeJS.ErrnoException);
      const serverip = failure.reply?.headers["serverip"];
      this.log.error("cargonuploader error send", { address, md5, offset, serverip, reason: failure.message });
      this.emit("httpError", failure);
      throw failure;
    }
  }
}

function refusalOf({ status, headers }: NonNullable<BaseUploaderError["reply"]>): BaseUploaderError {
  const returnCode = headers["user-returncode"]?.toString();
  // `message` is declared below, which works because the function is not called before that line
  // has run.
  const refuse = (Refusal: typeof BaseUploaderError, code: number) => new Refusal(message, code, undefined, { status, headers });
  const message = `ERROR: HTTP: ${status} CARGON: ${returnCode}`;
  if (returnCode === isLocked) return refuse(BaseUploaderError, UploadError.CARGON_FILE_LOCK);
  if (returnCode === wrongChecksum) return refuse(BaseUploaderError, UploadError.CARGON_RETURN_CHECKSUM_ERROR);
  // Without a return code, 401 and 403 are taken for a registration that has run out. A 500 gets
  // the same error code, but as a plain BaseUploaderError, so the block is tried again under the
  // same registration.
  const hasRunOut = returnCode === undefined && (status === 401 || status === 403);
  return refuse(hasRunOut ? RegistrationRefused : BaseUploaderError, UploadError.CARGON_RESPONSE_RETURN_ERROR);
}

function lossOf({ code = "", message }: NodeJS.ErrnoException): BaseUploaderError {
  const codes: Readonly<Record<string, number>> = {
    ETIMEDOUT: UploadError.CONNECT_CARGON_TIME_OUT,
    ECONNRESET: UploadError.CONNECT_CARGON_CONNECT_RESET,
  };
  return new BaseUploaderError(message, codes[code] ?? UploadError.CARGON_CGI_ERROR);
}
