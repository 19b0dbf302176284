import { AuthType, SpaceMgrFunc, SpaceType } from "@/common/wire/driveService";
import { Refusal, type Company, type Grant, type Member, type Space } from "../company/company";
import type { World } from "../world";
import { memberEndpoint, type Endpoint } from "./endpoint";
import { notUnderstood } from "./form";

const spaceFields = {
  func: "number",
  vid: "id",
  corp_id: "id",
  name: "text",
  space_id: "text",
  auth_list: "record",
  user_info: "record",
  seq: "number",
  space_icon_index: "number",
  icon_index: "number",
  sticky: "flag",
  sort_space_id: "list",
  sort_top_space_id: "list",
  is_shield: "flag",
} as const;

/** Codes of what a member may do in a space: each right adds to the one before. */
const previewOperations = [9, 10, 15, 21, 29, 30, 40, 41];
const downloadOperations = [...previewOperations, 20, 28, 31, 32, 33];
const editOperations = [...downloadOperations, 12, 13, 17, 22, 23, 24, 26, 27, 34, 42];
const manageOperations = [...editOperations, 1, 2, 3, 4, 5, 6, 8, 14, 25];
const operations = new Map<number, readonly number[]>([
  [AuthType.kPreviewOnly, previewOperations],
  [AuthType.kDownload, downloadOperations],
  [AuthType.kEdit, editOperations],
  [AuthType.kManage, manageOperations],
]);

export function spaceEndpoints({ company }: World): Record<string, Endpoint> {
  return {
    "disk/spacemgr": memberEndpoint(spaceFields, ({ func, vid }, member) => {
      if (vid !== undefined && vid !== member.vid) throw new Refusal(notUnderstood, "acting for another member");
      if (func !== SpaceMgrFunc.kGetSpaceList) throw new Refusal(notUnderstood, `unknown func ${func}`);
      return { space_list: listSpaces(company, member) };
    }),
  };
}

/** Shared spaces have a place from 1 on, either in quick access or below it; a member's own ones have none. */
function listSpaces(company: Company, member: Member): object[] {
  const spaces = company.spacesOf(member);
  const pinnedAtS = (space: Space) => space.pinnedAtS.get(member.vid) ?? 0;
  const shared = spaces.filter((space) => space.type === SpaceType.normal);
  const pinned = shared.filter(pinnedAtS).sort((a, b) => pinnedAtS(b) - pinnedAtS(a));
  const others = shared.filter((space) => !pinnedAtS(space));
  return spaces.map((space) => {
    const right = company.rightIn(space, member);
    return {
      auth: right,
      cinfo: {
        space_id: space.id,
        type: space.type,
        name: space.name,
        creater_vid: space.creator,
        creater_name: company.member(space.creator)?.name ?? "",
        auth_list: { info: space.grants.map(describeGrant), quit_vid: [], version: 1 },
        size: space.entries.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0),
        ctime: space.createdAtS,
        mtime: space.changedAtS,
        space_status: 1,
        icon_url: "",
        sticky_time: pinnedAtS(space),
        file_cnt: space.entries.length,
        top_pos: pinned.indexOf(space) + 1,
        pos: others.indexOf(space) + 1,
        extern_share: false,
        share_corp_cnt: 0,
        create_corp_id: company.id,
        role_info: { role: { type: 0, auth: right }, allow_operations: operations.get(right) },
        shield: space.mutedBy.has(member.vid),
      },
    };
  });
}

const describeGrant = ({ to, id, right }: Grant) => ({ id, type: to === "member" ? 1 : 2, auth: right });
