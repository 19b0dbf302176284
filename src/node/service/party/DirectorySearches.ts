/*
 * Finds members and departments by text in the stored directory, and adds the recent contacts that
 * the server knows. Searches for members by name run through searchMembers, which gives each hit a
 * department. Queries over lists of departments by root run through findUnderRoots, which turns
 * links into one entry per member and department. Those latter queries are wrapped in attempt, so
 * their failures end as undefined, while the other searches let failures reach the caller.
 */
import type {
  DepartmentMap,
  PartyDepartment,
  PartyListMap,
  RecentContact,
  RootedMember,
  SearchedMember,
  TreeMember,
} from "@/common/contract/partyManager";
import { Logger } from "@/common/logsink";
import { TimingLogger } from "@/common/TimingLogger";
import { Vorlix_GetInfoFunc } from "@/common/wire/account";
import { Vorlix_ListFunc as ListFunc } from "@/common/wire/directory";
import type { ContactDepartment } from "@/node/model/db_model/contact_domain_model/ContactDepartment";
import type { ContactUser } from "@/node/model/db_model/contact_domain_model/ContactUser";
import { disk, Vorlix_GetInfoReq } from "@/node/model/logic_model/disk";
import type { Vorlix_Member } from "@/node/model/logic_model/diskcomm";
import type { RestClient } from "@/node/model/logic_model/endpoint";
import type { DirectoryLists } from "@/node/service/party/DirectoryLists";
import { displayName, showName, toDepartment, toTreeMember } from "@/node/service/party/records";
import type { StoredDirectory } from "@/node/service/party/StoredDirectory";
import { SqliteUtils } from "@/node/lib/SqliteUtils";

/**
 * The server may send vid as a number or as text. It is made a string before use, because ids are
 * compared strictly.
 */
type RecentItem = { readonly vid: string | number; readonly name: string; readonly alias?: string; readonly avatar: string };

/** Looks for departments and members by name, in the store and among those whom the server knows as recent contacts. */
export class DirectorySearches {
  private readonly log = new Logger("DirectorySearches");

  constructor(
    private readonly directory: StoredDirectory,
    private readonly rest: RestClient,
    private readonly lists: Pick<DirectoryLists, "readMembers" | "readMainDepartments">,
  ) {}

  /** Failures are logged, and give nothing. */
  getUsersMap(parties: PartyListMap): Promise<RootedMember[] | undefined> {
    return this.attempt("getUsersMap", () =>
      this.findUnderRoots(parties, ({ users, corpId }, vids) => users.getUserByUinList(corpId, vids)),
    );
  }

  /** The key is a pattern: "%" stands for any text. Failures are logged, and give nothing. */
  searchUsersMap(key: string, parties: PartyListMap): Promise<Array<PartyDepartment | RootedMember> | undefined> {
    return this.attempt("searchUsersMap", async () => {
      const { departments, corpId } = this.directory;
      // The departments of all roots are searched together. The root plays no part in department
      // hits; only members carry a rootPartyId.
      const rows = await departments.searchDepartmentByPartyId(corpId, Object.values(parties).flat(), key);
      const members = await this.findUnderRoots(parties, ({ users }, vids) => users.searchUserByUinList(corpId, key, vids));
      return [...rows.map(toDepartment), ...members];
    });
  }

  async searchUsers(key: string, isPartner = false): Promise<Array<RecentContact | SearchedMember>> {
    const escapedKey = SqliteUtils.sqliteEscape(key);
    const found = await this.searchMembers(escapedKey, isPartner);
    // Nothing catches a failure here, so when the server cannot be asked the whole search fails,
    // stored hits included.
    const recent = await this.askForRecentContacts({ limit: 50, search_key: escapedKey });
    const recentIds = new Set(recent.map(({ userId }) => userId));
    // Recent contacts come first, and a stored hit with the same userId is left out. If member "7"
    // is in both, the entry from the server stays, which has a name and an icon but no department.
    return [...recent, ...found.filter(({ userId }) => !recentIds.has(userId))];
  }

  async searchUserDepartment(key: string, isPartner = false): Promise<Array<SearchedMember | ContactDepartment>> {
    // searchDepartment escapes the key by itself, so it gets the plain one; an escaped key would
    // be escaped twice.
    return [...(await this.searchMembers(SqliteUtils.sqliteEscape(key), isPartner)), ...(await this.searchDepartment(key))];
  }

  searchDepartment(key: string): Promise<ContactDepartment[]> {
    const { departments, corpId } = this.directory;
    return departments.searchDepartment(corpId, SqliteUtils.sqliteEscape(key));
  }

  /** In the department and everything below it. */
  async searchUserDepartmentByPartyId(
    partyId: string,
    key: string,
    { parentIdToPartyId }: Pick<DepartmentMap, "parentIdToPartyId">,
  ): Promise<Array<TreeMember | PartyDepartment>> {
    const { departments, corpId } = this.directory;
    // Starts with the department and adds its children, then theirs. With "1" over "2" and "2"
    // over "4", a start at "1" ends with all three. A set visits what is added during the walk and
    // ignores what it already holds, so even a loop in the tree comes to an end.
    const partyIds = new Set([String(partyId)]);
    for (const id of partyIds) for (const child of parentIdToPartyId[id] ?? []) partyIds.add(child); // it grows as it is walked
    const rows = await departments.searchDepartmentByPartyId(corpId, [...partyIds], key);
    const members = await this.lists.readMembers([...partyIds], key);
    return [...members.map(toTreeMember), ...rows.map(toDepartment)];
  }

  /** The member alone when there are none. */
  async getRecentContacts(): Promise<RecentContact[]> {
    try {
      const recent = await this.askForRecentContacts({ limit: 5 });
      // The member's own record is read only when the server answers with an empty list. A failed
      // request is logged and rethrown below.
      if (recent.length > 0) return recent;
      const { users, corpId, vid } = this.directory;
      const own = await users.getUserDetail(corpId, vid);
      if (!own) throw new Error(`the directory has no member ${vid}`);
      return [{ userId: vid, name: displayName(own), iconurl: own.iconurl }];
    } catch (error) {
      this.log.error("getRecentContacts", error);
      throw error;
    }
  }

  /** From the server, for members who are not in the store. */
  async getProfileDetailInfoFromCGI({ vid: wanted }: { readonly vid: string }): Promise<Vorlix_Member | undefined> {
    // Here vid is the member who asks, and wanted the one asked about.
    const { corpId: corpid, vid } = this.directory;
    const request = new Vorlix_GetInfoReq({ func: Vorlix_GetInfoFunc.kGetProfile, corpid, vid, vids: [wanted] });
    // Undefined when the reply lists no member.
    return (await disk.getinfo(this.rest, request)).members[0];
  }

  private async searchMembers(escapedKey: string, isPartner: boolean): Promise<SearchedMember[]> {
    const { users, corpId } = this.directory;
    const found = await users.searchUser(corpId, escapedKey, isPartner);
    // One call for all hits, so links are not queried member by member.
    const departmentIds = await this.lists.readMainDepartments(found);
    return found.map((user) => {
      // The map has string keys, so the uin is converted for the lookup.
      const departmentId = departmentIds.get(String(user.uin));
      return { departmentId, main_partyid: departmentId, ...toTreeMember(user) };
    });
  }

  private async askForRecentContacts(query: { limit: number; search_key?: string }): Promise<RecentContact[]> {
    const { corpId, vid } = this.directory;
    const reply = await this.rest.post("diskaddr/list", { func: ListFunc.kListRecentContacts, vid, corp_id: corpId, ...query });
    // A reply without a body, a list or items counts as no recent contacts, not as a failure.
    const { recent_list } = (reply?.body ?? {}) as { readonly recent_list?: { readonly items?: readonly RecentItem[] } };
    return (recent_list?.items ?? []).map((item) => ({
      userId: String(item.vid),
      name: showName(item.alias, item.name),
      iconurl: item.avatar,
    }));
  }

  /** A member once for each listed department that has them, with the root whose list that department is in. */
  private async findUnderRoots(
    parties: PartyListMap,
    find: (directory: StoredDirectory, vids: readonly string[]) => Promise<ContactUser[]>,
  ): Promise<RootedMember[]> {
    const directory = this.directory;
    // Maps each department to one root, the first that lists it. If root A lists "2" and "3" and
    // root B lists "3" and "4", then "3" belongs to A, and its members are not given a second time
    // for B.
    const roots = new Map<string, string>();
    for (const [root, partyIds] of Object.entries(parties))
      for (const partyId of partyIds) if (!roots.has(partyId)) roots.set(partyId, root);
    // One place for each link between a member and a listed department, so a uin can occur more
    // than once.
    const places = await directory.links.getUserByPartyId(directory.corpId, [...roots.keys()]);
    const found = await find(
      directory,
      places.map(({ uin }) => uin),
    );
    // Starts an empty list for each member found, then fills it from the places. With the roots
    // above, a member of "2" and "4" gets A and B and so appears twice. Places of members whom
    // find left out, say because the name did not match, are skipped. The uin must have the same
    // type in links and users, since a map compares strictly.
    const rootsOf = new Map(found.map(({ uin }) => [uin, [] as Array<string | undefined>]));
    for (const { uin, partyid } of places) rootsOf.get(uin)?.push(roots.get(partyid));
    return found.flatMap((user) => (rootsOf.get(user.uin) ?? []).map((rootPartyId) => ({ ...toTreeMember(user), rootPartyId })));
  }

  /**
   * Undefined means that the query failed, while an empty list means that it found nothing.
   * Timings are written only for a query that succeeds.
   */
  private async attempt<Result>(name: string, query: () => Promise<Result>): Promise<Result | undefined> {
    const timings = new TimingLogger(`PartyManager ${name}`);
    try {
      const result = await query();
      timings.addSplit("found");
      timings.dumpToLog();
      return result;
    } catch (error) {
      this.log.info(name, error);
      return undefined;
    }
  }
}
