import { stat } from "node:fs/promises";
import { UPLOAD_MAX_FILE_SIZE } from "@/common/constants/transfers";
import { Logger } from "@/common/logsink";

const log = new Logger("node/service/FileManager");

/** Those that can't be read are left to the upload, which says why. */
export async function getTooLargePaths(paths: readonly string[]): Promise<readonly string[]> {
  const tooLarge: string[] = [];
  for (const path of paths) {
    try {
      const entry = await stat(path);
      if (entry.isFile() && entry.size > UPLOAD_MAX_FILE_SIZE) tooLarge.push(path);
    } catch (error) {
      log.warn("the size is not known", path, error);
    }
  }
  return tooLarge;
}
