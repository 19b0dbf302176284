import { UploadError } from "@/common/constants/MissionErrorCode";
import type { BlockFailure } from "@/node/service/transfer/engines";

/** Why an upload has failed. */
export class BaseUploaderError extends Error implements BlockFailure {
  override readonly name: string = "BaseUploaderError";

  constructor(
    message: string,
    readonly errorCode: number = UploadError.CARGON_UPLOADER_UNDEFINED_ERROR,
    /** The refusal of the service that registers files, when that was the reason. */
    readonly cgiErrorCode?: number,
    readonly reply?: BlockFailure["reply"],
  ) {
    super(message);
  }
}
