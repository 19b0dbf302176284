import { AuthType, SpaceType } from "@/common/wire/driveService";
import { Company, type Department, type Grant, type Member, type Space } from "./company";
import { growEntries } from "./growEntries";
import { Random } from "./random";
import {
  companyName,
  departmentTree,
  firstDayS,
  givenNames,
  jobTitles,
  lastDayS,
  latinNames,
  sharedSpaceNames,
  surnames,
  type DepartmentTree,
} from "./words";

const memberCount = 320;

/** Every member has one of each. */
const ownSpaces: ReadonlyArray<readonly [number, string]> = [
  [SpaceType.personal, "个人空间"],
  [SpaceType.trash, "回收站"],
  [SpaceType.document, "我创建的文档"],
  [SpaceType.sharedDocument, "我打开的文档"],
];

/**
 * Grows a sample company: the same seed, the same company, down to ids and dates. Its first members belong to most of the
 * shared spaces, each with a different right in each: they are the ones that people try the program as.
 */
export function growCompany(seed: string): Company {
  const random = new Random(seed);
  const id = random.id();
  const departments = growDepartments(random);
  const members = growMembers(random, departments);
  const spaces = [
    ...sharedSpaceNames.map((name, place) => growSharedSpace(random, name, place, members, departments)),
    ...members.flatMap((member, place) => growOwnSpaces(random, member, place)),
  ];
  return new Company(seed, id, companyName, departments, members, spaces);
}

function growDepartments(random: Random): Department[] {
  const grow = (tree: DepartmentTree, parentId: bigint): Department[] =>
    Object.entries(tree).flatMap(([name, below]) => {
      const department = { id: random.id(), parentId, name };
      return [department, ...grow(below, department.id)];
    });
  return grow({ [companyName]: departmentTree }, 0n);
}

function growMembers(random: Random, departments: readonly Department[]): Member[] {
  return Array.from({ length: memberCount }, (_, place) => {
    const { name, englishName } = growPersonName(random, place);
    const vid = random.id();
    const mailName = englishName
      .normalize("NFD")
      .replace(/[^a-z ]/gi, "")
      .toLowerCase()
      .replaceAll(" ", ".");
    return {
      vid,
      name,
      englishName,
      email: `${mailName}.${vid % 1000n}@chengyu.example`,
      mobile: `1${random.between(30, 99)}${String(random.between(0, 99_999_999)).padStart(8, "0")}`,
      jobTitle: random.pick(jobTitles),
      departmentIds: random
        .pickSome(departments.slice(1), random.chance(0.12) ? random.between(2, 3) : 1)
        .map((department) => department.id),
    };
  });
}

function growPersonName(random: Random, place: number): { name: string; englishName: string } {
  const latin = place % 12 === 7 ? latinNames[Math.floor(place / 12) % latinNames.length] : undefined;
  if (latin) return { name: latin, englishName: latin };
  const [surname, spelledSurname] = random.pick(surnames);
  const [given, spelledGiven] = random.pick(givenNames);
  return { name: surname + given, englishName: `${spelledSurname} ${spelledGiven}` };
}

function growSharedSpace(
  random: Random,
  name: string,
  place: number,
  members: readonly Member[],
  departments: readonly Department[],
): Space {
  const rights = [AuthType.kManage, AuthType.kEdit, AuthType.kDownload, AuthType.kPreviewOnly];
  const creator = random.pick(members.slice(10));
  const regulars = members.slice(0, 10).filter((_, at) => (place + at) % 5 !== 4);
  const grants: Grant[] = [
    { to: "member", id: creator.vid, right: AuthType.kManage },
    ...regulars.map((member, at): Grant => ({ to: "member", id: member.vid, right: rights[(place + at) % 4] as number })),
    ...random
      .pickSome(members.slice(10), random.between(2, 12))
      .filter((member) => member !== creator)
      .map((member): Grant => ({ to: "member", id: member.vid, right: random.pick(rights.slice(1)) })),
    ...random
      .pickSome(departments.slice(1), random.between(0, 2))
      .map((department): Grant => ({ to: "department", id: department.id, right: random.pick(rights.slice(1)) })),
  ];
  const users = grants.flatMap((grant) => (grant.to === "member" ? [grant.id] : []));
  const createdAtS = random.between(firstDayS, lastDayS - 30 * 86_400);
  const space = { id: String(random.id()), createdAtS };
  return {
    ...space,
    type: SpaceType.normal,
    name,
    creator: creator.vid,
    changedAtS: random.between(createdAtS, lastDayS),
    grants,
    entries: growEntries(random, space, users, random.between(20, 160)),
    pinnedAtS: new Map(users.filter(() => random.chance(0.1)).map((vid) => [vid, random.between(createdAtS, lastDayS)])),
    mutedBy: new Set(users.filter(() => random.chance(0.08))),
  };
}

function growOwnSpaces(random: Random, member: Member, place: number): Space[] {
  return ownSpaces.map(([type, name]) => {
    const space = { id: String(random.id()), createdAtS: random.between(firstDayS, firstDayS + 86_400) };
    const entryCount = type === SpaceType.personal && place < 10 ? 60 : 0;
    return {
      ...space,
      type,
      name,
      creator: member.vid,
      changedAtS: space.createdAtS,
      grants: [{ to: "member", id: member.vid, right: AuthType.kManage }],
      entries: growEntries(random, space, [member.vid], entryCount),
      pinnedAtS: new Map(),
      mutedBy: new Set(),
    };
  });
}
