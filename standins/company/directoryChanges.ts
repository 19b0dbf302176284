/*
 * Changes the company's directory and keeps a log from which clients catch up. Each change is
 * checked first, then applied to the company, then noted; a noted node gets the next sequence
 * number and moves to the end of the log. Clients ask for what came after the last number they
 * know. Refusals are thrown before the directory is touched, so a refused change leaves neither
 * data nor log altered.
 */
import { Hxcorplogic_ArchNodeType as NodeType } from "@/common/wire/directory";
import { NoticeType } from "@/common/wire/notices";
import { DriveResult } from "@/common/wire/results";
import type { Company } from "./company";
import type { Department, Member } from "./directory";
import { tellSoon } from "./news";
import { Refusal } from "./refusal";

/** A department, or a member in one department. */
export type DirectoryNode = {
  readonly type: number;
  /** 0 for a department. */
  readonly vid: bigint;
  readonly partyid: bigint;
  /** Of its last change. */
  readonly seq: number;
  /**
   * Removed nodes stay in the log, as this is how a client that catches up learns of the removal.
   */
  readonly isRemoved: boolean;
};

export type MemberFacts = Omit<Member, "vid">;

/** Of a member of whom no more is known. */
export const memberFacts = (name: string, departmentIds: readonly bigint[], more?: MemberFacts["more"]): MemberFacts => ({
  name,
  englishName: "",
  email: "",
  mobile: "",
  jobTitle: "",
  departmentIds,
  more,
});

/**
 * A member in two departments has two nodes, each with its own sequence number.
 */
const nameOf = (vid: bigint, partyid: bigint): string => `${vid}_${partyid}`;

/** What happens to departments and members, and the log of it that clients follow. */
export class DirectoryChanges {
  /** The one that changed last comes last. */
  private readonly nodes = new Map<string, DirectoryNode>();
  private lastSeq = 0;

  /**
   * Fills the log with the directory as it stands, departments before members, so a client that
   * starts at 0 gets a department before the people in it.
   */
  constructor(private readonly company: Company) {
    for (const { id } of company.departments) this.note(0n, id);
    for (const { vid, departmentIds } of company.members) for (const id of departmentIds) this.note(vid, id);
  }

  /** What it was before it was removed, too. */
  node(vid: bigint, partyid: bigint): DirectoryNode | undefined {
    return this.nodes.get(nameOf(vid, partyid));
  }

  /** The next changes after that one, oldest first. Nothing when there was no such change: the client knows another log. */
  changesAfter(seq: number, limit: number): { readonly nodes: readonly DirectoryNode[]; readonly upTo: number } | undefined {
    // A number equal to the last one is fine and gives an empty list.
    if (seq > this.lastSeq) return undefined;
    const nodes: DirectoryNode[] = [];
    // The map runs in order of seq, because note() moves a changed node to the end. With nodes 3,
    // 5 and 6, asking after 3 with a limit of 1 gives node 5 and upTo 5, from which the next
    // request goes on.
    for (const node of this.nodes.values()) {
      if (node.seq > seq) nodes.push(node);
      if (nodes.length === limit) break;
    }
    // With nothing new, the client keeps the number it came with.
    return { nodes, upTo: nodes.at(-1)?.seq ?? seq };
  }

  addDepartment(name: string, parentId: bigint): Department {
    const department = { id: BigInt(this.company.newId()), parentId, name };
    this.demandFree(department);
    this.company.putDepartment(department);
    this.note(0n, department.id);
    return department;
  }

  changeDepartment(id: bigint, change: Partial<Pick<Department, "name" | "parentId">>): void {
    // A copy, so that the checks below run before the stored department, which others refer to,
    // takes on the change.
    const department = { ...this.department(id), ...change };
    this.demandFree(department);
    // lineOf starts with the parent itself, so both the department and anything below it are
    // refused as its parent. A circle would make lineOf run forever.
    if ([...this.company.lineOf(department.parentId)].includes(id))
      throw new Refusal(DriveResult.notAllowed, "a department does not go into itself");
    this.company.putDepartment(department);
    this.noteTree(id);
  }

  /** What is in it moves up. */
  removeDepartment(id: bigint): void {
    const department = this.department(id);
    const { parentId } = department;
    if (parentId === 0n) throw new Refusal(DriveResult.notAllowed, "the company itself stays");
    // Members leave while the department still exists, each through changeMember, which also logs
    // that they are gone from it. When 5 is removed, a member in 5 and 7 keeps 7; one only in 5
    // goes to its parent.
    for (const member of this.company.members.filter(({ departmentIds }) => departmentIds.includes(id))) {
      const others = member.departmentIds.filter((one) => one !== id);
      this.changeMember(member.vid, { departmentIds: others.length > 0 ? others : [parentId] });
    }
    // The list is taken before the move, since afterwards parentId no longer tells which
    // departments were below this one.
    const below = this.company.departments.filter((one) => one.parentId === id);
    for (const one of below) this.company.putDepartment({ ...one, parentId });
    this.company.dropDepartment(department);
    this.note(0n, id, true);
    // Comes after the move, as noteTree follows the new parents; it covers all levels below, not
    // just the children.
    for (const one of below) this.noteTree(one.id);
  }

  addMember(facts: MemberFacts): Member {
    const { mostMembers } = this.company.settings;
    // With a limit of 50, the fiftieth member is let in and the next refused. A limit of 0 skips
    // the check.
    if (mostMembers > 0 && this.company.members.length >= mostMembers)
      throw new Refusal(DriveResult.tooManyMembers, `the company may have ${mostMembers} members`);
    const vid = BigInt(this.company.newId());
    this.demandSound(vid, facts);
    const member = this.company.putMember({ ...facts, vid });
    // Marks the newcomer so that the company creates their own spaces when they are first needed.
    this.company.welcome(member);
    for (const id of member.departmentIds) this.note(vid, id);
    return member;
  }

  changeMember(vid: bigint, change: Partial<MemberFacts>): Member {
    // Must be read before putMember, which writes into the same member object; later the old list
    // would be lost.
    const before = this.member(vid).departmentIds;
    this.demandSound(vid, change);
    const member = this.company.putMember({ ...this.member(vid), ...change });
    // From departments 1 and 2 to 2 and 3: the node for 1 is noted as removed, then 2 and 3 as
    // current. Departments that stay are noted too, since a changed name or number shows in each
    // of the member's nodes.
    for (const id of before) if (!member.departmentIds.includes(id)) this.note(vid, id, true);
    for (const id of member.departmentIds) this.note(vid, id);
    return member;
  }

  removeMember(vid: bigint): void {
    const member = this.member(vid);
    this.company.dropMember(member);
    // The object taken above still holds the departments, though the directory no longer knows the
    // member.
    for (const id of member.departmentIds) this.note(vid, id, true);
  }

  private member(vid: bigint): Member {
    const member = this.company.member(vid);
    if (!member) throw new Refusal(DriveResult.notAllowed, `no member ${vid}`);
    return member;
  }

  private department(id: bigint): Department {
    const department = this.company.department(id);
    if (!department) throw new Refusal(DriveResult.departmentNotKept, `no department ${id}`);
    return department;
  }

  private demandFree({ id, parentId, name }: Department): void {
    // 0 stands for no parent, so there is no department to look up.
    if (parentId !== 0n) this.department(parentId);
    // Names need to be unique only among departments with the same parent. The department's own id
    // is left out, so it can be saved under the name it has.
    if (this.company.departments.some((one) => one.parentId === parentId && one.name === name && one.id !== id))
      throw new Refusal(DriveResult.departmentNameTaken, `there is a department ${name}`);
  }

  /**
   * Also takes partial changes: fields left out are not checked. The vid excludes the member from
   * the comparisons, so keeping one's own number or address is no clash.
   */
  private demandSound(vid: bigint, { mobile = "", email = "", more, departmentIds }: Partial<MemberFacts>): void {
    for (const id of departmentIds ?? []) this.department(id);
    // An absent list means no change of departments and passes; an empty one is refused, as a
    // member without a department would have no node in the log.
    if (departmentIds?.length === 0) throw new Refusal(DriveResult.notAllowed, "every member is in a department");
    // Digits only, so "+49" is refused, but an empty number passes and is not compared with
    // others.
    if (!/^\d*$/.test(mobile)) throw new Refusal(DriveResult.wrongMobile, "no mobile number");
    const hasAnother = (isSame: (member: Member) => boolean): boolean =>
      this.company.members.some((member) => member.vid !== vid && isSame(member));
    if (mobile && hasAnother((member) => member.mobile === mobile))
      throw new Refusal(DriveResult.mobileTaken, "another member has the mobile number");
    if (email && hasAnother((member) => member.email === email))
      throw new Refusal(DriveResult.emailTaken, "another member has the e-mail address");
    if (more?.account && hasAnother((member) => member.more?.account === more.account))
      throw new Refusal(DriveResult.accountTaken, "another member has the account name");
  }

  /** Each department tells how deep it lies. */
  private noteTree(top: bigint): void {
    // The line of a department begins with itself, so top is noted as well.
    for (const { id } of this.company.departments) if ([...this.company.lineOf(id)].includes(top)) this.note(0n, id);
  }

  private note(vid: bigint, partyid: bigint, isRemoved = false): void {
    const type = vid === 0n ? NodeType.E_ARCH_NODE_DEPARTMENT : NodeType.E_ARCH_NODE_USER;
    // Setting a key that a map already has keeps its old place, so the node is deleted first;
    // otherwise changesAfter would return nodes out of order and clients could skip some.
    this.nodes.delete(nameOf(vid, partyid));
    this.nodes.set(nameOf(vid, partyid), { type, vid, partyid, seq: ++this.lastSeq, isRemoved });
    tellSoon(this.company, { type: NoticeType.addressBookChanged, by: 0n, reaches: () => true });
  }
}
