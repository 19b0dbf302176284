import { access, constants } from "node:fs/promises";
import { DownloadError } from "@/common/constants/MissionErrorCode";

/** The place that a member has chosen takes nothing. */
export class SavePlaceError extends Error {
  override readonly name = "SavePlaceError";

  constructor(
    /** One of `MissionErrorCode`. */
    readonly ret: number,
    cause: unknown,
  ) {
    super("nothing can be saved there", { cause });
  }

  /** Undefined when nothing speaks against the folder. */
  static async find(folder: string): Promise<SavePlaceError | undefined> {
    try {
      await access(folder, constants.W_OK | constants.X_OK);
      return undefined;
    } catch (error) {
      const isGone = ["ENOENT", "ENOTDIR"].includes((error as NodeJS.ErrnoException).code ?? "");
      return new SavePlaceError(isGone ? DownloadError.SAVE_PLACE_GONE : DownloadError.SAVE_PLACE_CLOSED, error);
    }
  }
}
