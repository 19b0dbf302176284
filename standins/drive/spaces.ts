import type { SecureSetting } from "@/common/contract/rights";
import { RoleCodes, Vorlix_SpaceMgrFunc as Func } from "@/common/wire/spaces";
import { isShared, type Member } from "../company/company";
import type { Grant } from "../company/rights";
import type { Space } from "../company/space";
import type { World } from "../world";
import { byFunc, done, memberEndpoint, type Endpoints } from "./endpoint";
import type { Fields } from "./form";
import { authInfo, describeMembers, describeSpace } from "./records";

const spaceFields = {
  func: "number",
  vid: "id",
  corp_id: "id",
  name: "text",
  space_id: "text",
  // The records of a space's list and of a new space's differ in some fields that nobody fills.
  auth_list: {
    info: [authInfo],
    quit_vid: "list",
    quit_party_id: "list",
    version: "number",
    secure_flag: "id",
    share_url: "text",
    share_url_no_approve_default_auth: "number",
    secure_setting: {
      enable_watermark: "flag",
      enable_watermark_admin: "flag",
      add_member_only_admin: "flag",
      enable_share_url: "flag",
      share_url_no_approve: "flag",
      share_url_no_approve_default_auth: "number",
    },
  },
  user_info: authInfo,
  seq: "number",
  space_icon_index: "number",
  icon_index: "number",
  sticky: "flag",
  sort_space_id: "list",
  sort_top_space_id: "list",
  is_shield: "flag",
} as const;

type Entry = Fields<typeof authInfo>;

export const readGrant = ({ id = 0n, type, auth = 0, circle_id: circle }: Entry): Grant => ({
  to: type === RoleCodes.kSpaceInternalParty ? "department" : "member",
  id,
  right: auth,
  ...(circle && { circle }),
});

export function spaceEndpoints(world: World): Endpoints {
  const { company, spaces } = world;
  return {
    "disk/spacemgr": memberEndpoint(spaceFields, (fields, member) => {
      const { func, name = "", space_id: id = "", auth_list: list, user_info: user } = fields;
      const listed = (list?.info ?? []).map(readGrant);
      const named = user?.id === undefined ? listed : [readGrant(user), ...listed];
      const describe = (seen: readonly Space[]): object[] => {
        const places = placesOf(world, member);
        return seen.map((space) => describeSpace(world, member, space, places.get(space) ?? { top_pos: 0, pos: 0 }));
      };
      const changed = (space: Space, told: readonly Grant[]): object => ({
        new_auth_list: describeMembers(company, space),
        notify_add_member: spaces.tells(told),
      });
      const info = (): object => ({ space: describe([company.spaceFor(member, id)])[0] });
      return byFunc(func, {
        [Func.kGetSpaceList]: () => ({ space_list: describe(company.spacesOf(member)) }),
        [Func.kCreateSpace]: () => {
          const space = spaces.create(member, name, listed, fields.space_icon_index);
          return { space: describe([space])[0], notify_add_member: spaces.tells(listed) };
        },
        [Func.kExitSpace]: () => done(spaces.leave(member, id)),
        [Func.kDeleteSpace]: () => done(spaces.disband(member, id)),
        [Func.kRenameSpace]: () => done(spaces.rename(member, id, name)),
        [Func.kGetSpaceInfo]: info,
        [Func.kGetSpaceAuthInfo]: info,
        [Func.kSpaceGetMyAuth]: info,
        [Func.kSpaceModifyAuth]: () => changed(spaces.changeRights(member, id, named), named),
        [Func.kSpaceBatchModifyAuth]: () => changed(spaces.changeRights(member, id, listed), listed),
        [Func.kSpaceAddMember]: () => changed(spaces.addMembers(member, id, listed), listed),
        [Func.kSpaceDeleteMember]: () => changed(spaces.removeMembers(member, id, named), []),
        [Func.kSpaceManagerAbdicate]: () => changed(spaces.handOver(member, id, user?.id ?? 0n), []),
        [Func.kModifySecureSetting]: () => {
          const setting = (list?.secure_setting ?? {}) as Partial<SecureSetting>;
          return changed(spaces.secure(member, id, setting), []);
        },
        [Func.kStickySpace]: () => done(spaces.pin(member, company.spaceFor(member, id), fields.sticky ?? false)),
        [Func.kModifyShieldMsgMember]: () => {
          const { mutedBy } = company.spaceFor(member, id);
          if (fields.is_shield) mutedBy.add(member.vid);
          else mutedBy.delete(member.vid);
          return info();
        },
        [Func.kSpaceSort]: () => {
          const known = (ids: readonly string[]): Space[] => ids.map((sorted) => company.spaceFor(member, sorted));
          spaces.sort(member, known(fields.sort_top_space_id));
          return done(spaces.sort(member, known(fields.sort_space_id)));
        },
      });
    }),
  };
}

/** Shared spaces have a place from 1 on, either in quick access or below it; a member's own ones have none. */
function placesOf({ company }: World, member: Member): Map<Space, { top_pos: number; pos: number }> {
  const shared = company.spacesOf(member).filter(isShared);
  const { vid } = member;
  const sorted = shared.sort((a, b) => b.rankFor(vid) - a.rankFor(vid));
  const isPinned = ({ pinnedAtS }: Space): boolean => pinnedAtS.has(vid);
  const inOrder = (some: readonly Space[], place: (at: number) => { top_pos: number; pos: number }) =>
    some.map((space, at) => [space, place(at + 1)] as const);
  return new Map([
    ...inOrder(sorted.filter(isPinned), (at) => ({ top_pos: at, pos: 0 })),
    ...inOrder(
      sorted.filter((space) => !isPinned(space)),
      (at) => ({ top_pos: 0, pos: at }),
    ),
  ]);
}
