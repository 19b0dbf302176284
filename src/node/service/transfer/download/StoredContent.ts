/*
 * Reads byte ranges of a stored content over HTTP and hands the bytes on while they arrive. A read
 * checks the headers before it passes on a byte, then counts the body down to exactly the range
 * asked for. All requests use the one current address, which a 401 or 403 to a read replaces for
 * later ones. Nothing is tried again here: that is left to the caller, who goes on behind the
 * bytes already taken.
 */
import { finished } from "node:stream/promises";
import { DownloadError } from "@/common/constants/MissionErrorCode";
import { Logger } from "@/common/logsink";
import type { Answer } from "@/common/node/exchange";
import type { HttpRoad } from "@/common/node/HttpRoad";
import { waitForTurn } from "@/node/service/transfer/download/turns";
import { DownloaderError } from "@/node/service/transfer/DownloaderError";

/** Where a content can be fetched for some time. */
export type ContentAddress = { readonly url: string; readonly cookie: string; readonly authorityFile: string };

const longestSilenceMs = 20_000;
const mostBytesInTurn = 64 * 1024;
const hasRunOut = (status: number): boolean => status === 401 || status === 403;

/** Reads ranges of what storage holds. */
export class StoredContent {
  private readonly log = new Logger("node/service/StoredContent");

  constructor(
    private readonly road: Pick<HttpRoad, "open">,
    private address: ContentAddress,
    private readonly renewAddress: () => Promise<ContentAddress>,
    /** Ends the request that is on its way, with its reason. */
    private readonly signal: AbortSignal,
  ) {}

  /** The length of the whole, for files of which the drive server doesn't say it. */
  async askLength(): Promise<number> {
    const { body, headers, status } = await this.open(0, 1).catch((error: NodeJS.ErrnoException) => {
      // A stop comes out with its own reason, not as a network failure.
      this.signal.throwIfAborted();
      const { GET_FILE_SIZE_NETWORK_TIMEOUT: timeout, GET_FILE_SIZE_NETWORK_FAIL: fail } = DownloadError;
      throw new DownloaderError(`no size: ${error.message}`, error.code === "ETIMEDOUT" ? timeout : fail);
    });
    // Only the headers count. A server that ignores the range would otherwise send the whole
    // content.
    body.destroy();
    const total = /\/(\d+)$/.exec(headers["content-range"] ?? "")?.[1];
    if (total === undefined) throw new DownloaderError(`no size, status ${status}`, DownloadError.GET_FILE_SIZE_PARSE_FAIL_1);
    return Number(total);
  }

  /** Gives the bytes as they come. What it has given stays good when it fails before the end. */
  async read(from: number, to: number, total: number, take: (part: Buffer) => void): Promise<void> {
    const answer = await this.open(from, to).catch((error: NodeJS.ErrnoException) => {
      this.signal.throwIfAborted();
      throw requestError(error);
    });
    const { status, headers, body } = answer;
    if (!isWanted(answer, from, to, total)) {
      body.destroy();
      this.log.warn("no such block:", { status, from, to, total, length: headers["content-length"] });
      // The new address serves the next call; this one fails all the same. If the renewal itself
      // fails, its error is thrown instead.
      if (hasRunOut(status)) this.address = await this.renewAddress();
      throw responseError(`status ${status}`);
    }
    let left = to - from;
    let inTurn = 0;
    // Not by iteration, which costs more than the small parts of a large file themselves.
    body.on("data", (part: Buffer) => {
      left -= part.length;
      // The part that crosses the end is dropped whole. With 100,000 bytes wanted and parts of
      // 60,000, the first leaves 40,000 and the second -20,000, so only 60,000 are handed on.
      // Destroying the body makes `finished` below reject.
      if (left < 0) return void body.destroy();
      take(part);
      inTurn += part.length;
      if (inTurn < mostBytesInTurn) return undefined;
      inTurn = 0;
      // With parts of 16 KiB, every fourth one pauses the body until `waitForTurn` calls back.
      body.pause();
      return waitForTurn(() => body.resume());
    });
    try {
      await finished(body);
    } catch (error) {
      this.signal.throwIfAborted();
      if ((error as NodeJS.ErrnoException).code === "ETIMEDOUT") throw requestError(error as Error);
      // `isCutOff` tells a body that broke off early from one that was destroyed for being too
      // long, where `left` is negative.
      throw Object.assign(responseError(String(error)), { isCutOff: left > 0 });
    }
    // A body can end cleanly and still be short when no length was announced: 9 bytes of 100,000
    // leave 99,991.
    if (left !== 0) throw responseError(`${left} bytes are missing`);
  }

  private open(from: number, to: number): Promise<Answer> {
    const { url, cookie, authorityFile } = this.address;
    // `to` is exclusive, but an HTTP range names its last byte: 0 to 100,000 becomes
    // `bytes=0-99999`.
    const headers = { Range: `bytes=${from}-${to - 1}`, Cookie: cookie };
    return this.road.open(url, { authorityFile, headers, silenceMs: longestSilenceMs, signal: this.signal });
  }
}

/** An error page may have the right length. */
function isWanted({ status, headers }: Answer, from: number, to: number, total: number): boolean {
  // An answer without a length passes here; the count in `read` catches a wrong one.
  const length = headers["content-length"];
  if (length !== undefined && Number(length) !== to - from) return false;
  if (status === 206) return headers["content-range"] === `bytes ${from}-${to - 1}/${total}`;
  // Status 200 brings the content from its start, so it fits only when the whole was asked for.
  return status === 200 && from === 0 && to === total;
}

const responseError = (reason: string): DownloaderError =>
  new DownloaderError(`ERROR_HANDLE_RESPONSE: ${reason}`, DownloadError.DOWNLOAD_BLOCK_HANDLE_RESPONSE_ERROR);

/**
 * Reached when a request can't be opened, and for a timeout within the body. A connection reset
 * within the body becomes a `responseError` instead.
 */
function requestError({ code, message }: NodeJS.ErrnoException): DownloaderError {
  if (code === "ETIMEDOUT") return new DownloaderError("ERROR_TIMEOUT", DownloadError.DOWNLOAD_BLOCK_TIMEOUT);
  if (code === "ECONNRESET") return new DownloaderError("ERROR_SOCKET_HANG_UP", DownloadError.DOWNLOAD_BLOCK_SOCKET_HANG_UP);
  return new DownloaderError(`ERROR_DOWNLOAD_BLOCK: ${message}`, DownloadError.DOWNLOAD_BLOCK_ERROR);
}
