import PQueue from "p-queue";
import type { DirectoryNode } from "@/common/contract/partyManager";
import { Logger } from "@/common/logsink";
import { Hxcorplogic_ArchNodeType as NodeType } from "@/common/wire/directory";
import { ContactDepartmentController } from "@/node/model/db_model/contact_domain_model/ContactDepartmentController";
import { ContactUserController } from "@/node/model/db_model/contact_domain_model/ContactUserController";
import { ContactUserToDepartmentController } from "@/node/model/db_model/contact_domain_model/ContactUserToDepartmentController";
import type { MapperConnectionHelper } from "@/node/model/MapperConnectionHelper";
import type { NodePatches } from "@/node/service/party/sortPatches";

type PatchTable<P, Entity> = {
  fastSaveDBModelArrayFromVorlixPatchArray(patches: readonly P[], memberIds: Set<string>): Promise<void>;
  loadOrCreateDBModelArrayFromVorlixPatchArray(patches: readonly P[], corpId: string): Promise<Entity[]>;
  save(entities: readonly Entity[]): Promise<unknown>;
};

const log = new Logger("PartyManager");

/** A company's directory in an account's store, and the only way to change it. */
export class StoredDirectory {
  readonly users: ContactUserController;
  readonly links: ContactUserToDepartmentController;
  readonly departments: ContactDepartmentController;
  /** Downloads and syncs, one at a time. */
  readonly runs = new PQueue({ concurrency: 1 });
  /** To look for a row and to add it are two steps: whoever changes the tables takes a turn. */
  private readonly turns = new PQueue({ concurrency: 1 });
  /** What has rows by now while the whole directory comes in. To look each up would take far longer. */
  private filled?: { readonly nodes: Set<string>; readonly memberIds: Set<string> };

  constructor(
    connections: MapperConnectionHelper,
    vlUin: string,
    readonly corpId: string,
    /** The signed-in member. */
    readonly vid: string,
  ) {
    this.users = new ContactUserController(connections, vlUin);
    this.links = new ContactUserToDepartmentController(connections, vlUin);
    this.departments = new ContactDepartmentController(connections, vlUin);
  }

  async hasDepartments(): Promise<boolean> {
    const repository = await this.departments.getRepository();
    return (await repository.findOne({ where: { corpid: this.corpId } })) !== undefined;
  }

  get isFilling(): boolean {
    return this.filled !== undefined;
  }

  /** Empties the company's directory. Until `endFilling`, each node that comes is new to it at first. */
  startFilling(): Promise<void> {
    return this.turns.add(async () => {
      for (const table of [this.departments, this.links, this.users]) await table.deleteAllByCorpId(this.corpId);
      this.filled = { nodes: new Set(), memberIds: new Set() };
    });
  }

  endFilling(): void {
    this.filled = undefined;
  }

  /** Writes nodes over their rows or adds them. */
  store({ members = [], departments = [] }: Partial<NodePatches>): Promise<void> {
    return this.turns.add(async () => {
      const memberIds = this.filled?.memberIds;
      // Of who has left a department the server may say no more than that: the member's own row stays as it is.
      const there = members.filter(({ is_delete }) => !is_delete);
      await this.write("members", this.users, there, ({ member }) => memberIds?.has(String(member.vid)) === false);
      await this.write("places", this.links, members, ({ member }) => this.isNew(`${member.vid}_${member.partyid}`));
      await this.write("departments", this.departments, departments, ({ department }) => this.isNew(String(department.partyid)));
    });
  }

  /** Removes departments, members from departments, and members who are in no department any more. */
  realDeleteNodeListFromDb(nodes: readonly DirectoryNode[]): Promise<void> {
    return this.turns.add(async () => {
      const { corpId, links } = this;
      const pairs = nodes.filter(isMember).map(({ vid, partyid }) => ({ uin: vid, partyId: partyid }));
      const partyIds = nodes.filter(isDepartment).map(({ partyid }) => String(partyid));
      const others = nodes.length - pairs.length - partyIds.length;
      if (others > 0) log.error(`removal of ${others} nodes of another kind is left out`);
      await timed(partyIds, "departments removed", () => this.departments.fastDeleteByCorpIdAndPartyIdList(corpId, partyIds));
      await timed(pairs, "places removed", () => links.fastDeleteByCorpIdAndUinAndPartyIdPairObjectList(corpId, pairs));
      const gone = new Set(pairs.map(({ uin }) => String(uin)));
      for (const { uin } of await links.getUserByUinList(corpId, [...gone])) gone.delete(uin);
      await timed([...gone], "members removed", (uins) => this.users.fastDeleteByCorpIdAndUinList(corpId, uins));
      for (const uin of gone) this.filled?.memberIds.delete(uin);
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
    const memberIds = this.filled?.memberIds ?? new Set();
    await timed(added, `${what} added`, () => table.fastSaveDBModelArrayFromVorlixPatchArray(added, memberIds));
    await timed(changed, `${what} changed`, async () =>
      table.save(await table.loadOrCreateDBModelArrayFromVorlixPatchArray(changed, this.corpId)),
    );
  }

  private isNew(node: string): boolean {
    const nodes = this.filled?.nodes;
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
