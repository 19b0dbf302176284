import { SQLiteConnection, type SQLiteHelper } from "@quorvane/nm-db";
import { entryFile } from "@/common/entryFile";
import { Logger } from "@/common/logsink";

const log = new Logger("copyStore");

/** Writes a copy of an account's store that may leave the machine: without what opens its files and documents. */
export async function copyStore(store: SQLiteHelper, path: string): Promise<void> {
  await store.query("VACUUM INTO ?", [path]); // with what still lies in the write-ahead log
  const onSqlError = (error: Error): void => log.error("a copy of the store can't be changed", error);
  const copy = new SQLiteConnection({ sqliteFilePath: path, workerFile: entryFile("sqliteWorker"), onSqlError });
  try {
    await copy.run("PRAGMA secure_delete = ON");
    await copy.run("UPDATE File SET encry_key = '', share_code = '', uploadFileKey = ''");
    await copy.run("UPDATE Room SET shareUrl = ''"); // whoever has it can join the space
  } finally {
    await copy.close();
  }
}
