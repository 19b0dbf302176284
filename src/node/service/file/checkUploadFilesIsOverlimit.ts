import { lstat, opendir } from "node:fs/promises";
import { join } from "node:path";
import { UPLOAD_MAX_FILE_COUNT } from "@/common/constants/transfers";
import { Logger } from "@/common/logsink";

const log = new Logger("node/service/checkUploadFilesIsOverlimit");

/** Whether there are more entries than one upload may have; folders count with everything in them. What can't be read is left to the upload, which says why. */
export async function checkUploadFilesIsOverlimit(paths: readonly string[]): Promise<boolean> {
  let left = UPLOAD_MAX_FILE_COUNT;
  const folders: string[] = [];
  for (const path of paths) {
    try {
      if ((await lstat(path)).isDirectory()) folders.push(path);
      else left--;
    } catch (error) {
      log.warn("not counted", path, error);
    }
  }
  for (let folder = folders.pop(); folder !== undefined && left >= 0; folder = folders.pop()) {
    try {
      for await (const entry of await opendir(folder)) {
        if (--left < 0) break;
        if (entry.isDirectory()) folders.push(join(folder, entry.name));
      }
    } catch (error) {
      log.warn("not counted", folder, error);
    }
  }
  return left < 0;
}
