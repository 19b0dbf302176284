import type { SQLiteHelper } from "@quorvane/nm-db";
import type { FolderReplacement } from "@/node/model/db_model/user_domain_model/FolderReplacement";
import { TableController } from "@/node/model/db_model/user_domain_model/TableController";
import { folderReplacementTable } from "@/node/model/db_model/user_domain_model/tables";

/** The only way to the folders that are to replace others. */
export class FolderReplacementController extends TableController<FolderReplacement> {
  constructor(store: () => Promise<SQLiteHelper>) {
    super(store, folderReplacementTable);
  }

  getByCorpId(corpId: string): Promise<readonly FolderReplacement[]> {
    return this.find("corpId=? order by id", [corpId]);
  }

  async add(replacement: FolderReplacement): Promise<void> {
    await this.insert(replacement);
  }

  markWhole({ file_id }: FolderReplacement): Promise<void> {
    return this.update({ isWhole: true }, "file_id=?", [file_id]);
  }

  remove({ file_id }: FolderReplacement): Promise<void> {
    return this.deleteWhere("file_id=?", [file_id]);
  }
}
