import PQueue from "p-queue";
import type { DirectoryNode } from "@/common/contract/partyManager";
import { Logger } from "@/common/logsink";
import { Hxcorplogic_ArchNodeType as NodeType } from "@/common/wire/directory";
import { ContactDepartmentController } from "@/node/model/db_model/contact_domain_model/ContactDepartmentController";
import { ContactUserController } from "@/node/model/db_model/contact_domain_model/ContactUserController";
import { ContactUserToDepartmentController } from "@/node/model/db_model/contact_domain_model/ContactUserToDepartmentController";
import type { DepartmentPatch, MemberPatch } from "@/node/model/db_model/contact_domain_model/patch";
import type { MapperConnectionHelper } from "@/node/model/MapperConnectionHelper";
import type { NodePatches } from "@/node/service/party/sortPatches";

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
      const [newMembers, knownMembers] = this.splitOffNew(members, ({ member }) => `${member.vid}_${member.partyid}`);
      const [newDepartments, knownDepartments] = this.splitOffNew(departments, ({ department }) => String(department.partyid));
      await this.add(newMembers, newDepartments);
      await this.update(knownMembers, knownDepartments);
    });
  }

  /** Removes departments, members from departments, and members who are in no department any more. */
  realDeleteNodeListFromDb(nodes: readonly DirectoryNode[]): Promise<void> {
    return this.turns.add(async () => {
      const { corpId } = this;
      const pairs = nodes.filter(isMember).map(({ vid, partyid }) => ({ uin: vid, partyId: partyid }));
      const partyIds = nodes.filter(isDepartment).map(({ partyid }) => String(partyid));
      const others = nodes.length - pairs.length - partyIds.length;
      if (others > 0) log.error(`removal of ${others} nodes of another kind is left out`);
      if (partyIds.length > 0)
        await timed(partyIds, "departments removed", () => this.departments.fastDeleteByCorpIdAndPartyIdList(corpId, partyIds));
      if (pairs.length === 0) return;
      await timed(pairs, "places removed", () => this.links.fastDeleteByCorpIdAndUinAndPartyIdPairObjectList(corpId, pairs));
      const gone: string[] = [];
      for (const uin of new Set(pairs.map((pair) => String(pair.uin))))
        if ((await this.links.itemCountByUin(corpId, uin)) === 0) gone.push(uin);
      await timed(gone, "members removed", () => this.users.fastDeleteByCorpIdAndUinList(corpId, gone));
      for (const uin of gone) this.filled?.memberIds.delete(uin);
    });
  }

  private async add(members: readonly MemberPatch[], departments: readonly DepartmentPatch[]): Promise<void> {
    const { users, links, filled } = this;
    if (!filled) return;
    if (members.length > 0) {
      const there = members.filter(isThere);
      await timed(there, "members", () => users.fastSaveDBModelArrayFromVorlixPatchArray(there, filled.memberIds));
      await timed(members, "places", () => links.fastSaveDBModelArrayFromVorlixPatchArray(members));
    }
    if (departments.length > 0)
      await timed(departments, "departments", () => this.departments.fastSaveDBModelArrayFromVorlixPatchArray(departments));
  }

  private async update(members: readonly MemberPatch[], departments: readonly DepartmentPatch[]): Promise<void> {
    const { corpId, users, links } = this;
    // Of who has left a department the server may say no more than that: the member's own row stays as it is.
    const rows = await users.loadOrCreateDBModelArrayFromVorlixPatchArray(members.filter(isThere), corpId);
    await users.save(rows);
    for (const { uin } of rows) this.filled?.memberIds.add(String(uin));
    await links.save(await links.loadOrCreateDBModelArrayFromVorlixPatchArray(members, corpId));
    const changed = await this.departments.loadOrCreateDBModelArrayFromVorlixPatchArray(departments, corpId);
    await this.departments.save(changed);
  }

  /** Nodes that have no row for certain, and the others. */
  private splitOffNew<P>(patches: readonly P[], nameOf: (patch: P) => string): readonly [new: P[], others: P[]] {
    const nodes = this.filled?.nodes;
    const split: [P[], P[]] = [[], []];
    for (const patch of patches) {
      const isNew = nodes !== undefined && !nodes.has(nameOf(patch));
      nodes?.add(nameOf(patch));
      split[isNew ? 0 : 1].push(patch);
    }
    return split;
  }
}

const isThere = ({ is_delete }: MemberPatch): boolean => !is_delete;
const isMember = ({ type }: DirectoryNode): boolean => type === NodeType.E_ARCH_NODE_USER;
const isDepartment = ({ type }: DirectoryNode): boolean => type === NodeType.E_ARCH_NODE_DEPARTMENT;

async function timed(items: readonly unknown[], what: string, task: () => Promise<void>): Promise<void> {
  const startedAt = performance.now();
  await task();
  log.info(`${what}: ${items.length} in ${Math.round(performance.now() - startedAt)} ms`);
}
