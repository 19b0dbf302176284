import type { Connection, EntityClass, Repository, Selection } from "@quorvane/mapper_sqlcipher_driver";
import { Logger } from "@/common/logsink";
import { inChunks } from "@/common/utils/inChunks";
import type { Patch } from "@/node/model/db_model/contact_domain_model/patch";
import { MapperConnectionHelper } from "@/node/model/MapperConnectionHelper";

/** Patches that one transaction of an import stores. */
const importChunkLength = 1000;
const log = new Logger("ContactController");

/**
 * What the tables of an account's directory store have in common. Writes run one after the other on the account's queue;
 * reads and deletions of a whole table run at once and see what is committed.
 */
export abstract class ContactController<Entity extends { id?: number }, P extends Patch> {
  /** `uin` is the account number, which names the store. */
  constructor(
    private readonly entity: EntityClass<Entity>,
    private readonly connections: MapperConnectionHelper,
    private readonly uin: string,
  ) {}

  /** Gives the entity back, with what the patch says. */
  abstract fillValueFromMemoryModel(entity: Entity, patch: P): Entity;

  forceCreateDBModelArrayFromVorlixPatchArray(patches: readonly P[]): Entity[] {
    return patches.map((patch) => this.fillValueFromMemoryModel(new this.entity(), patch));
  }

  /** Adds a row for every patch, for nodes that are known to have none. */
  fastSaveDBModelArrayFromVorlixPatchArray(patches: readonly P[]): Promise<void> {
    return this.importPatches(patches, (chunk) => this.forceCreateDBModelArrayFromVorlixPatchArray(chunk));
  }

  async getRepository(): Promise<Repository<Entity>> {
    return (await this.getConnection()).getRepository(this.entity);
  }

  /** Writes entities that were read or saved before over their rows and adds the others. Gives them back with their keys. */
  save<Given extends Entity | readonly Entity[]>(given: Given): Promise<Given> {
    return this.queued(async () => {
      const repository = await this.getRepository();
      if (Array.isArray(given)) await MapperConnectionHelper.saveArrayOfEntityByChunkSafeStyle(repository, given);
      else await repository.save(given);
      return given;
    });
  }

  remove<Given extends Entity | readonly Entity[]>(given: Given): Promise<Given> {
    return this.queued(async () => {
      const repository = await this.getRepository();
      if (Array.isArray(given)) await MapperConnectionHelper.removeArrayOfEntityByChunkSafeStyle(repository, given);
      else await repository.remove(given);
      return given;
    });
  }

  async clear(): Promise<void> {
    await (await this.getRepository()).clear();
  }

  async getAll(): Promise<Entity[]> {
    return (await this.getRepository()).find();
  }

  async deleteAllByCorpId(corpId: string): Promise<void> {
    await (await this.getRepository()).deleteForEach("corpid = ?", [[corpId]]);
  }

  protected getConnection(): Promise<Connection> {
    return this.connections.getContactDataConnection(this.uin);
  }

  /**
   * Adds a row for each entity that a chunk of patches gives, without a look at the rows that exist. Each chunk is stored for
   * itself: after a failure those before it stay and those after it are not tried.
   */
  protected importPatches(
    patches: readonly P[],
    toEntities: (chunk: readonly P[]) => Entity[],
    forget: (notStored: readonly Entity[]) => void = () => {},
  ): Promise<void> {
    return this.queued(async () => {
      for (const chunk of inChunks(patches, importChunkLength)) {
        const entities = toEntities(chunk);
        log.info(`fastSaveDBModelArrayFromVorlixPatchArray, ${this.entity.name}: ${entities.length}`);
        try {
          await (await this.getRepository()).insert(entities);
        } catch (error) {
          forget(entities);
          throw error;
        }
        await MapperConnectionHelper.smartDelayAfterBatchWriteTask(chunk.length);
      }
    });
  }

  /** Deletes for each list of parameters, for all lists or none. */
  protected deleteEach(condition: string, paramLists: ReadonlyArray<readonly string[]>): Promise<void> {
    return this.queued(async () => (await this.getRepository()).deleteForEach(condition, paramLists));
  }

  /** Of the company's rows those whose column holds one of the ids, each once; a query for each chunk of ids. */
  protected async findByIds(
    column: "partyid" | "uin",
    corpId: string,
    ids: readonly string[],
    selection?: Selection<Entity>,
  ): Promise<Entity[]> {
    const repository = await this.getRepository();
    const found: Entity[] = [];
    for (const chunk of inChunks([...new Set(ids)], MapperConnectionHelper.sqliteChunkArrayLength)) {
      const where = { corpid: corpId, [column]: chunk } as object as Selection<Entity>["where"];
      for (const entity of await repository.find({ ...selection, where })) found.push(entity);
    }
    return found;
  }

  private queued<Result>(task: () => Promise<Result>): Promise<Result> {
    return this.connections.getContactDataSerialTaskQueue(this.uin).add(task);
  }
}
