import type { Dirent } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { UPLOAD_MAX_FILE_SIZE } from "@/common/constants/transfers";
import { Logger } from "@/common/logsink";

const log = new Logger("node/service/getTooLargePaths");

/** Also those inside of folders. What can't be read is left to the upload, which says why. */
export async function getTooLargePaths(paths: readonly string[]): Promise<readonly string[]> {
  const tooLarge: string[] = [];
  const waiting = [...paths].reverse();
  for (let path = waiting.pop(); path !== undefined; path = waiting.pop()) {
    try {
      const entry = await stat(path);
      if (entry.isFile() && entry.size > UPLOAD_MAX_FILE_SIZE) tooLarge.push(path);
      if (entry.isDirectory()) for (const inside of await readUploads(path)) waiting.push(inside);
    } catch (error) {
      log.warn("the size is not known", path, error);
    }
  }
  return tooLarge;
}

/** Links inside of folders don't go up, and may lead round in a circle. */
async function readUploads(folder: string): Promise<readonly string[]> {
  const isUploaded = (entry: Dirent): boolean => entry.isFile() || entry.isDirectory();
  return (await readdir(folder, { withFileTypes: true })).filter(isUploaded).map(({ name }) => join(folder, name));
}
