/*
 * Answers questions about departments and members from the stored directory, and maps its rows to
 * the shapes that pages use. Methods take the company from the directory at each call, so nothing
 * is kept between calls. Lists of members go through readMembers, which drops repeats and sorts.
 * Questions about one member's departments go through readDepartmentsOf, and details through
 * addPlace, which joins the member with their place in one department. Where a member has no main
 * department, readMainDepartments puts the first linked one in its stead.
 */
import type {
  ContactInfo,
  DepartmentInfo,
  DepartmentMap,
  MemberDepartment,
  MemberDetail,
  PartyDepartment,
  TreeMember,
} from "@/common/contract/partyManager";
import { Logger } from "@/common/logsink";
import type { ContactDepartment } from "@/node/model/db_model/contact_domain_model/ContactDepartment";
import type { ContactUser } from "@/node/model/db_model/contact_domain_model/ContactUser";
import type { ListedMember } from "@/node/model/db_model/contact_domain_model/ContactUserToDepartmentController";
import { toDepartment, toMemberDepartment, toTreeMember } from "@/node/service/party/records";
import type { StoredDirectory } from "@/node/service/party/StoredDirectory";

/** The highest comes first. An order of 0 is stored as nothing. */
const readOrder = (order: string): number => Number.parseInt(order, 10) || 0;

/** Departments and members of the stored directory, by their ids. */
export class DirectoryLists {
  private readonly log = new Logger("DirectoryLists");

  constructor(private readonly directory: StoredDirectory) {}

  async getDepartments(parentId: string | number): Promise<PartyDepartment[]> {
    const { departments, corpId } = this.directory;
    // The parent may come as a number, while the query is given text.
    return (await departments.getDepartmentByParentId(corpId, String(parentId))).map(toDepartment);
  }

  async getUsers(partyIds: readonly string[]): Promise<TreeMember[]> {
    try {
      const members = await this.readMembers(partyIds);
      this.log.info(`getUsers, members: ${members.length}`);
      return members.map(toTreeMember);
    } catch (error) {
      this.log.error("getUsers", error);
      throw error;
    }
  }

  getUsersCount(partyIds: readonly string[]): Promise<number> {
    const { links, corpId } = this.directory;
    return links.getUserByPartyIdCount(corpId, partyIds);
  }

  async getUsersCountAndUserInfoList(
    partyIds: readonly string[],
    { needLastPersonCount = 0 }: { readonly needLastPersonCount?: number } = {},
  ): Promise<{ userUinCount: number; memberInfoList: TreeMember[] }> {
    const userUinCount = await this.getUsersCount(partyIds);
    const memberInfoList: TreeMember[] = [];
    // Departments are read one by one, so that reading stops once there are enough members. With 5
    // wanted and departments of 3 and 4 members, the first gives 3 and the second its first 2. The
    // default of 0 reads no members and leaves just the count.
    for (const partyId of partyIds) {
      const missing = needLastPersonCount - memberInfoList.length;
      if (missing <= 0) break;
      memberInfoList.push(...(await this.getUsers([partyId])).slice(0, missing));
    }
    this.log.info(`getUsersCountAndUserInfoList, members: ${userUinCount}, given: ${memberInfoList.length}`);
    return { userUinCount, memberInfoList };
  }

  async getUserDetail(vid: string, partyId?: string): Promise<MemberDetail> {
    const { users, corpId } = this.directory;
    const user = await users.getUserDetail(corpId, vid);
    // An empty partyId counts as none and gives way to the main department. With a partyId the
    // member need not be stored: the answer then holds the place alone. With neither, addPlace
    // throws.
    return this.addPlace(vid, user, partyId || user?.main_partyid);
  }

  async getCurrentLoginUserDetail(): Promise<MemberDetail> {
    const { vid } = this.directory;
    // getUserProfile has already replaced a missing main department, so main_partyid is undefined
    // here only when the member is not stored, and that makes addPlace throw.
    const user = await this.getUserProfile(vid);
    return this.addPlace(vid, user, user?.main_partyid);
  }

  async getUserProfile(vid: string): Promise<ContactUser | undefined> {
    const { users, corpId } = this.directory;
    const user = await users.getUserDetail(corpId, vid);
    // Changes the row that was just read, not the store. A main_partyid of "0" with links to "3"
    // and "5", in that order, becomes "3"; without any link it becomes "".
    if (user) user.main_partyid = (await this.readMainDepartments([user])).get(vid) ?? "";
    return user;
  }

  async getPartyIdParentIdList(): Promise<DepartmentMap> {
    const { departments, corpId } = this.directory;
    this.log.info("getPartyIdParentIdList, company: ", corpId);
    const rows = await departments.getPartyIdParentIdList(corpId);
    const children = new Map<string, Set<string>>();
    // Gathers the children by parent. Rows for "2" and "3", both under "1", end as "1" with ["2",
    // "3"]; the set keeps a repeated row from listing a child twice.
    for (const { partyid, parentid } of rows) children.set(parentid, (children.get(parentid) ?? new Set()).add(partyid));
    // Within an entry of partyIdToParentId, partyid is the parent and selfPartyid the department
    // itself, which is also the key.
    return {
      partyIdToParentId: Object.fromEntries(
        rows.map(({ partyid, parentid, party_name: partyname, level }) => [
          partyid,
          { partyid: parentid, partyname, selfPartyid: partyid, level },
        ]),
      ),
      parentIdToPartyId: Object.fromEntries([...children].map(([parentId, ids]) => [parentId, [...ids]])),
    };
  }

  async getPartyListByUin(vid: string): Promise<MemberDepartment[]> {
    return (await this.readDepartmentsOf(vid)).map(toMemberDepartment);
  }

  async getPartyIdListByUin(vid: string): Promise<string[]> {
    return (await this.readDepartmentsOf(vid)).map(({ partyid }) => partyid);
  }

  /** A department of the company names its counterpart in the partner's tree. */
  async getPartyDaulIdListByUin(vid: string): Promise<string[]> {
    const { departments, corpId } = this.directory;
    const counterparts = (await this.readDepartmentsOf(vid)).map(({ dual_id }) => dual_id);
    // The counterparts are looked up in the store, so an id without a department there drops out
    // instead of being handed on.
    return (await departments.getDepartmentByPartyId(corpId, counterparts)).map(({ partyid }) => partyid);
  }

  async getPartyIdMapByUinList(vids: readonly string[]): Promise<Record<string, string[]>> {
    const { links, corpId } = this.directory;
    // Every vid asked for gets an entry up front, so a member without departments has an empty
    // list and not a missing key. Keys are made strings to match the uin of the links.
    const partyIds = new Map(vids.map((vid) => [String(vid), [] as string[]]));
    for (const { uin, partyid } of await links.getUserByUinList(corpId, vids)) partyIds.get(uin)?.push(partyid);
    return Object.fromEntries(partyIds);
  }

  async getMemberInfoList({
    type,
    memberList,
  }: {
    readonly type: number;
    readonly memberList: readonly string[];
  }): Promise<Array<TreeMember | PartyDepartment> | undefined> {
    const { users, departments, corpId } = this.directory;
    this.log.info("getMemberInfoList", { type, memberList });
    // Type 1 asks for members and type 2 for departments. Another type gives undefined, which
    // differs from the empty list for ids that were not found.
    if (type === 1) return (await users.getUserByUinList(corpId, memberList)).map(toTreeMember);
    if (type === 2) return (await departments.getDepartmentByPartyId(corpId, memberList)).map(toDepartment);
    return undefined;
  }

  async getContactsInfo({
    contacts = [],
    departments = [],
  }: {
    readonly contacts?: readonly string[];
    readonly departments?: readonly string[];
  }): Promise<{ contacts: ContactInfo[]; departments: DepartmentInfo[] }> {
    try {
      const directory = this.directory;
      const users = await directory.users.getUserByUinList(directory.corpId, contacts);
      const rows = await directory.departments.getDepartmentByPartyId(directory.corpId, departments);
      const noCircle = { circleId: "", corpName: "" } as const;
      return {
        contacts: users.map((user) => {
          const member = toTreeMember(user);
          const { userId: vid, iconurl: imageUrl } = member;
          // The same id goes out as userId, id and vid, and the same picture as iconurl and
          // imageUrl. The spread of noCircle stands last, so its empty values hold whatever the
          // member brings.
          return { ...member, id: vid, vid, en_name: user.english_name, imageUrl, isPersonalCorp: false, ...noCircle };
        }),
        departments: rows.map((row) => ({ ...toMemberDepartment(row), ...noCircle })),
      };
    } catch (error) {
      this.log.error("getContactsInfo", error);
      throw error;
    }
  }

  /** In the order in which the departments show their members; with a text those whose shown name holds it. */
  async readMembers(partyIds: readonly string[], text?: string): Promise<ListedMember[]> {
    // Members are sorted by partymember_order, then by disp_order, both from high to low, and then
    // by lower-case name. Orders 5/0, 5/2 and 9/0 come out as 9/0, 5/2, 5/0. The orders are
    // compared as numbers, so 10 stands before 9, and text without a number counts as 0.
    const { links, corpId } = this.directory;
    // Keyed by uin, since a member of several of the departments has several rows. One entry is
    // left, with the orders of the last row.
    const members = new Map((await links.getMembersByPartyId(corpId, partyIds, text)).map((member) => [member.uin, member]));
    // Departments have thousands of members: what is compared is worked out once for each.
    return Array.from(members.values(), (member) => ({
      member,
      orders: [readOrder(member.partymember_order), readOrder(member.disp_order)] as const,
      name: `${member.english_name}${member.name}`.toLowerCase(),
    }))
      .sort(
        (one, other) =>
          other.orders[0] - one.orders[0] ||
          other.orders[1] - one.orders[1] ||
          Number(one.name > other.name) - Number(one.name < other.name),
      )
      .map(({ member }) => member);
  }

  /** For each member the main department, or the first one when there is no main one. */
  async readMainDepartments(users: readonly ContactUser[]): Promise<Map<string, string | undefined>> {
    // Both "" and "0" mean that there is no main department.
    const hasMain = ({ main_partyid }: ContactUser): boolean => main_partyid !== "" && main_partyid !== "0";
    // Links are looked up just for members without a main department, in one query for all of
    // them.
    const first = await this.getPartyIdMapByUinList(users.filter((user) => !hasMain(user)).map(({ uin }) => String(uin)));
    // A member with neither a main department nor a link still has an entry, whose value is
    // undefined. The keys are strings, so callers must look up with String(uin).
    return new Map(users.map((user) => [String(user.uin), hasMain(user) ? user.main_partyid : first[String(user.uin)]?.[0]]));
  }

  /** Those that are still there, the member's first one first. */
  private async readDepartmentsOf(vid: string): Promise<ContactDepartment[]> {
    const { departments, links, corpId } = this.directory;
    const partyIds = await links.getPartyIdListByUin(corpId, vid);
    const rows = new Map((await departments.getDepartmentByPartyId(corpId, partyIds)).map((row) => [row.partyid, row]));
    // The links give the order and the rows give the content. Ids "5", "3" and "9" without a
    // stored "9" give the rows of "5" and "3"; the empty list makes flatMap skip the gap.
    return partyIds.flatMap((partyId) => rows.get(partyId) ?? []);
  }

  private async addPlace(vid: string, user: ContactUser | undefined, partyId: string | undefined): Promise<MemberDetail> {
    // Only undefined means that nobody was found. An empty id is let through: it belongs to a
    // stored member without a department.
    if (partyId === undefined) throw new Error(`the directory has no member ${vid}`);
    const { links, corpId } = this.directory;
    const [place] = await links.getUserGroupDetail(corpId, vid, partyId);
    // Copies into a new object, so the user row stays unchanged. The place comes last and wins
    // where both have a field; a missing user or place adds nothing.
    return Object.assign({}, user, place);
  }
}
