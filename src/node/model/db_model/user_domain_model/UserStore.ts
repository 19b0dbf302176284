import type { SQLiteHelper } from "@quorvane/nm-db";

/** The store of one sign-in: opened when it is first asked for, and closed for good. */
export class UserStore {
  private helper?: Promise<SQLiteHelper>;
  private isClosed = false;

  constructor(private readonly open: () => Promise<SQLiteHelper>) {}

  getSingleSqliteHelper(): Promise<SQLiteHelper> {
    if (this.isClosed) return Promise.reject(new Error("the store is closed: its member has left"));
    if (!this.helper) {
      this.helper = this.open();
      this.helper.catch(() => (this.helper = undefined)); // the next call tries again
    }
    return this.helper;
  }

  /** Running statements and transactions still end. */
  async close(): Promise<void> {
    this.isClosed = true;
    const helper = await this.helper?.catch(() => {}); // told to those who asked for it
    await helper?.close();
  }
}
