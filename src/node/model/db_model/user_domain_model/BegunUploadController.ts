/*
 * Stores the begun uploads of the member's company and keeps the marks of their target folders in
 * step. Saving a stopped upload and removing one both change the row first, then pass the places
 * of its unsent paths to the file controller.
 */
import type { SQLiteHelper } from "@quorvane/nm-db";
import type { BegunUpload, UnsentPath } from "@/node/model/db_model/user_domain_model/BegunUpload";
import type { FileItemController } from "@/node/model/db_model/user_domain_model/FileItemController";
import type { Member } from "@/node/model/db_model/user_domain_model/Member";
import { TableController } from "@/node/model/db_model/user_domain_model/TableController";
import { begunUploadTable } from "@/node/model/db_model/user_domain_model/tables";

export const readUnsent = ({ unsent }: BegunUpload): readonly UnsentPath[] => JSON.parse(unsent) as readonly UnsentPath[];

/** The only way to the uploads that members have begun. Folders are marked by what they lack. */
export class BegunUploadController extends TableController<BegunUpload> {
  constructor(
    store: () => Promise<SQLiteHelper>,
    private readonly member: Member,
    private readonly files: Pick<FileItemController, "markFolders">,
  ) {
    super(store, begunUploadTable);
  }

  list(): Promise<BegunUpload[]> {
    return this.find("corpId=?", [this.member.corpId]);
  }

  /** The first time, the upload gets its key. */
  async save(upload: BegunUpload): Promise<void> {
    await this.insert(Object.assign(upload, { corpId: this.member.corpId }));
    if (!upload.isRunning) await this.markFolders(upload);
  }

  async remove(upload: BegunUpload): Promise<void> {
    if (upload.id === undefined) return;
    await this.deleteWhere("id=?", [upload.id]);
    // The row is gone by now, but `upload` still holds the list that names the folders to mark
    // anew.
    await this.markFolders(upload);
  }

  private markFolders(upload: BegunUpload): Promise<void> {
    // Folders are not made unique: two files bound for the same folder give two equal pairs.
    return this.files.markFolders(readUnsent(upload).map(({ roomId, fatherId }) => ({ space_id: roomId, father_id: fatherId })));
  }
}
