/*
 * Works out from the directory in the store where departments lie, and combines that with what the
 * Api answers about people. A route runs from the top down to a department, and one department
 * lies in another when its route leads through the other's; the local count and the inheritance of
 * rights both rest on that test. Questions about a department's people first widen it to what lies
 * below. The parent and child maps are read from the store at each call, so a directory that
 * arrives later is used without calling `useMembers` again.
 */
import type { TreeMember } from "@/common/contract/partyManager";
import type { MemberEntry } from "@/common/contract/rights";
import { partner } from "@/common/packageFacts";
import { RoleCodes } from "@/renderer/items/DriveConstants";
import { leadsThrough, routeOf, withDescendants, type Route } from "@/renderer/members/departmentTree";
import type { DirectoryEntry } from "@/renderer/platform/api/halyx";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

/** A member or department of a list, as the server has it or as pages choose it. */
export type ListedMember = Partial<Pick<MemberEntry, "id" | "type" | "group_id" | "group_party_id">> & {
  readonly userId?: string;
  readonly departmentId?: string;
};
type Routes = Readonly<Record<string, Route>>;
type MemberRoutes = Readonly<Record<string, readonly Route[]>>;
type Inheritance = { readonly inhertDeparentId: string; readonly inhertDeparentRoute: Route };

const logger = new Logger("renderer/mixins/mixinUtil");

/**
 * An entry of another type, or without one, is treated as a member.
 */
const isDepartment = ({ type }: ListedMember): boolean => type === RoleCodes.kSpaceInternalParty;
/**
 * `departmentId` goes before `userId`, and that before `id`; an entry with none of them drops out.
 */
const idsOf = (list: readonly ListedMember[]): readonly string[] =>
  list.flatMap(({ id, userId, departmentId }) => departmentId ?? userId ?? id ?? []);

/** The company's directory as far as this window has it, and what follows for the members of a space. */
export function useMembers() {
  const { Api, AppIPC, Logic } = usePlatform();
  const store = useStore();
  const parents = () => store.state.contact.partyIdParentIdObject.partyIdToParentId ?? {};
  const children = () => store.state.contact.partyIdParentIdObject.parentIdToPartyId ?? {};
  const below = (partyId: string): readonly string[] => withDescendants([partyId], children());
  const partyListMap = (partyIds: readonly string[]) => Object.fromEntries(partyIds.map((id) => [id, below(id)]));

  const getDepartmentRouteMap = (partyIds: readonly string[]): Routes =>
    Object.fromEntries(partyIds.map((id) => [id, routeOf(id, parents())]));

  /** A member of several departments has several routes. */
  async function getMemberRouteMap(memberIds: readonly string[]): Promise<MemberRoutes> {
    const parties = memberIds.length > 0 ? await Api.getPartyIdMapByUinList({ uinList: memberIds }) : {};
    // Each id asked for gets a key, with an empty list when the answer has no departments for it.
    return Object.fromEntries(memberIds.map((id) => [id, (parties?.[id] ?? []).map((partyId) => routeOf(partyId, parents()))]));
  }

  /** Who of them belongs to one of the departments anyway. */
  async function membersWithin(memberIds: readonly string[], partyIds: readonly string[]): Promise<readonly string[]> {
    if (partyIds.length === 0) return [];
    const departments = Object.values(getDepartmentRouteMap(partyIds));
    const routes = await getMemberRouteMap(memberIds);
    // One matching route is enough, and filtering the ids keeps a member of several departments
    // from appearing once per route.
    return memberIds.filter((id) => routes[id]?.some((route) => departments.some((part) => leadsThrough(route, part))));
  }

  const mx_getUsersCountAndUserInfoList = async (
    partyIds: readonly string[],
    options?: { readonly needLastPersonCount?: number },
  ): Promise<{ readonly userUinCount?: number; readonly memberInfoList?: readonly TreeMember[] }> => {
    // As long as the child map is empty nothing is asked, and the caller gets an empty object,
    // which `countMembers` reads as 0.
    const userPartyId = Object.keys(children()).length > 0 ? withDescendants(partyIds, children()) : [];
    return (userPartyId.length > 0 && (await Api.getUsersCountAndUserInfoList({ userPartyId, options }))) || {};
  };

  /** A member who is listed and sits in a listed department counts once; who has left a department's space doesn't count. */
  async function countMembers(authList: readonly ListedMember[], quitList: readonly string[]): Promise<number> {
    const partyIds = idsOf(authList.filter(isDepartment));
    const listed = idsOf(authList.filter((entry) => !isDepartment(entry)));
    const known = listed.length > 0 ? await Api.getMemberInfoList({ type: 1, list: listed }) : [];
    // Ids missing from the answer drop out, except when it names nobody at all: then the listed
    // ids count as they stand.
    const memberIds = known.length > 0 ? known.flatMap(({ userId }) => userId ?? []) : listed;
    // Listed members inside a listed department come off here because `userUinCount` holds them
    // already. With two listed and one of them inside, 1 is left.
    const alone = memberIds.length - (await membersWithin(memberIds, partyIds)).length;
    if (partyIds.length === 0) return alone;

    const { userUinCount = 0 } = await mx_getUsersCountAndUserInfoList(partyIds, { needLastPersonCount: 0 });
    // Someone who has left but is also listed by name isn't taken off.
    const gone = quitList.filter((id) => !memberIds.includes(id));
    // Only leavers from these departments are in `userUinCount`. With nobody listed alone, three
    // people in the department, and two leavers of whom one sits elsewhere, this gives 0 + 3 - 1 =
    // 2.
    return alone + userUinCount - (await membersWithin(gone, partyIds)).length;
  }

  return {
    isWinPlatform: Logic.isWindows(),
    isMacPlatform: !Logic.isWindows(),

    mx_getRouteByPartyId: (partyId: string, among = parents()): Route => routeOf(partyId, among),
    mx_getAllUsersByPartyId: async (partyId: string) => (await Api.getUsers({ userPartyId: below(partyId) })) ?? [],
    mx_getAllUsersByPartyIds: async (partyIds: readonly string[]) =>
      (partyIds.length > 0 && (await Api.getUsersMap({ partyListMap: partyListMap(partyIds) }))) || [],
    mx_searchUsersByPartyIds: async (searchContent: string, partyIds: readonly string[]) =>
      (partyIds.length > 0 && (await Api.searchUsersMap({ searchContent, partyListMap: partyListMap(partyIds) }))) || [],
    mx_getAllUsersCountByPartyId: async (partyId: string) => (await Api.getUsersCount({ userPartyId: below(partyId) })) ?? 0,
    mx_getUsersCountAndUserInfoList,
    mx_getMemberInfoByVid: async (vid: string): Promise<Partial<DirectoryEntry>> =>
      (await Api.getMemberInfoList({ type: 1, list: [vid] }))[0] ?? {},

    getDepartmentRouteMap,
    getMemberRouteMap,
    /** From which department each member has their right: the deepest one, of equally deep ones that of the higher order. */
    computedMembersWhichInDepartment: async (
      memberIds: readonly string[],
      departmentRoutes: Routes,
      departmentOrder: Readonly<Record<string, number>>,
    ): Promise<Readonly<Record<string, Inheritance>>> => {
      // Longer routes come first; at equal length the higher number in `departmentOrder` wins, and
      // a missing one counts as 0. The `find` below takes the first match, so this order decides
      // who gets what.
      const departments = Object.entries(departmentRoutes).toSorted(
        ([one, route], [other, otherRoute]) =>
          otherRoute.length - route.length || (departmentOrder[other] ?? 0) - (departmentOrder[one] ?? 0),
      );
      if (departments.length === 0) return {};
      const routes = await getMemberRouteMap(memberIds);
      const inherited = memberIds.flatMap((memberId) => {
        const from = departments.find(([, part]) => routes[memberId]?.some((route) => leadsThrough(route, part)));
        // A member in none of the departments gets no entry.
        return from ? [[memberId, { inhertDeparentId: from[0], inhertDeparentRoute: from[1] }] as const] : [];
      });
      return Object.fromEntries(inherited);
    },

    /** By the directory on this machine; 0 when it can't tell. */
    mx_getMemberSumInSpace: (authList: readonly ListedMember[] = [], quitList: readonly string[] = []): Promise<number> =>
      countMembers(authList, quitList).catch((error: unknown) => {
        logger.error("getMemberListAndSum err:", error);
        return 0;
      }),

    /** As Halyx counts them; 0 when it can't tell. */
    getMemberSumByAuthList: async (authList: readonly ListedMember[] = [], quitList: readonly string[] = []): Promise<number> => {
      if (authList.length === 0) return 0;
      const departments = authList.filter(isDepartment);
      // A department with both group ids is sent here as well as in `partyList`; one that lacks
      // either goes in `partyList` alone.
      const groupPartyList = departments.flatMap(({ id, group_id, group_party_id }) =>
        group_id && group_party_id ? [{ id, groupId: group_id, groupPartyId: group_party_id }] : [],
      );
      const vidList = idsOf(authList.filter((entry) => !isDepartment(entry)));
      const fields = { partyList: idsOf(departments), vidList, groupPartyList, quitList };
      try {
        const { num = 0 } = await AppIPC.request<{ num?: number }>("halyx/getUserCountForNimbra", fields, { timeout: 2_000 });
        return num;
      } catch (error) {
        logger.error("getMemberSumByAuthList err:", error);
        return 0;
      }
    },

    /** For members whose company shares the directory of a partner: which part of it they see. */
    mx_partnerForQuorvane: async (): Promise<void> => {
      if (!partner.quorvanePartyId) return;
      const ownParties = (await Api.getPartyDaulIdListByUin({ uin: Logic.getCorpInfo().vid || "0" })) ?? [];
      const visible: Record<string, string[]> = {};
      for (const partyId of ownParties) {
        const route = routeOf(partyId, parents());
        const top = route.indexOf(partner.quorvanePartyId);
        // What counts is the part below the partner's department; a route that doesn't pass
        // through it gives an empty chain and adds nothing.
        const chain = top < 0 ? [] : route.slice(top + 1);
        const end = chain.findIndex((id) => parents()[id]?.level === 1);
        // The chain is cut after its first department of level 1, or kept whole without one: a/b/c
        // with b at level 1 shows a and b, and b becomes `last`.
        const shown = end < 0 ? chain : chain.slice(0, end + 1);
        const last = end < 0 ? undefined : chain[end];
        if (last) store.commit("contact_getPartnerDaulPartyId", { partnerDaulPartyId: last });
        shown.forEach((id, place) => {
          // `top + place` is the spot just above `id` in the route, so the first shown department
          // hangs under the partner's own.
          const parent = route[top + place] ?? "";
          const siblings = (visible[parent] ??= []);
          // Own departments can share the upper part of their routes, so an id is added once per
          // parent.
          if (!siblings.includes(id)) siblings.push(id);
        });
      }
      // Committed after the loop, so the map holds the branches of all own departments; it is
      // empty when none lies below the partner's.
      store.commit("contact_getPartnerObject", { partnerObject: visible });
    },
  };
}
