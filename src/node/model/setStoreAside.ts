import { existsSync } from "node:fs";
import { rename, rm } from "node:fs/promises";
import { Logger } from "@/common/logsink";
import { storeMark } from "@/common/node/storeMark";
import { isUnreadable } from "@/node/model/db_model/logger/databaseDamage";

const log = new Logger("node/model/setStoreAside");

/**
 * Makes room for a new store. The closed file stays beside it, for whoever wants to rescue something, until the next one is set
 * aside. Its log keeps the name by which SQLite finds it.
 */
export async function setStoreAside(file: string): Promise<void> {
  log.error(`${file} is set aside`);
  const ends = ["", "-wal", "-shm"];
  // Without the file this was cut off before, and the one that it has set aside is the one to keep.
  if (existsSync(file)) for (const end of ends) await rm(`${file}.damaged${end}`, { force: true });
  // The file goes first: a log without one is dropped by SQLite, while a file without its log would pass for a whole one.
  for (const end of ends) {
    await rename(file + end, `${file}.damaged${end}`).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== "ENOENT") throw error;
    });
  }
  await rm(storeMark(file), { force: true });
}

/**
 * Opens a store, or a new one in place of one that can't be read or was marked as such. One that is locked or forbidden fails:
 * it may be whole.
 */
export async function openOrReplace<Store>(
  file: string,
  open: () => Promise<Store>,
  onReplaced = (): void => {},
): Promise<Store> {
  if (!existsSync(storeMark(file))) {
    try {
      return await open();
    } catch (error) {
      if (!isUnreadable(error as Error)) throw error;
    }
  }
  await setStoreAside(file);
  const store = await open();
  onReplaced();
  return store;
}
