import { randomUUID } from "node:crypto";
import { link, open, readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { SQLiteConnection } from "@quorvane/nm-db";
import { entryFile } from "@/common/entryFile";
import { Logger } from "@/common/logsink";
import type { Preference } from "@/common/node/Preference";

/** A store belongs to one account in one company. */
export type StoreOwner = { readonly uin: string; readonly corpId: string };

/** Each account and company that was ever signed in on this machine. */
type Seen = { readonly key: string; readonly uin: string | number };

/** Neither "uin" nor "sqlite", by which others find stores. */
const draftEnd = ".draft";

/** Knows which file holds the rows of an account. */
export class SQLitePathUtils {
  private readonly log = new Logger("SQLitePathUtils");
  private lastChoice: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly folder: string,
    private readonly preference: Pick<Preference, "get">,
  ) {}

  getNewDBFilePath({ uin, corpId }: StoreOwner): string {
    return join(this.folder, `uin${encodeURIComponent(uin)}_corpId${encodeURIComponent(corpId)}.sqlite`);
  }

  getOldDBFilePath({ uin }: Pick<StoreOwner, "uin">): string {
    return join(this.folder, `uin${encodeURIComponent(uin)}.sqlite`);
  }

  /**
   * The file of the account, until it has been seen in a second company: then each company gets its own, which begins with
   * the account's rows. It never fails, and one choice waits for the other: both may have to make the same file.
   */
  getUserDBFilePath(owner: StoreOwner): Promise<string> {
    const choice = this.lastChoice.then(() => this.choose(owner));
    this.lastChoice = choice;
    return choice;
  }

  private async choose(owner: StoreOwner): Promise<string> {
    const companyFile = this.getNewDBFilePath(owner);
    const accountFile = this.getOldDBFilePath(owner);
    try {
      if (await exists(companyFile)) return companyFile;
      const hasOwnFile = await this.isSeenElsewhere(owner);
      this.log.info("halyx_getVid useNewSqliteFlag =", hasOwnFile);
      if (!hasOwnFile) return accountFile;
      if (await exists(accountFile)) await this.seed(accountFile, companyFile);
      return companyFile;
    } catch (error) {
      this.log.error("createConnection isExist error= ", error);
      return accountFile;
    }
  }

  private async isSeenElsewhere({ uin, corpId }: StoreOwner): Promise<boolean> {
    const seen = (await this.preference.get<readonly Seen[]>("userInfoList")) ?? [];
    if (uin === "" || corpId === "" || seen.length === 0) {
      this.log.info("_getNewUserDataSqlite curUin and Uin is null");
      return false;
    }
    return seen.some((other) => String(other.uin) === uin && other.key !== `${uin}_${corpId}`);
  }

  /** The company's file is there whole or not at all: it is copied under another name, and gets its own last. */
  private async seed(accountFile: string, companyFile: string): Promise<void> {
    this.log.info(`start to copy sqlite file from ${accountFile} to ${companyFile}`);
    for (const name of await readdir(this.folder)) if (name.includes(draftEnd)) await rm(join(this.folder, name));
    const draft = join(this.folder, `${randomUUID()}${draftEnd}`);
    try {
      await this.copyStore(accountFile, draft);
      // What is left of a file that somebody removed would be taken for changes to the new one.
      for (const end of ["-wal", "-shm", "-journal"]) await rm(companyFile + end, { force: true });
      await link(draft, companyFile);
    } finally {
      await rm(draft, { force: true });
    }
  }

  /** By SQLite, because the last rows may still lie in the write-ahead log. */
  private async copyStore(from: string, to: string): Promise<void> {
    const onSqlError = (error: Error): void => this.log.error("copy sqlite file fail", error);
    const connection = new SQLiteConnection({ sqliteFilePath: from, workerFile: entryFile("sqliteWorker"), onSqlError });
    try {
      await connection.run("VACUUM INTO ?", [to]);
    } finally {
      await connection.close();
    }
    const file = await open(to, "r+");
    await file.sync().finally(() => file.close());
  }
}

const exists = (file: string): Promise<boolean> =>
  stat(file).then(
    () => true,
    () => false,
  );
