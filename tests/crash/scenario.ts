import type { SQLiteHelper } from "@quorvane/nm-db";

/** One way to be at work on a store when the process dies. A file in `scenarios` is all that a new one needs. */
export type Scenario = {
  /** Begins what outlives the crashes of a folder, such as servers, and answers its end. */
  readonly open?: (folder: string) => Promise<() => Promise<void>>;
  /**
   * Works on stores in the folder, over and over, until its process is killed. The next one goes on with what it finds. What
   * it tells is promised: it must be there from then on. It tells something after each step.
   */
  readonly work: (folder: string, tell: (fact: string) => void) => Promise<void>;
  /** Fails when the folder holds what the rules don't allow. `told` is everything since the folder was new. */
  readonly check: (folder: string, told: readonly string[]) => Promise<void>;
};

/** What every store must stand after a crash. */
export async function expectSound(store: Pick<SQLiteHelper, "query">): Promise<void> {
  const [first] = await store.query("PRAGMA integrity_check;");
  if (first?.["integrity_check"] !== "ok") throw new Error(`the file is damaged: ${JSON.stringify(first)}`);
}
