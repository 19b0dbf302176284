import type { MemberEntry } from "@/common/contract/rights";
import { AuthType } from "@/renderer/items/DriveConstants";
import { keyOfEntry, type TreeEntry } from "@/renderer/members/authMemberTree";
import type { FileAuthSetting, MemberItem, MemberListName } from "@/renderer/permissions/fileAuth/FileAuthSetting";

/** One thing that the member has done. It is laid over whatever the server says meanwhile, and touches nothing else. */
export type SettingChange = (setting: FileAuthSetting) => FileAuthSetting;

type Fields = Omit<FileAuthSetting, MemberListName | "parentAuthInfo" | "lastMtime">;
export const setFields =
  (fields: Partial<Fields>): SettingChange =>
  (setting) => ({ ...setting, ...fields });

type Named = Pick<MemberItem, "type" | "id">;

/** Gives people another level; `kNoAuth` removes them. Who is gone by now stays gone. */
export const changeMembers =
  (members: readonly Named[], auth: number): SettingChange =>
  (setting) => {
    const changed = { ...setting };
    for (const { type, id } of members) {
      changed[type] =
        auth === AuthType.kNoAuth
          ? changed[type].filter((item) => item.id !== id)
          : changed[type].map((item) => (item.id === id ? { ...item, auth } : item));
    }
    return changed;
  };

/** Those picked come first, in the picker's order. Who is in the list keeps level and adder. */
export const addMembers =
  (picked: readonly MemberItem[]): SettingChange =>
  (setting) => {
    const changed = { ...setting };
    for (const type of new Set(picked.map((item) => item.type))) {
      const known = new Map(setting[type].map((item) => [item.id, item]));
      const first = picked.filter((item) => item.type === type).map((item) => known.get(item.id) ?? item);
      changed[type] = [...new Map([...first, ...setting[type]].map((item) => [item.id, item])).values()];
    }
    return changed;
  };

/** From now on the object has a list of its own, which begins as that of the space or folder above. */
export const changeParentMembers =
  (members: readonly TreeEntry[], auth: number): SettingChange =>
  (setting) => {
    const changed = new Set(members.map(({ key }) => key));
    const { authList } = setting.parentAuthInfo;
    const listed = new Set(authList.map(keyOfEntry));
    const added = members.filter(({ key }) => !listed.has(key)).map((member) => entryOf(member, auth));
    const kept = authList.map((entry) => (changed.has(keyOfEntry(entry)) ? { ...entry, auth } : entry));
    return { ...setting, parentAuthInfo: { ...setting.parentAuthInfo, inherit: false, authList: [...kept, ...added] } };
  };

const entryOf = ({ id, type, circleId, groupId, groupPartyId }: TreeEntry, auth: number): MemberEntry => ({
  type,
  id,
  auth,
  ...(circleId && { circle_id: circleId }),
  ...(groupId && { group_id: groupId }),
  ...(groupPartyId && { group_party_id: groupPartyId }),
});

export const restoreParentInherit: SettingChange = (setting) => ({
  ...setting,
  parentAuthInfo: { ...setting.parentAuthInfo, inherit: true },
});
