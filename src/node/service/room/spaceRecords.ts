import type { MemberList, RoleInfo } from "@/common/contract/rights";
import type { ChosenMember, SpaceInfo, SpacePosition } from "@/common/contract/roomManager";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import type { Vorlix_MySpaceInfo } from "@/node/model/logic_model/disk";
import { Vldiskfilecomm_AuthInfo } from "@/node/model/logic_model/diskcomm";

/** A stored space as pages get it: its columns, and what two of them hold as text. */
export function toSpaceInfo(room: RoomItem): SpaceInfo {
  const { auth_list_raw_json: _members, role_info_raw_json: _role, ...columns } = room;
  const auth_list = (room.auth_list ?? undefined) as MemberList | undefined;
  const role_info = (room.role_info ?? undefined) as RoleInfo | undefined;
  return { ...columns, auth_list, role_info, auth_list_simple_json: auth_list, role_info_simple_json: role_info };
}

/** Takes over what the server says of a space. An answer without places leaves those that the space has. */
export function fillRoom(room: RoomItem, { cinfo, auth }: Vorlix_MySpaceInfo): void {
  const { pos, top_pos } = room;
  room.fillValueFromMemoryModel(cinfo);
  if (room.pos === 0 && room.top_pos === 0) Object.assign(room, { pos, top_pos });
  room.operatorAuth = auth;
}

const given = <Value>(value: Value | "" | undefined): Value | undefined => (value === "" ? undefined : value);

/** What the page left open keeps the record's defaults. */
export const toAuthInfo = ({ id, type, auth, circleId, groupId, groupPartyId }: ChosenMember): Vldiskfilecomm_AuthInfo =>
  new Vldiskfilecomm_AuthInfo({
    id: String(id),
    type: given(type),
    auth: given(auth),
    circle_id: given(circleId),
    group_id: given(groupId),
    group_party_id: given(groupPartyId),
  });

/** Places that show the spaces in the order of the two lists. Each space is in one group only. */
export const getPosMapBySpacePosList = (normal: readonly string[], top: readonly string[]): ReadonlyMap<string, SpacePosition> =>
  new Map([
    ...normal.map((id, at): [string, SpacePosition] => [id, { top_pos: 0, pos: at + 1 }]),
    ...top.map((id, at): [string, SpacePosition] => [id, { top_pos: at + 1, pos: 0 }]),
  ]);
