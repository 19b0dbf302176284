import type { SQLiteHelper } from "@quorvane/nm-db";
import type { StoreOwner } from "@/node/model/db_model/user_domain_model/SQLitePathUtils";

type Opened = { readonly owner: StoreOwner; readonly helper: Promise<SQLiteHelper> };

/** The store of the signed-in account and company. Ask for it at each call: both may change. */
export class UserStore {
  private current?: Opened;
  /** Open or still closing. */
  private readonly helpers = new Set<SQLiteHelper>();
  private closing: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly getOwner: () => StoreOwner,
    private readonly open: (owner: StoreOwner) => Promise<SQLiteHelper>,
  ) {}

  async getSingleSqliteHelper(): Promise<SQLiteHelper> {
    // A transaction that runs while the account changes ends in the file where it began.
    for (const helper of this.helpers) if (helper.isInTransaction) return helper;
    const { uin, corpId } = this.getOwner();
    if (this.current?.owner.uin === uin && this.current.owner.corpId === corpId) return this.current.helper;
    void this.close();
    if (uin === "") throw new Error("nobody is signed in: there is no store");
    const opened: Opened = { owner: { uin, corpId }, helper: this.openFor({ uin, corpId }) };
    this.current = opened;
    try {
      return await opened.helper;
    } catch (error) {
      if (this.current === opened) this.current = undefined; // the next call tries again
      throw error;
    }
  }

  /** Running statements still end; whoever kept the helper can't write any more. */
  close(): Promise<unknown> {
    const closed = this.current?.helper.then(
      async (helper) => {
        await helper.close();
        this.helpers.delete(helper);
      },
      () => {}, // told to those who asked for it
    );
    this.current = undefined;
    this.closing = Promise.all([this.closing, closed]);
    return this.closing;
  }

  private async openFor(owner: StoreOwner): Promise<SQLiteHelper> {
    const helper = await this.open(owner);
    this.helpers.add(helper);
    return helper;
  }
}
