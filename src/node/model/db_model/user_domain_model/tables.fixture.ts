/*
 * Builds the user tables over real SQLite files in a temporary folder and makes file rows out of
 * short paths. One object carries the tables, their current store and the messages they broadcast.
 * A test opens it, works through it and ends with its close, which removes the folder.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { SQLiteHelper } from "@quorvane/nm-db";
import type { SseMessage } from "@/common/contract/sseMessages";
import { createUserTables, type UserTables } from "@/node/model/db_model/user_domain_model";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { Member } from "@/node/model/db_model/user_domain_model/Member";
import { TransferColumns } from "@/node/model/db_model/user_domain_model/TransferColumns";
import { UserSQLiteOpenHelper } from "@/node/model/db_model/user_domain_model/UserSQLiteOpenHelper";

export type TestTables = UserTables & {
  readonly transfers: TransferColumns;
  readonly folder: string;
  readonly member: Member;
  /**
   * Can be replaced: the tables ask for it through a callback, so they follow once a store from
   * openStore is assigned here.
   */
  store: SQLiteHelper;
  /** What the pages have been told. */
  readonly told: SseMessage[];
  openStore(name: string): Promise<SQLiteHelper>;
  close(): Promise<void>;
};

/** The tables over a store of their own, for the member "7" of company "c". */
export async function openTestTables(): Promise<TestTables> {
  const folder = mkdtempSync(join(tmpdir(), "user-tables-"));
  const member = { corpId: "c", vid: "7", nickname: "Ann", driveRoot: join(folder, "drive") };
  const told: SseMessage[] = [];
  const opened: SQLiteHelper[] = [];
  const openStore = async (name: string): Promise<SQLiteHelper> => {
    const store = await new UserSQLiteOpenHelper(join(folder, `${name}.sqlite`), async () => {}).open();
    opened.push(store);
    return store;
  };
  // The callback reads tables late, since that constant has no value until the first store is
  // open; a call before then would reject.
  const own = createUserTables({ store: async () => tables.store, member, broadcast: (message) => told.push(message) });
  const tables: TestTables = Object.assign(own, {
    transfers: new TransferColumns(own.files),
    folder,
    member,
    told,
    openStore,
    store: await openStore("first"),
    // Closes replaced stores too, before their folder goes.
    async close() {
      await Promise.all(opened.map((store) => store.close()));
      rmSync(folder, { recursive: true });
    },
  });
  return tables;
}

/**
 * A live row of space "s" by the names above it, "a/b/x.txt". Names stand for ids too; one that ends in "/" is a folder.
 */
export function fileItem(path: string, fields: Partial<FileItem> = {}): FileItem {
  const names = path.split("/").filter((name) => name !== "");
  // "a/b/x.txt" gives file_id "x.txt" under father_id "b"; "a/" gives a folder under "s". Passed
  // fields win, but a changed name leaves relativePath as it was.
  return Object.assign(new FileItem(), {
    corpId: "c",
    space_id: "s",
    corpName: "Acme",
    indexedDriveRoomName: "Space",
    file_id: names.at(-1),
    father_id: names.at(-2) ?? "s",
    name: names.at(-1),
    file_type: path.endsWith("/") ? 1 : 2,
    file_status: 1,
    relativePath: names.join("/"),
    relativeIds: names.join(FileItem.RelativeIdSep),
    ...fields,
  });
}
