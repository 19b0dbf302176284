import type { Connection } from "@quorvane/mapper_sqlcipher_driver";
import PQueue from "p-queue";
import { TurnQueue } from "@/node/lib/TurnQueue";
import type { DirectoryNode } from "@/common/contract/partyManager";
import { Logger } from "@/common/logsink";
import { Hxcorplogic_ArchNodeType as NodeType } from "@/common/wire/directory";
import { ContactDepartmentController } from "@/node/model/db_model/contact_domain_model/ContactDepartmentController";
import { ContactUserController } from "@/node/model/db_model/contact_domain_model/ContactUserController";
import { ContactUserToDepartmentController } from "@/node/model/db_model/contact_domain_model/ContactUserToDepartmentController";
import { ContactVersion } from "@/node/model/db_model/contact_domain_model/ContactVersion";
import type { MapperConnectionHelper } from "@/node/model/MapperConnectionHelper";
import type { NodePatches } from "@/node/service/party/sortPatches";

type PatchTable<P, Entity> = {
  fastSaveDBModelArrayFromVorlixPatchArray(patches: readonly P[], memberIds: Set<string>): Promise<void>;
  loadOrCreateDBModelArrayFromVorlixPatchArray(patches: readonly P[], corpId: string): Promise<Entity[]>;
  save(entities: readonly Entity[]): Promise<unknown>;
};

/** What has rows by now, in a directory that one run alone fills. To look each up would take far longer. */
type Known = { readonly nodes: Set<string>; readonly memberIds: Set<string> };

const tables = ["ContactVersion", "ContactDepartment", "ContactUserToDepartment", "ContactUser"] as const;
const log = new Logger("StoredDirectory");

/** A company's directory in an account's store, and the only way to change it. */
export class StoredDirectory {
  readonly users: ContactUserController;
  readonly links: ContactUserToDepartmentController;
  readonly departments: ContactDepartmentController;
  /** Downloads and syncs, one at a time. */
  readonly runs = new PQueue({ concurrency: 1 });
  /** To look for a row and to add it are two steps: whoever changes the tables takes a turn. */
  private readonly turns = new TurnQueue();
  /** The company that the rows are stored under. No company has the id of a draft, so nobody reads one. */
  private readonly rowsOf: string;
  readonly draftId: string;

  constructor(
    private readonly connections: MapperConnectionHelper,
    readonly vlUin: string,
    readonly corpId: string,
    /** The signed-in member. */
    readonly vid: string,
    private readonly known?: Known,
  ) {
    this.draftId = `draft of ${corpId}`;
    this.rowsOf = known ? this.draftId : corpId;
    this.users = new ContactUserController(connections, vlUin);
    this.links = new ContactUserToDepartmentController(connections, vlUin);
    this.departments = new ContactDepartmentController(connections, vlUin);
  }

  /** Up to which of the server's changes the directory is stored; empty while it is not. */
  async readVersion(): Promise<string> {
    const connection = await this.connections.getContactDataConnection(this.vlUin);
    return (await connection.getRepository(ContactVersion).findOne({ where: { corpid: this.rowsOf } }))?.version ?? "";
  }

  /** Fails when the store is no longer the one that held `from`: it lacks what was stored before. */
  async keepVersion(from: string, to: string): Promise<void> {
    const sql = "UPDATE ContactVersion SET version = ? WHERE corpid = ? AND version = ? RETURNING id";
    const kept = await this.change((connection) => connection.query(sql, [to, this.rowsOf, from]));
    if (kept.length === 0) throw new Error(`the stored directory is not at version "${from}"`);
  }

  /** An empty directory beside this one, for one run to fill. */
  async beginDraft(): Promise<StoredDirectory> {
    await this.dropDraft();
    const { connections, vlUin, corpId, vid, draftId } = this;
    const begun = Object.assign(new ContactVersion(), { corpid: draftId });
    await this.change((connection) => connection.getRepository(ContactVersion).save(begun));
    return new StoredDirectory(connections, vlUin, corpId, vid, { nodes: new Set(), memberIds: new Set() });
  }

  /** What a run has left that broke off. */
  async dropDraft(): Promise<void> {
    await this.change(async (connection) => {
      for (const table of tables) await connection.query(`DELETE FROM ${table} WHERE corpid = ?`, [this.draftId]);
    });
  }

  /** The draft takes the place of this directory, which everybody reads until then. */
  async publishDraft(): Promise<void> {
    const { corpId, draftId } = this;
    const startedAt = performance.now();
    const replace = async (connection: Connection): Promise<void> => {
      const draft = await connection.query("SELECT 1 FROM ContactVersion WHERE corpid = ?", [draftId]);
      if (draft.length === 0) throw new Error("there is no draft any more");
      for (const table of tables) {
        await connection.query(`DELETE FROM ${table} WHERE corpid = ?`, [corpId]);
        await connection.query(`UPDATE ${table} SET corpid = ? WHERE corpid = ?`, [corpId, draftId]);
      }
    };
    await this.turns.add(() => this.change(replace));
    log.info(`the new directory took the place of the old one in ${Math.round(performance.now() - startedAt)} ms`);
  }

  /** Writes nodes over their rows or adds them. */
  store({ members = [], departments = [] }: Partial<NodePatches>): Promise<void> {
    const place = { corpid: this.rowsOf };
    const ownMembers = members.map((patch) => ({ ...patch, member: { ...patch.member, ...place } }));
    const ownDepartments = departments.map((patch) => ({ ...patch, department: { ...patch.department, ...place } }));
    return this.turns.add(async () => {
      const memberIds = this.known?.memberIds;
      // Of who has left a department the server may say no more than that: the member's own row stays as it is.
      const there = ownMembers.filter(({ is_delete }) => !is_delete);
      await this.write("members", this.users, there, ({ member }) => memberIds?.has(String(member.vid)) === false);
      await this.write("places", this.links, ownMembers, ({ member }) => this.isNew(`${member.vid}_${member.partyid}`));
      await this.write("departments", this.departments, ownDepartments, ({ department }) =>
        this.isNew(String(department.partyid)),
      );
    });
  }

  /** Removes departments, members from departments, and members who are in no department any more. */
  realDeleteNodeListFromDb(nodes: readonly DirectoryNode[]): Promise<void> {
    return this.turns.add(async () => {
      const { rowsOf, links } = this;
      const pairs = nodes.filter(isMember).map(({ vid, partyid }) => ({ uin: vid, partyId: partyid }));
      const partyIds = nodes.filter(isDepartment).map(({ partyid }) => String(partyid));
      const others = nodes.length - pairs.length - partyIds.length;
      if (others > 0) log.error(`removal of ${others} nodes of another kind is left out`);
      await timed(partyIds, "departments removed", () => this.departments.fastDeleteByCorpIdAndPartyIdList(rowsOf, partyIds));
      await timed(pairs, "places removed", () => links.fastDeleteByCorpIdAndUinAndPartyIdPairObjectList(rowsOf, pairs));
      const gone = new Set(pairs.map(({ uin }) => String(uin)));
      for (const { uin } of await links.getUserByUinList(rowsOf, [...gone])) gone.delete(uin);
      await timed([...gone], "members removed", (uins) => this.users.fastDeleteByCorpIdAndUinList(rowsOf, uins));
      for (const uin of gone) this.known?.memberIds.delete(uin);
    });
  }

  /** All of the task or nothing, and nobody sees a part of it. */
  private change<Result>(task: (connection: Connection) => Promise<Result>): Promise<Result> {
    return this.connections.getContactDataSerialTaskQueue(this.vlUin).add(async () => {
      const connection = await this.connections.getContactDataConnection(this.vlUin);
      return connection.transaction(() => task(connection));
    });
  }

  /** Nodes that have no row for certain are added without a look. */
  private async write<P, Entity>(
    what: string,
    table: PatchTable<P, Entity>,
    patches: readonly P[],
    isNew: (patch: P) => boolean,
  ): Promise<void> {
    const [added, changed]: [P[], P[]] = [[], []];
    for (const patch of patches) (isNew(patch) ? added : changed).push(patch);
    const memberIds = this.known?.memberIds ?? new Set();
    await timed(added, `${what} added`, () => table.fastSaveDBModelArrayFromVorlixPatchArray(added, memberIds));
    await timed(changed, `${what} changed`, async () =>
      table.save(await table.loadOrCreateDBModelArrayFromVorlixPatchArray(changed, this.rowsOf)),
    );
  }

  private isNew(node: string): boolean {
    const nodes = this.known?.nodes;
    if (!nodes || nodes.has(node)) return false;
    nodes.add(node);
    return true;
  }
}

const isMember = ({ type }: DirectoryNode): boolean => type === NodeType.E_ARCH_NODE_USER;
const isDepartment = ({ type }: DirectoryNode): boolean => type === NodeType.E_ARCH_NODE_DEPARTMENT;

async function timed<Item>(
  items: readonly Item[],
  what: string,
  task: (items: readonly Item[]) => Promise<unknown>,
): Promise<void> {
  if (items.length === 0) return;
  const startedAt = performance.now();
  await task(items);
  log.info(`${what}: ${items.length} in ${Math.round(performance.now() - startedAt)} ms`);
}
