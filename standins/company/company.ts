import { createHash } from "node:crypto";
import { AuthType, SpaceType } from "@/common/wire/driveService";
import { Random } from "./random";

export type Department = {
  readonly id: bigint;
  /** 0 above the company's own, topmost department. */
  readonly parentId: bigint;
  readonly name: string;
};

export type Member = {
  readonly vid: bigint;
  readonly name: string;
  readonly englishName: string;
  readonly email: string;
  readonly mobile: string;
  readonly jobTitle: string;
  /** The main one first. */
  readonly departmentIds: readonly bigint[];
};

/** Gives a member, or everyone in a department and below it, a right in a space. */
export type Grant = { readonly to: "member" | "department"; readonly id: bigint; readonly right: number };

export type Entry = {
  readonly id: string;
  /** The space's own id at its top. */
  readonly parentId: string;
  readonly name: string;
  readonly isFolder: boolean;
  readonly sizeBytes: number;
  readonly createdAtS: number;
  readonly changedAtS: number;
  readonly creator: bigint;
  readonly editor: bigint;
};

export type Space = {
  readonly id: string;
  readonly type: number;
  readonly creator: bigint;
  readonly createdAtS: number;
  readonly grants: readonly Grant[];
  readonly entries: readonly Entry[];
  /** When each member who has it in quick access put it there. */
  readonly pinnedAtS: ReadonlyMap<bigint, number>;
  readonly mutedBy: ReadonlySet<bigint>;
  name: string;
  changedAtS: number;
};

/** A request that the company's rules or the member's rights forbid; carries what the server answers. */
export class Refusal extends Error {
  constructor(
    readonly ret: number,
    message: string,
  ) {
    super(message);
  }
}

/** The server's answer when a space is gone or was never open to the member. */
export const noSuchSpace = -9006;
const notAllowed = -9048;

const rightWeights = new Map<number, number>([
  [AuthType.kPreviewOnly, 1],
  [AuthType.kDownload, 2],
  [AuthType.kEdit, 3],
  [AuthType.kManage, 4],
]);

/** What the servers know, one truth for all of them: a change through one member's request shows to every other. */
export class Company {
  private readonly membersByVid: ReadonlyMap<bigint, Member>;
  private readonly departmentsById: ReadonlyMap<bigint, Department>;
  private readonly spaces: Map<string, Space>;
  private readonly laterIds: Random;

  constructor(
    readonly seed: string,
    readonly id: bigint,
    readonly name: string,
    readonly departments: readonly Department[],
    readonly members: readonly Member[],
    spaces: readonly Space[],
  ) {
    this.membersByVid = new Map(members.map((member) => [member.vid, member]));
    this.departmentsById = new Map(departments.map((department) => [department.id, department]));
    this.spaces = new Map(spaces.map((space) => [space.id, space]));
    this.laterIds = new Random(`${seed}, later`);
  }

  member(vid: bigint): Member | undefined {
    return this.membersByVid.get(vid);
  }

  department(id: bigint): Department | undefined {
    return this.departmentsById.get(id);
  }

  get root(): Department {
    return this.departments[0] as Department;
  }

  /** Whether the member is in the department or anywhere below it. */
  isWithin(member: Member, departmentId: bigint): boolean {
    return member.departmentIds.some((id) => {
      for (let at = this.department(id); at; at = this.department(at.parentId)) if (at.id === departmentId) return true;
      return false;
    });
  }

  /** The strongest right that any grant gives the member. */
  rightIn(space: Space, member: Member): number {
    let best: number = AuthType.kNoAuth;
    for (const { to, id, right } of space.grants) {
      if ((rightWeights.get(right) ?? 0) <= (rightWeights.get(best) ?? 0)) continue;
      if (to === "member" ? id === member.vid : this.isWithin(member, id)) best = right;
    }
    return best;
  }

  /** The newest first, as a new space takes the first place. */
  spacesOf(member: Member): Space[] {
    return [...this.spaces.values()]
      .reverse() // of two made in the same second, the later one comes first
      .filter((space) => this.rightIn(space, member) !== AuthType.kNoAuth)
      .sort((a, b) => b.createdAtS - a.createdAtS);
  }

  /** A space for the whole company. */
  addSpace(creator: Member, name: string): Space {
    const nowS = Math.floor(Date.now() / 1000);
    const space: Space = {
      id: String(this.laterIds.id()),
      type: SpaceType.normal,
      creator: creator.vid,
      createdAtS: nowS,
      grants: [
        { to: "member", id: creator.vid, right: AuthType.kManage },
        { to: "department", id: this.root.id, right: AuthType.kEdit },
      ],
      entries: [],
      pinnedAtS: new Map(),
      mutedBy: new Set(),
      name,
      changedAtS: nowS,
    };
    this.spaces.set(space.id, space);
    return space;
  }

  renameSpace(by: Member, spaceId: string, name: string): void {
    const space = this.spaces.get(spaceId);
    const right = space && this.rightIn(space, by);
    if (!space || right === AuthType.kNoAuth) throw new Refusal(noSuchSpace, "the space does not exist for this member");
    if (right !== AuthType.kManage) throw new Refusal(notAllowed, "only a manager renames a space");
    space.name = name;
    space.changedAtS = Math.floor(Date.now() / 1000);
  }

  /** Enciphers the member's copy of the directory, so it outlives a restart of the servers. */
  directoryKey(member: Member): string {
    return createHash("sha256").update(`${this.seed}, directory key, ${member.vid}`).digest("hex").slice(0, 32);
  }
}
