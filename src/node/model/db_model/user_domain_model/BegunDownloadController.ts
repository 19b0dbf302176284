/*
 * Stores the begun downloads by company: saving stamps the member's current `corpId` on the very
 * object passed in, and listing filters by that id, so a download turns up only under the company
 * for which it was last saved.
 */
import type { SQLiteHelper } from "@quorvane/nm-db";
import type { BegunDownload } from "@/node/model/db_model/user_domain_model/BegunDownload";
import type { Member } from "@/node/model/db_model/user_domain_model/Member";
import { TableController } from "@/node/model/db_model/user_domain_model/TableController";
import { begunDownloadTable } from "@/node/model/db_model/user_domain_model/tables";

/** The only way to the downloads that members have begun. */
export class BegunDownloadController extends TableController<BegunDownload> {
  constructor(
    store: () => Promise<SQLiteHelper>,
    private readonly member: Member,
  ) {
    super(store, begunDownloadTable);
  }

  list(): Promise<BegunDownload[]> {
    return this.find("corpId=?", [this.member.corpId]);
  }

  /** The first time, the download gets its key. */
  async save(download: BegunDownload): Promise<void> {
    await this.insert(Object.assign(download, { corpId: this.member.corpId }));
  }

  async remove({ id }: BegunDownload): Promise<void> {
    // Without a key there is no row to delete. The key alone picks the row, whichever company is
    // current.
    if (id !== undefined) await this.deleteWhere("id=?", [id]);
  }
}
