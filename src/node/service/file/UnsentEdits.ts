import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { TransformSubState } from "@/common/constants/fileItem";
import { inChunks } from "@/common/utils/inChunks";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { FileEvents } from "@/node/service/copies/FileEvents";
import type { DriveTree } from "@/node/service/copies/DriveTree";
import { pathBelow } from "@/node/service/disk/FileUtils";
import { isAsServed, servedAmong, versionColumns } from "@/node/service/disk/PrivateTrash";
import { look } from "@/node/service/disk/Stats";

/** Somebody waits for a question meanwhile. */
const longestMs = 1_500;
const lookEveryMs = 100;
const looksAtOnce = 128;

const columns = [...versionColumns, "local_id"] as const;

/**
 * What a member deletes comes back from the recycle bin as the server had it last: so what they have just saved has to get there before.
 */
export class UnsentEdits {
  constructor(
    private readonly files: UserTables["files"],
    private readonly tree: Pick<DriveTree, "spaceFolder">,
    private readonly fileEvents: Pick<FileEvents, "emit">,
  ) {}

  /** Of these entries and all that is in them, new files, too. False when some have not got there in time. */
  async send(ids: readonly number[]): Promise<boolean> {
    const edits = new Map<number, string>();
    const chosen = await this.files.getFileItemById(ids);
    for (const row of chosen) {
      const copies = row.isDirectory() ? await this.files.getFieldsOfFilesInside(columns, row) : [row];
      for (const [id, path] of await this.find(copies, this.tree.spaceFolder(row))) edits.set(id, path);
    }
    if (edits.size === 0 && (await this.findNew(chosen)).length === 0) return true;
    this.fileEvents.emit("PLACES_DOUBTED", [...edits.values()]);
    const endAt = performance.now() + longestMs;
    for (;;) {
      const rows = await this.files.getFileItemById([...edits.keys()]);
      const left = [...(await this.findNew(chosen))];
      for (const row of rows) if ((await this.find([row], this.tree.spaceFolder(row))).length > 0) left.push(row);
      if (left.length === 0) return true;
      const hasFailed = left.some(({ transformSubState }) => transformSubState === TransformSubState.UploadFail);
      if (hasFailed || performance.now() > endAt) return false;
      await delay(lookEveryMs);
    }
  }

  /** On their way from the drive folder, or left there. Those from elsewhere stay where they are. */
  private async findNew(chosen: readonly FileItem[]): Promise<readonly FileItem[]> {
    const found: FileItem[] = [];
    for (const folder of chosen.filter((row) => row.isDirectory()))
      for (const row of await this.files.getNewFilesInside(folder))
        if (pathBelow(this.tree.spaceFolder(folder), row.uploadFilePath) !== undefined) found.push(row);
    return found;
  }

  private async find(
    copies: ReadonlyArray<Pick<FileItem, (typeof columns)[number]>>,
    spaceFolder: string,
  ): Promise<ReadonlyArray<readonly [number, string]>> {
    const served = servedAmong(copies, spaceFolder);
    const found: Array<readonly [number, string]> = [];
    for (const some of inChunks(copies, looksAtOnce)) {
      await Promise.all(
        some.map(async ({ local_id: id = 0, diskPath }) => {
          const path = join(spaceFolder, diskPath);
          if (served.has(path) && !(await isAsServed(path, served.get(path))) && (await look(path))?.isFile())
            found.push([id, path]);
        }),
      );
    }
    return found;
  }
}
