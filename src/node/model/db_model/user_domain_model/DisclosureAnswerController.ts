import type { SQLiteHelper } from "@quorvane/nm-db";
import { DisclosureAnswer } from "@/node/model/db_model/user_domain_model/DisclosureAnswer";
import { TableController } from "@/node/model/db_model/user_domain_model/TableController";
import { disclosureAnswerTable } from "@/node/model/db_model/user_domain_model/tables";

/** What the member has answered. It is void once something restricted leaves the place again: `noteLeftPlaces`. */
export class DisclosureAnswerController extends TableController<DisclosureAnswer> {
  constructor(store: () => Promise<SQLiteHelper>) {
    super(store, disclosureAnswerTable);
  }

  list(spaceId: string): Promise<DisclosureAnswer[]> {
    return this.find("space_id=?", [spaceId]);
  }

  /** In the place of what was answered there before. */
  async save(answers: ReadonlyArray<Omit<DisclosureAnswer, "id">>): Promise<void> {
    const store = await this.getSqliteHelper();
    await store.runTogether(async () => {
      for (const { space_id, diskPath } of answers) await this.deleteWhere("space_id=? and diskPath=?", [space_id, diskPath]);
      await this.insert(answers.map((answer) => Object.assign(new DisclosureAnswer(), answer)));
    });
  }
}
