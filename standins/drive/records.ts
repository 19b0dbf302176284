import { Vldiskfilecomm_ObjectStatus as ObjectStatus } from "@/common/wire/files";
import { documentAddressOf } from "@/common/wire/documents";
import { RoleCodes, SpaceType, Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import { isList, type Company } from "../company/company";
import type { Member } from "../company/directory";
import { kindOfEntry } from "../company/entryFacts";
import { memberOperations, operationsOf, operationsOnEntry, type Grant } from "../company/rights";
import { nowS, Space, type Access, type Entry, type Place } from "../company/space";
import type { World } from "../world";
import { describeThumbnail } from "./thumbnails";

/** The fields of one entry of a member list, as the client sends them. */
export const authInfo = {
  id: "id",
  type: "number",
  auth: "number",
  circle_id: "id",
  group_id: "id",
  group_party_id: "id",
  from_vid: "id",
} as const;

export const describeGrant = (company: Company, { to, id, right, by, circle }: Grant) => {
  const home = circle && company.homeOf({ to, id });
  return {
    id,
    type: to === "member" ? RoleCodes.kSpaceInternalMember : RoleCodes.kSpaceInternalParty,
    auth: right,
    ...(by === undefined ? {} : { from_vid: by }),
    ...(home && { circle_id: circle, circle_corp_id: home.id, corp_name: home.name }),
    ...(home && to === "department" && { party_name: home.department(id)?.name }),
  };
};

export const describeMembers = (company: Company, { grants, quitVids, grantsVersion, secureSetting }: Space) => ({
  info: grants.map((grant) => describeGrant(company, grant)),
  quit_vid: quitVids,
  version: grantsVersion,
  secure_setting: { ...secureSetting, enable_watermark_admin: company.settings.forcesWatermark },
});

/** Where a link to the file, folder or document leads. */
export const shareUrlOf = ({ origin, company }: World, entry: Entry): string =>
  `${origin}/cgi-bin/${entry.facts.docId ? "doc" : "disk"}/s?k=${company.shareCodeOf(entry)}`;

export function documentUrlOf({ origin, company }: World, entry: Entry): string {
  const { kind, docId: id } = entry.facts;
  const shown = kindOfEntry(kind);
  if (shown === undefined) return "";
  if (shown === "form") return documentAddressOf(origin, { page: "form", id });
  return documentAddressOf(origin, { page: "document", kind: shown, id, shareCode: company.shareCodeOf(entry) });
}

export const describeRole = (world: World, member: Member, place: Place) => {
  const right = place instanceof Space ? world.company.rightIn(place, member) : world.company.rightOn(place, member);
  const isOnlyForManagers = place instanceof Space && right !== AuthType.kManage && place.secureSetting.add_member_only_admin;
  const allowed = place instanceof Space ? operationsOf(right) : operationsOnEntry(right);
  return {
    role: { type: roleTypeOf(world, member, place), auth: right },
    allow_operations: isOnlyForManagers ? allowed.filter((code) => !memberOperations.includes(code)) : allowed,
  };
};

/** Members of the space have their role there also on what lies in it. */
function roleTypeOf({ company }: World, member: Member, place: Place): number {
  const space = place instanceof Space ? place : place.space;
  const isOwnGrant = ({ to, id }: Grant): boolean => to === "member" && id === member.vid;
  const right = company.rightIn(space, member);
  if (right === AuthType.kManage) return RoleCodes.kSpaceOwner;
  if (right !== AuthType.kNoAuth)
    return space.grants.some(isOwnGrant) ? RoleCodes.kSpaceInternalMember : RoleCodes.kSpaceInternalParty;
  if (place instanceof Space) return RoleCodes.kRoleNobody;
  if (place.facts.creator === member.vid) return RoleCodes.kObjectOwner;
  return place.access?.extra.some(isOwnGrant) ? RoleCodes.kObjectCoMember : RoleCodes.kObjectInternalMember;
}

/** An entry as the member sees it. One that is closed to them looks deleted. `known` as for `rightIn`. */
export function describeFile(world: World, member: Member, entry: Entry, known?: Map<Place, number>): object {
  const { company } = world;
  const { id, space, place, facts, lastChange, deletion } = entry;
  const isLive = company.sees(member, entry, known);
  const mark = entry.marks.get(member.vid);
  const stored = company.uploads.find(facts.storeId)?.content;
  return {
    seq_id: lastChange,
    file_id: id,
    store_id: facts.storeId,
    space_id: space.id,
    father_id: place.id,
    name: facts.name,
    size: facts.sizeBytes,
    ctime: facts.createdAtS,
    mtime: facts.changedAtS,
    file_type: facts.kind,
    store_type: 0,
    file_status: isLive ? ObjectStatus.kObjectLive : ObjectStatus.kObjectDeleted,
    creater_vid: facts.creator,
    creater_name: company.nameOf(facts.creator),
    update_vid: facts.editor,
    update_name: company.nameOf(facts.editor),
    sha: stored?.sha ?? "",
    md5: stored?.md5 ?? "",
    encry_key: stored?.key ?? "",
    encry_size: stored?.key ? stored.storedBytes : 0,
    history_cnt: entry.isFolder ? 0 : entry.earlier.length + 1,
    total_size: entry.isFolder ? sizeOf(entry) : entry.earlier.reduce((sum, { sizeBytes }) => sum + sizeBytes, facts.sizeBytes),
    star: mark?.isStarred ?? false,
    ...describeThumbnail(world, entry),
    oper_type: mark?.lastUse?.kind ?? 0,
    oper_time: mark?.lastUse?.atS ?? 0,
    open_time: mark?.openedAtS ?? 0,
    share: entry.access !== undefined,
    doc_id: facts.docId,
    doc_url: documentUrlOf(world, entry),
    share_code: facts.docId && company.shareCodeOf(entry),
    ...(isList(space) && { doc_path_list: describePlaces(company, member, facts.docId) }),
    ...(entry.access && { share_auth: describeShareAuth(entry.access) }),
    ...(deletion && { recycle_del_vid: deletion.by, recycle_ori_space_id: space.id }),
  };
}

/** Where a document lies in the drive, as far as the member sees it. */
export function describePlaces(company: Company, member: Member, docId: string): object {
  const places = company.holdersOf(docId).filter((holder) => !isList(holder.space) && company.sees(member, holder));
  const describe = (place: Place): object => ({ id: place.id, name: nameOf(place) });
  return { items: places.map((place) => ({ pair_items: pathOf(place).map(describe) })), time: nowS() };
}

export const nameOf = (place: Place): string => (place instanceof Space ? place.name : place.facts.name);

/** From the space down to the place itself. */
export function pathOf(place: Place): Place[] {
  return place instanceof Space ? [place] : [...pathOf(place.place), place];
}

/** What lists tell of it: whom it lets in they leave out. */
const describeShareAuth = ({ link, mtime, limits }: Access): object => ({
  ...link,
  mtime,
  father_auth_info: { inherit: !limits },
});

const countOf = ({ children }: Place): number => {
  let count = children.size;
  for (const child of children) if (child.isFolder) count += countOf(child);
  return count;
};

/** Of everything below it. */
export function sizeOf({ children }: Place): number {
  let sum = 0;
  for (const child of children) sum += child.isFolder ? sizeOf(child) : child.facts.sizeBytes;
  return sum;
}

export function describeSpace(world: World, member: Member, space: Space, position: { top_pos: number; pos: number }): object {
  const { company, origin } = world;
  return {
    auth: company.rightIn(space, member),
    cinfo: {
      space_id: space.id,
      type: space.type,
      name: space.name,
      creater_vid: space.creator,
      creater_name: company.nameOf(space.creator),
      auth_list: describeMembers(company, space),
      size: sizeOf(space),
      ctime: space.createdAtS,
      mtime: space.changedAtS,
      space_status: 1,
      icon_url: space.iconIndex ? spaceIconUrl(origin, space.iconIndex) : "",
      sticky_time: space.pinnedAtS.get(member.vid) ?? 0,
      file_cnt: countOf(space),
      ...position,
      extern_share: false,
      share_corp_cnt: 0,
      create_corp_id: company.id,
      role_info: describeRole(world, member, space),
      shield: space.mutedBy.has(member.vid),
    },
    share_url: space.type === SpaceType.spaceNormal ? `${origin}/cgi-bin/disk/s?k=${company.codeOf(space.id)}` : "",
  };
}

export const spaceIconUrl = (origin: string, index: number): string => `${origin}/disk/spaceicon/${index}.svg`;
export const avatarUrl = (origin: string, { vid }: Member): string => `${origin}/disk/avatar/${vid}.svg`;
