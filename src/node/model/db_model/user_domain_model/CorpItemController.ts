/*
 * Reads and writes company rows, found by the server's id or by folder name. Reads are not limited
 * to the member's current company; that one matters only for the space in focus. Whole rows go in
 * through `save`, single columns through the two update methods.
 */
import type { SQLiteHelper } from "@quorvane/nm-db";
import type { CorpItem, CorpItemLocalFields } from "@/node/model/db_model/user_domain_model/CorpItem";
import type { Member } from "@/node/model/db_model/user_domain_model/Member";
import { TableController, type OneOrMore } from "@/node/model/db_model/user_domain_model/TableController";
import { corpTable } from "@/node/model/db_model/user_domain_model/tables";

/** The only way to the companies of the store. */
export class CorpItemController extends TableController<CorpItem> {
  constructor(
    store: () => Promise<SQLiteHelper>,
    private readonly member: Pick<Member, "corpId">,
  ) {
    super(store, corpTable);
  }

  getAll(): Promise<CorpItem[]> {
    return this.find("true");
  }

  getCorpByCorpId(corpId: string): Promise<CorpItem | null> {
    return this.findOne("corpid=?", [corpId]);
  }

  getCorpByCorpIds(corpIds: readonly string[]): Promise<CorpItem[]> {
    return this.findIn("corpid", corpIds);
  }

  /** By the name of its folder in the drive folder. */
  getCorpByCorpName(folderName: string): Promise<CorpItem | null> {
    return this.findOne("encodedCorpName=?", [folderName]);
  }

  /** Empty when there is none. */
  async getFocusSpace(): Promise<string> {
    // A company without a row and one whose row names no space give the same answer.
    return (await this.getCorpByCorpId(this.member.corpId))?.focusRoomId ?? "";
  }

  async save(corps: OneOrMore<CorpItem>): Promise<void> {
    await this.insert(corps);
  }

  /**
   * `CorpItemLocalFields` extends the server's fields, so `record` may carry `name` or `logo` too.
   */
  updateColumnsByCorpId(corpId: string, record: Partial<CorpItemLocalFields>): Promise<void> {
    return this.update(record, "corpid=?", [corpId]);
  }

  deleteByCorpIds(corpIds: readonly string[]): Promise<void> {
    // Nothing but the id decides: `"true"` adds no further condition, hence the empty parameter
    // list.
    return this.deleteIn("corpid", corpIds, "true", []);
  }

  updateVersionStateByCorpId(corpId: string, versionState: number): Promise<void> {
    return this.update({ versionState }, "corpid=?", [corpId]);
  }
}
