import type { MemberEntry } from "@/common/contract/rights";
import { AuthType } from "@/renderer/items/DriveConstants";
import { pictureAddress } from "@/renderer/platform/pictureAddress";
import type { DirectoryEntry } from "@/renderer/platform/api/halyx";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

/** Kinds of entries in the member list of a space or folder. */
export const MemberType = { colleague: 1, department: 2, otherCompany: 3, talkora: 4 } as const;

/** As the directory has it; it says nothing of plain colleagues. */
const typeOfMember = (userType: number | undefined): number =>
  userType === MemberType.otherCompany || userType === MemberType.talkora ? userType : MemberType.colleague;

type Linked = { readonly circleId?: string; readonly groupId?: string; readonly groupPartyId?: string };

/** A member or department of the tree. */
export type TreeEntry = Linked & {
  /** Of kind and id: a member and a department can have the same id. */
  readonly key: string;
  readonly id: string;
  /** One of `MemberType`. */
  readonly type: number;
  /** Empty while nobody can name it. */
  readonly name: string;
  readonly iconurl?: string;
  /** Of those from another company. */
  readonly corpName?: string;
  /** A member, who holds nobody. */
  readonly leaf: boolean;
};

/** With the right that it has. */
export type ListedEntry = TreeEntry & {
  readonly auth: number;
  /** Who gave the right. */
  readonly fromVid: string;
  /** The right comes from the department above. */
  readonly inheritAuth: boolean;
  /** 1 for those who are listed themselves. */
  readonly depth: number;
  readonly isDepartment: boolean;
};

const isGiven = (id: string | undefined): id is string => id !== undefined && id !== "" && id !== "0";

/** Of a company that is linked with the own one, in a circle or a group. */
export const belongsToLinkedCompany = ({ circleId, groupId }: Linked): boolean => isGiven(circleId) || isGiven(groupId);

export const memberKey = (type: number | undefined, id: string): string =>
  `${type === MemberType.department ? "department" : "member"} ${id}`;
export const keyOfEntry = ({ type, id }: Pick<MemberEntry, "type" | "id">): string => memberKey(type, String(id));

/** Members in their order, the manager first, then departments. */
function setDisplayAuthList(
  authList: readonly MemberEntry[],
  { includeManager = true }: { readonly includeManager?: boolean } = {},
): readonly MemberEntry[] {
  const members = authList.filter(({ type }) => type !== MemberType.department);
  const isManager = ({ auth }: MemberEntry): boolean => auth === AuthType.kManage;
  return [
    ...(includeManager ? members.filter(isManager) : []),
    ...members.filter((entry) => !isManager(entry)),
    ...authList.filter(({ type }) => type === MemberType.department),
  ];
}

const linkedOf = ({ circle_id, group_id, group_party_id }: MemberEntry): Linked => ({
  ...(circle_id && { circleId: circle_id }),
  ...(group_id && { groupId: group_id }),
  ...(group_party_id && { groupPartyId: group_party_id }),
});

type RootOptions = {
  /** Stands for departments without a company of their own. */
  readonly createCorpId?: string;
  readonly lastTimeLoginCorpId: string;
  readonly includeManager?: boolean;
  readonly limit?: number;
};
type ChildrenOptions = { readonly authList: readonly MemberEntry[]; readonly quitList: readonly string[] };

/** Reads who has a right, with the names and pictures that Halyx or the company's directory knows. */
export function useAuthMemberTree() {
  const { Api, AppIPC, invoke } = usePlatform();
  const store = useStore();

  /** Members whom nobody can name are listed all the same: they have their right. */
  async function loadTreeRootData(
    authList: readonly MemberEntry[],
    { createCorpId = "", lastTimeLoginCorpId, includeManager = true, limit = 0 }: RootOptions,
  ): Promise<readonly TreeEntry[]> {
    const all = setDisplayAuthList(authList, { includeManager });
    const listed = [...new Map(all.map((entry) => [keyOfEntry(entry), entry])).values()].slice(0, limit > 0 ? limit : undefined);
    const isDepartment = ({ type }: MemberEntry): boolean => type === MemberType.department;
    const ask = async (type: 1 | 2, entries: readonly MemberEntry[]): Promise<readonly DirectoryEntry[]> => {
      const groupList = entries.flatMap(({ id, group_id: groupId, group_party_id: groupPartyId }) =>
        groupId && groupPartyId ? [{ id: String(id), groupId: String(groupId), groupPartyId: String(groupPartyId) }] : [],
      );
      return entries.length > 0 ? Api.getMemberInfoList({ type, list: entries.map(({ id }) => String(id)), groupList }) : [];
    };
    const answers = await Promise.all([
      ask(
        1,
        listed.filter((entry) => !isDepartment(entry)),
      ),
      ask(2, listed.filter(isDepartment)),
    ]);
    const known = new Map(
      answers.flat().map((entry) => {
        const { userId, departmentId } = entry;
        return [userId ? memberKey(1, String(userId)) : memberKey(MemberType.department, String(departmentId)), entry] as const;
      }),
    );
    /** The directory's order, by name. */
    const places = new Map([...known.keys()].map((key, place) => [key, place]));
    const placeOf = (entry: MemberEntry): number =>
      (isDepartment(entry) ? 2e9 : entry.auth === AuthType.kManage ? -2e9 : 0) + (places.get(keyOfEntry(entry)) ?? 1e9);

    return listed
      .toSorted((one, other) => placeOf(one) - placeOf(other))
      .map((entry): TreeEntry => {
        const { name = "", iconurl, userType, corpName } = known.get(keyOfEntry(entry)) ?? {};
        const common = { key: keyOfEntry(entry), id: String(entry.id), ...linkedOf(entry) };
        if (!isDepartment(entry))
          return {
            ...common,
            type: entry.type === MemberType.colleague ? typeOfMember(userType) : entry.type,
            name,
            iconurl,
            corpName,
            leaf: true,
          };
        const corpId = corpIdOf(entry) === "0" ? createCorpId : corpIdOf(entry);
        const isOutside = corpId !== "" && corpId !== lastTimeLoginCorpId;
        return {
          ...common,
          type: entry.type,
          name: entry.party_name || name,
          corpName: isOutside ? entry.corp_name : undefined,
          leaf: false,
        };
      });
  }

  /** What lies right in a department. */
  async function getDepartAndMember({ id, groupId, groupPartyId }: TreeEntry): Promise<readonly DirectoryEntry[]> {
    if (store.state.config.isSupportContactByHalyx) {
      const fields = { departmentParentId: id, groupId, groupPartyId };
      const answer = await AppIPC.request<{ result?: DirectoryEntry[] }>("halyx/getSubDepartmentsForNimbra", fields);
      return answer.result ?? [];
    }
    const [users, departments] = await Promise.all([
      Api.getUsers({ userPartyId: [id] }),
      Api.getDepartments({ departmentParentId: id }),
    ]);
    return [...(users ?? []), ...(departments ?? [])];
  }

  /** Without those who have left; one who has come back has an entry of their own. Fails when nobody can name them. */
  async function loadTreeNodeData(parent: TreeEntry, { authList, quitList }: ChildrenOptions): Promise<readonly TreeEntry[]> {
    const [children, driveServer = ""] = await Promise.all([
      getDepartAndMember(parent),
      invoke("RestManager.getAdminServerConfigBashUrl").catch(() => ""), // logged there; pictures keep their address
    ]);
    const own = new Map(authList.map((entry) => [keyOfEntry(entry), entry]));
    const gone = new Set(quitList.map(String));
    const { circleId, groupId, groupPartyId } = parent;
    return children
      .map((child): TreeEntry => ({ circleId, groupId, groupPartyId, ...entryOf(child, driveServer) }))
      .filter(({ leaf, id, key }) => !leaf || !gone.has(id) || own.has(key))
      .map((child) => ({ ...child, type: own.get(child.key)?.type ?? child.type }));
  }

  return { loadTreeRootData, loadTreeNodeData, getDepartAndMember };
}

/** As Halyx and the directory have somebody; `driveServer` is where pictures lie. */
export function entryOf(found: DirectoryEntry, driveServer: string): TreeEntry {
  const { userId, departmentId, name, iconurl = "", corpName, userType } = found;
  const leaf = Boolean(found.leaf || userId);
  const id = String(leaf ? userId : departmentId);
  const type = leaf ? typeOfMember(userType) : MemberType.department;
  const iconAddress = pictureAddress(iconurl, driveServer);
  return { key: memberKey(type, id), id, type, name, iconurl: iconAddress, corpName, leaf, ...linkedIn(found) };
}

function corpIdOf({ circle_id, circle_corp_id, group_id, group_corp_id, corp_id = "" }: MemberEntry): string {
  if (circle_id && circle_corp_id) return String(circle_corp_id);
  return String(group_id && group_corp_id ? group_corp_id : corp_id);
}

function linkedIn(found: DirectoryEntry): Linked {
  const { circleId, groupId, groupPartyId } = found as Linked;
  return { ...(circleId && { circleId }), ...(groupId && { groupId }), ...(groupPartyId && { groupPartyId }) };
}
