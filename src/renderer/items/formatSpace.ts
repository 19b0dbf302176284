/*
 * Turns a space record of the server into the item that pages work with. Most fields are only
 * renamed; the member list also yields who has left for good and whether somebody from outside
 * takes part. Three fields come from the item the page already has, so without `known` they start
 * from their defaults.
 */
import type { MemberEntry } from "@/common/contract/rights";
import type { SpaceInfo } from "@/common/contract/roomManager";
import type { SpaceItem } from "@/common/contract/spaceItem";

/**
 * "0" stands for no id just as an empty or missing one does.
 */
const names = (id: string | undefined): boolean => Boolean(id) && id !== "0";
export const isFromOutside = ({ circle_id, group_id, is_xid, extern_corp_id }: MemberEntry): boolean =>
  names(circle_id) || names(group_id) || is_xid === true || Boolean(extern_corp_id);

/** The server's record as pages hold it. `known` is the space as the page has it: what the page notes in it stays. */
export function formatSpace(space: SpaceInfo, known?: SpaceItem): SpaceItem {
  // The full list wins whenever it is there, even if empty; with neither, the space has no members
  // and no version.
  const members = space.auth_list ?? space.auth_list_simple_json;
  const authList = members?.info ?? [];
  const memberIds = new Set(authList.map(({ id }) => id));
  return {
    id: space.space_id,
    name: space.name,
    updateTime: space.mtime,
    authList,
    quitList: (members?.quit_vid ?? []).filter((id) => !memberIds.has(id)), // some have come back
    authListVersion: members?.version,
    secureSetting: members?.secure_setting,
    spaceShareLink: space.shareUrl,
    roleInfo: space.role_info ?? space.role_info_simple_json,
    createCorpId: space.create_corp_id,
    type: space.type,
    position: space.pos,
    topPosition: space.top_pos,
    operatorAuth: space.operatorAuth,
    spaceIconUrl: space.icon_url,
    setTopTime: space.sticky_time,
    viewType: space.viewType,
    sortType: space.sortType,
    isShieldNotice: space.shield,
    isOutSide: authList.some(isFromOutside),
    routeFromFile: known?.routeFromFile ?? false,
    focusParentId: known?.focusParentId ?? "",
    allowOperationsInCurDirectory: known?.allowOperationsInCurDirectory ?? [],
  };
}
