import type { DownloadError } from "@/common/constants/MissionErrorCode";
import type { TransferFailure } from "@/node/service/transfer/engines";

/** Why a download has failed. */
export class DownloaderError extends Error implements TransferFailure {
  override readonly name = "DownloaderError";

  constructor(
    message: string,
    readonly errorCode: (typeof DownloadError)[keyof typeof DownloadError],
    /** The drive server's refusal, when that was the reason. */
    readonly cgiErrorCode?: number,
  ) {
    super(message);
  }
}
