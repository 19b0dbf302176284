import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { Connection, MapperEvents, Repository } from "@quorvane/mapper_sqlcipher_driver";
import PQueue from "p-queue";
import { Logger } from "@/common/logsink";
import { inChunks } from "@/common/utils/inChunks";
import { createSmartDelayPQueue } from "@/node/lib/SmartDelayFifoQueue";
import { ClassList, MigrationClassList } from "@/node/model/db_model/contact_domain_model/ContactDomainSqlModelExport";
import { migrateStore, openStore } from "@/node/model/openStore";
import { openOrReplace, setStoreAside } from "@/node/model/setStoreAside";

const oldFileStaysMs = 180_000;
const pauseMs = 100;
const log = new Logger("node/model/MapperConnectionHelp");

/** The directory store can't be opened: no check after the sign-in has brought its key yet. */
export class ContactTicketError extends Error {
  override readonly name = "ContactTicketError";
}

type TaskQueue = { add<Result>(task: () => Promise<Result>): Promise<Result> };

type DirectoryStore = {
  readonly file: string;
  readonly queue: TaskQueue;
  connection?: Connection;
};

/**
 * Owns the connections to the directory stores, one enciphered file an account, and the key to them. They hold copies of what
 * the server has: one that can't be read gives way to a new one.
 */
export class MapperConnectionHelper {
  /** Records that one save or removal, and values that one look-up takes at most. */
  static readonly sqliteChunkArrayLength = 500;

  private readonly stores = new Map<string, DirectoryStore>();
  /** Requests for a connection are served one after the other, so that each store is opened once. */
  private readonly connectionQueue = new PQueue({ concurrency: 1 });
  /** The key to one account's store, brought by the check after its sign-in. */
  private contactTicket?: { readonly uin: string; readonly key: string };
  private onReplaced = (_uin: string): void => {};

  constructor(
    private readonly storeFolder: string,
    /** The logger of one connection calls back when a statement finds that the file can't be read. */
    private readonly createLogger: (onUnreadable: () => Promise<void>) => MapperEvents,
  ) {
    log.info("============== database dir is: ", storeFolder);
  }

  /** Once a store has given way to an empty one. */
  whenReplaced(tell: (uin: string) => void): void {
    this.onReplaced = tell;
  }

  /** An empty key would leave the next store readable for everybody. */
  setContactTicket(key: string, uin: string): void {
    if (key === "") return;
    log.info(`MapperConnectionHelper:setContactTicket uin = ${uin}`);
    this.contactTicket = { uin, key };
  }

  /** At sign-out: the directory is closed until the next sign-in brings the key again. */
  async forgetContactTicket(): Promise<void> {
    this.contactTicket = undefined;
    await this.connectionQueue.add(async () => {
      for (const store of this.stores.values()) {
        await store.connection?.close();
        store.connection = undefined;
      }
    });
  }

  /** The account's open directory store. */
  getContactDataConnection(uin: string): Promise<Connection> {
    return this.connectionQueue.add(async () => {
      const store = this.storeOf(uin);
      return store.connection ?? this.open(uin, store);
    });
  }

  /** All writes to an account's directory store go through its queue, one at a time. */
  getContactDataSerialTaskQueue(uin: string): TaskQueue {
    return this.storeOf(uin).queue;
  }

  /** Gives the account's directory store the columns that its tables have got since, before it is first opened. */
  doContactSimpleAddColumnMigration(uin: string): Promise<void> {
    const { file } = this.storeOf(uin);
    const name = `uinContact${uin}_connection`;
    return this.connectionQueue.add(() =>
      migrateStore({
        name,
        file,
        key: this.takeKey(uin),
        migrations: MigrationClassList,
        logger: this.createLogger(async () => {}),
      }),
    );
  }

  /** Each chunk is stored for itself: after a failure those before it stay. Gives the records back with their keys. */
  static async saveArrayOfEntityByChunkSafeStyle<Entity extends object>(
    repository: Repository<Entity>,
    entities: readonly Entity[],
  ): Promise<readonly Entity[]> {
    if (entities.length <= this.sqliteChunkArrayLength) return repository.save(entities);
    for (const chunk of inChunks(entities, this.sqliteChunkArrayLength)) {
      const startedAt = performance.now();
      await repository.save(chunk);
      const costTime = Math.round(performance.now() - startedAt);
      log.debug(`saveArrayOfEntityByChunkSafeStyle, in loop, costTime[${costTime}], _arrayOfEntity.length[${chunk.length}]`);
      await this.smartDelayAfterBatchWriteTask(chunk.length);
    }
    return entities;
  }

  /** As the chunked save, without its pauses. */
  static async removeArrayOfEntityByChunkSafeStyle<Entity extends object>(
    repository: Repository<Entity>,
    entities: readonly Entity[],
  ): Promise<readonly Entity[]> {
    for (const chunk of inChunks(entities, this.sqliteChunkArrayLength)) await repository.remove(chunk);
    return entities;
  }

  /** Lets others get at the disk after a long write. */
  static async smartDelayAfterBatchWriteTask(count: number): Promise<void> {
    if (count > this.sqliteChunkArrayLength / 5) await wait(pauseMs);
  }

  private async open(uin: string, store: DirectoryStore): Promise<Connection> {
    const { file } = store;
    const key = this.takeKey(uin);
    const name = `uinContact${uin}_connection`;
    const logger = this.createLogger(() => this.replace(uin, store));
    const open = () => openStore({ name, file, key, entities: ClassList, logger });
    store.connection = await openOrReplace(file, open, () => this.onReplaced(uin));
    return store.connection;
  }

  /** For damage that lies where the opening doesn't look. The next request opens the new store. */
  private async replace(uin: string, store: DirectoryStore): Promise<void> {
    const { connection: damaged } = store;
    if (!damaged) return; // it is being opened, or closed for this already
    await this.connectionQueue.add(async () => {
      if (store.connection !== damaged) return;
      store.connection = undefined;
      await damaged.close();
      await setStoreAside(store.file).catch((error: unknown) => log.error("a damaged directory store stays:", error));
      this.onReplaced(uin);
    });
  }

  private takeKey(uin: string): string {
    log.info(`MapperConnectionHelper:setContactTicket getCipherKey function uin = ${uin}`);
    // What an account has left to do when the next one is signed in must not take its own store for a damaged one.
    if (this.contactTicket?.uin !== uin) throw new ContactTicketError(`no contact ticket for ${uin}`);
    return this.contactTicket.key;
  }

  private storeOf(uin: string): DirectoryStore {
    let store = this.stores.get(uin);
    if (!store) {
      store = { file: this.getContactDataSqliteFilePath(uin), queue: createSmartDelayPQueue(`contactData-${uin}`) };
      this.stores.set(uin, store);
    }
    return store;
  }

  private getContactDataSqliteFilePath(uin: string): string {
    const fileName = (prefix: string): string => join(this.storeFolder, `${prefix}${encodeURIComponent(uin)}.sqlite`);
    setTimeout(() => void this.deleteOldFile(fileName("uinContact"), uin), oldFileStaysMs).unref();
    return fileName("uinContact2_");
  }

  /** Earlier versions kept the directory unenciphered. */
  private async deleteOldFile(file: string, uin: string): Promise<void> {
    if (!existsSync(file)) return;
    log.info(`MapperConnectionHelper:getContactDataSqliteFilePath delete uinContact${uin}.sqlite`);
    await rm(file, { force: true }).catch(() => undefined);
  }
}
