import type { SQLiteHelper } from "@quorvane/nm-db";
import type { RecentFileItem } from "@/node/model/db_model/user_domain_model/RecentFileItem";
import { TableController, toList, type OneOrMore } from "@/node/model/db_model/user_domain_model/TableController";
import { recentFileTable } from "@/node/model/db_model/user_domain_model/tables";

/** The only way to the entries of the recent-files list. */
export class RecentFileItemController extends TableController<RecentFileItem> {
  constructor(store: () => Promise<SQLiteHelper>) {
    super(store, recentFileTable);
  }

  /** Newest first. */
  getRecentFileItemByCorpId(corpId: string): Promise<RecentFileItem[]> {
    return this.find("corpId=? order by modifyTime desc", [corpId]);
  }

  async addRecentFileItems(entries: readonly RecentFileItem[]): Promise<void> {
    for (const entry of entries) await this.insert(entry);
  }

  deleteByCorpId(corpId: string): Promise<void> {
    return this.deleteWhere("corpId=?", [corpId]);
  }

  /** Before the space's file rows go: only they tell which entries are its. */
  deleteByRoomId(spaceId: string): Promise<void> {
    return this.deleteWhere("fileItemId in (select local_id from File where space_id=?)", [spaceId]);
  }

  async deleteByFileItemId(ids: OneOrMore<number>): Promise<void> {
    const store = await this.getSqliteHelper();
    await store.runForEach(
      "delete from RecentFileItem where fileItemId=?",
      toList(ids).map((id) => [id]),
    );
  }
}
