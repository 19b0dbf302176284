import { join } from "node:path";
import { isKnownDigest } from "@/node/lib/isKnownDigest";
import { baseColumns, type FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { FileItemController } from "@/node/model/db_model/user_domain_model/FileItemController";
import type { DriveTree } from "@/node/service/copies/DriveTree";
import { readTravelled } from "@/node/service/copies/readTravelled";
import { pathBelow } from "@/node/service/disk/FileUtils";
import type { FileState } from "@/node/service/disk/Stats";

/**
 * Notes files that have gone up from the drive folder as the copies of what the server has made of them. By the rows alone: the folder may
 * be away, and wherever the member puts a file meanwhile, it is known again.
 */
export class SentFiles {
  constructor(
    private readonly files: FileItemController,
    private readonly tree: Pick<DriveTree, "spaceFolder">,
  ) {}

  /** A list tells of the file `fileId`, whose content was sent from `upload`. */
  async noteListed(upload: FileItem, fileId: string): Promise<void> {
    if (pathBelow(this.tree.spaceFolder(upload), upload.uploadFilePath) === undefined) return; // sent from elsewhere
    const row = await this.files.getFileItemByRemoteFileId(fileId);
    const travelled = readTravelled(upload.uploadSource);
    if (row && travelled) await this.note(row, upload.uploadFilePath, travelled, upload.local_id);
  }

  /**
   * `travelled` is what the file was when it was read. `holderId` names the row whose copy it was: another one than `row` when an edit has
   * become a file beside a colleague's version, which has still to come then. False for a file that was none of theirs.
   */
  async note(row: FileItem, file: string, travelled: FileState, holderId = row.local_id!): Promise<boolean> {
    const holder = await this.files.getFileItemById(holderId);
    const sentFrom = pathBelow(this.tree.spaceFolder(row), file);
    if (!holder || sentFrom === undefined) return false;
    const isMoved = holder.diskPath !== "" && holder.statIno === travelled.statIno;
    const place = isMoved ? holder.diskPath : sentFrom;
    if (holder.diskPath !== "" && holder.diskPath !== place) return false;
    const owner = await this.files.getFileItemByDiskPath(row.space_id, place);
    if (owner && ![holderId, row.local_id].includes(owner.local_id)) return false;
    if (holderId !== row.local_id && holder.diskPath !== "") await this.files.awaitVersion(holder);
    const { size, mtimeMs, statIno } = travelled;
    const baseMD5 = (isKnownDigest(row.md5) ? row.md5 : holder.uploadMD5).toLowerCase();
    const base = { statIno, localBaseMTime: String(mtimeMs), baseSize: String(size), baseMD5, baseStoreId: row.store_id };
    await this.files.fastUpdateStatIno(Object.assign(row, base, { diskPath: place }));
    await this.files.noteCopies([row]);
    return true;
  }

  /**
   * Whether a list was quicker than the end of the upload. Then `row` says what is known. Rows name their copies before these get to their
   * places: should the program have ended in between, a copy that never was would count as deleted by the member.
   */
  async isNoted(row: FileItem, mayLieAt: (path: string) => Promise<boolean>): Promise<boolean> {
    const known = await this.files.getFileItemById(row.local_id!);
    if (!known || known.diskPath === "" || known.baseStoreId !== row.store_id) return false;
    if (!(await mayLieAt(join(this.tree.spaceFolder(known), known.diskPath)))) return false;
    for (const column of baseColumns) row[column] = known[column];
    await this.files.noteCopies([row]);
    return true;
  }
}
