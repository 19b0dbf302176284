import { open } from "node:fs/promises";
import type { ServiceOf } from "@/common/contract/calls";
import type { FileItemController } from "@/node/model/db_model/user_domain_model/FileItemController";
import type { FileUtils } from "@/node/service/disk/FileUtils";
import { FileWalker } from "@/node/service/disk/FileWalker";

/** Knows which files another program has open, so that they can't be moved. Only Windows locks them. */
export class MoveCompat implements ServiceOf<"MoveCompat"> {
  constructor(
    private readonly disk: Pick<FileUtils, "copyPath">,
    private readonly files: Pick<FileItemController, "getFileItemByRemoteFileIds">,
  ) {}

  /** Of a folder: whether any file in it is. Where that can't be read, the move itself will tell. */
  async checkFileLocked(path: string): Promise<boolean> {
    for (const file of await FileWalker.flatListFile(path, "files").catch(() => [])) if (await isLocked(file)) return true;
    return false;
  }

  async checkFileItemListLocked(fileIds: readonly string[]): Promise<boolean> {
    for (const row of await this.files.getFileItemByRemoteFileIds(fileIds)) {
      const path = this.disk.copyPath(row);
      if (path !== "" && (await this.checkFileLocked(path))) return true;
    }
    return false;
  }
}

async function isLocked(file: string): Promise<boolean> {
  try {
    await (await open(file, "r+")).close();
    return false;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EBUSY";
  }
}
