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
  /** What administrators enter besides. */
  readonly more?: Readonly<Partial<Record<"account" | "phone" | "address" | "position" | "gender" | "countryCode", string>>>;
  /** Has yet to confirm how colleagues see them. */
  readonly isInvited?: boolean;
  /** The person's account, when that is known by the member id in another company. */
  readonly uin?: bigint;
};

export const uinOf = ({ uin, vid }: Member): bigint => uin ?? vid;

/** Who works where. */
export class Directory {
  private readonly membersByVid: Map<bigint, Member>;
  private readonly departmentsById: Map<bigint, Department>;
  private everyMember: Member[];
  private everyDepartment: Department[];

  constructor(departments: readonly Department[], members: readonly Member[]) {
    this.everyMember = [...members];
    this.everyDepartment = [...departments];
    this.membersByVid = new Map(members.map((member) => [member.vid, member]));
    this.departmentsById = new Map(departments.map((department) => [department.id, department]));
  }

  get members(): readonly Member[] {
    return this.everyMember;
  }

  get departments(): readonly Department[] {
    return this.everyDepartment;
  }

  /** Adds them, or changes who has that id already and stays the same object. */
  putMember(member: Member): Member {
    const known = this.membersByVid.get(member.vid);
    if (known) return Object.assign(known, member);
    this.membersByVid.set(member.vid, member);
    this.everyMember.push(member);
    return member;
  }

  dropMember({ vid }: Member): void {
    this.membersByVid.delete(vid);
    this.everyMember = this.everyMember.filter((member) => member.vid !== vid);
  }

  putDepartment(department: Department): Department {
    const known = this.departmentsById.get(department.id);
    if (known) return Object.assign(known, department);
    this.departmentsById.set(department.id, department);
    this.everyDepartment.push(department);
    return department;
  }

  dropDepartment({ id }: Department): void {
    this.departmentsById.delete(id);
    this.everyDepartment = this.everyDepartment.filter((department) => department.id !== id);
  }

  member(vid: bigint): Member | undefined {
    return this.membersByVid.get(vid);
  }

  nameOf(vid: bigint): string {
    return this.member(vid)?.name ?? "";
  }

  department(id: bigint): Department | undefined {
    return this.departmentsById.get(id);
  }

  get root(): Department {
    return this.departments[0] as Department;
  }

  /** The department and those above it. */
  *lineOf(departmentId: bigint): Generator<bigint> {
    for (let at = this.department(departmentId); at; at = this.department(at.parentId)) yield at.id;
  }

  /** Whether the member is in the department or anywhere below it. */
  isWithin(member: Member, departmentId: bigint): boolean {
    return member.departmentIds.some((id) => [...this.lineOf(id)].includes(departmentId));
  }

  /** The first member runs the company's drive. */
  isAdministrator(member: Member): boolean {
    return member === this.members[0];
  }
}
