/*
 * Builds companies out of a seed: departments first, then members who belong to them, then spaces
 * granted to both, and last the documents, which need the finished company. All draws of a
 * `Random` come from one sequence, so one draw more or less, or two in another order, changes what
 * is grown after it. The first ten members get their shared spaces and rights by a fixed pattern,
 * the others by chance.
 */
import { SpaceType, Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import { Company } from "./company";
import type { Department, Member } from "./directory";
import { growDocuments, growHabits } from "./growDocuments";
import { growEntries } from "./growEntries";
import { growOwnSpaces } from "./growOwnSpaces";
import { Random } from "./random";
import type { Grant } from "./rights";
import { Space } from "./space";
import {
  companyName,
  departmentTree,
  firstDayS,
  givenNames,
  jobTitles,
  lastDayS,
  latinNames,
  officeAddress,
  secondCompanyName,
  secondDepartmentTree,
  sharedSpaceNames,
  surnames,
  type DepartmentTree,
} from "./words";

const memberCount = 320;
const secondMemberCount = 20;

/**
 * Grows a sample company: the same seed, the same company, down to ids and dates. Its first members belong to most of the
 * shared spaces, each with a different right in each: they are the ones that people try the program as.
 */
export function growCompany(seed: string): Company {
  const random = new Random(seed);
  const id = random.id();
  const departments = growDepartments(random, { [companyName]: departmentTree });
  const members = growMembers(random, departments, memberCount);
  const spaces = growSpaces(random, sharedSpaceNames, members, departments);
  const company = new Company(seed, id, companyName, departments, members, spaces);
  // Numbers of their own: what they grow leaves the rest as it is.
  growDocuments(new Random(`${seed}, documents`), company);
  growHabits(new Random(`${seed}, habits`), company);
  return company;
}

/** A small company, whose first member is somebody from the first one. */
export function growSecondCompany(seed: string, { vid: uin, ...person }: Member): Company {
  // The longer seed gives this company a sequence of its own, so it does not repeat the ids of the
  // first one.
  const ownSeed = `${seed}, second company`;
  const random = new Random(ownSeed);
  const id = random.id();
  const departments = growDepartments(random, { [secondCompanyName]: secondDepartmentTree });
  const [first, ...others] = growMembers(random, departments, secondMemberCount) as [Member, ...Member[]];
  // The order of the spreads matters: name, mail and the rest come from the known person, while
  // `vid` and the departments stay those grown here. The person's `vid` in the first company is
  // kept as `uin`.
  const members = [{ ...first, ...person, departmentIds: first.departmentIds, uin }, ...others];
  const spaces = growSpaces(random, ["报关资料", "船期与运价"], members, departments);
  const company = new Company(ownSeed, id, secondCompanyName, departments, members, spaces);
  growDocuments(random, company);
  return company;
}

const growSpaces = (
  random: Random,
  names: readonly string[],
  members: readonly Member[],
  departments: readonly Department[],
): Space[] => [
  ...names.map((name, place) => growSharedSpace(random, name, place, members, departments)),
  ...members.flatMap((member, place) => growOwnSpaces(random, member, place)),
];

function growDepartments(random: Random, topmost: DepartmentTree): Department[] {
  const grow = (tree: DepartmentTree, parentId: bigint): Department[] =>
    Object.entries(tree).flatMap(([name, below]) => {
      // The id is drawn before going deeper, because the departments below need it as `parentId`.
      // The topmost department thus comes first in the list, which `slice(1)` relies on elsewhere.
      const department = { id: random.id(), parentId, name };
      return [department, ...grow(below, department.id)];
    });
  return grow(topmost, 0n);
}

function growMembers(random: Random, departments: readonly Department[], count: number): Member[] {
  return Array.from({ length: count }, (_, place) => {
    const { name, englishName } = growPersonName(random, place);
    const vid = random.id();
    // NFD splits accents from their letters, and the pattern then drops them: "José Ruiz" becomes
    // "jose.ruiz".
    const mailName = englishName
      .normalize("NFD")
      .replace(/[^a-z ]/gi, "")
      .toLowerCase()
      .replaceAll(" ", ".");
    // What is derived from `vid` needs no further draw: one that ends in 0042 gives 42 in the mail
    // name, 0042 at the end of the phone number, position P7 and gender "0". Departments are
    // picked without the topmost one, and about 12 in 100 members get two or three.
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
      more: {
        account: `${mailName}.${vid % 1000n}`,
        phone: `0571-8800-${String(vid % 10_000n).padStart(4, "0")}`,
        position: `P${5n + (vid % 4n)}`,
        gender: String(vid % 2n),
        address: officeAddress,
      },
    };
  });
}

function growPersonName(random: Random, place: number): { name: string; englishName: string } {
  // Places 7, 19, 31 and so on take the Latin names in turn, starting over when they run out. No
  // name is drawn for these members.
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
  // Never one of the first ten, who would otherwise get a second grant beside their own.
  const creator = random.pick(members.slice(10));
  // Leaves out two of the ten, different ones from space to space: the members at 4 and 9 in space
  // 0, those at 3 and 8 in space 1.
  const regulars = members.slice(0, 10).filter((_, at) => (place + at) % 5 !== 4);
  // The right moves on by one with each space: the first member manages space 0, edits in space 1
  // and downloads in space 2. Members and departments picked by chance never get `kManage`, and
  // the creator is filtered out so as not to be granted twice.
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
  // Only members granted by name; those who come in through a department are not among them.
  const users = grants.flatMap((grant) => (grant.to === "member" ? [grant.id] : []));
  // Leaves at least thirty days between the creation and the last day for what happens in the
  // space.
  const createdAtS = random.between(firstDayS, lastDayS - 30 * 86_400);
  const id = String(random.id());
  const changedAtS = random.between(createdAtS, lastDayS);
  const space = new Space(id, SpaceType.spaceNormal, creator.vid, createdAtS, name, changedAtS, grants);
  growEntries(random, space, users, random.between(20, 160));
  // `filter` draws for all users before the first date is drawn. Drawing both in one loop would
  // change the sequence and everything grown afterwards.
  for (const vid of users.filter(() => random.chance(0.1))) space.pinnedAtS.set(vid, random.between(createdAtS, lastDayS));
  for (const vid of users) if (random.chance(0.08)) space.mutedBy.add(vid);
  return space;
}
