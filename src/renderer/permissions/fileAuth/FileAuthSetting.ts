import type { FileAuthSetting as Answer } from "@/common/contract/fileAuthManager";
import type { ExtraAuthLists, MemberEntry } from "@/common/contract/rights";
import { AuthType } from "@/renderer/items/DriveConstants";

/** People with a right of their own, by kind; and what the server calls each list. */
const memberLists = {
  vidList: "vid_list",
  applyInnerVidList: "inner_vid_list",
  applyTkList: "tk_list",
  applyExternalVidList: "external_vid_list",
  partyList: "party_list",
  roomList: "room_list",
} as const satisfies Readonly<Record<string, keyof ExtraAuthLists>>;
export type MemberListName = keyof typeof memberLists;
export const memberListNames = Object.keys(memberLists) as readonly MemberListName[];

export type MemberItem = {
  readonly id: string;
  /** The list that it is in. */
  readonly type: MemberListName;
  readonly auth: number;
  /** Who has added it. */
  readonly fromVid: string;
};

/** How Halyx calls them, and what it shows of them. */
export type Contact = {
  readonly id: string;
  readonly name: string;
  readonly imageUrl: string;
  /** Of a group: a picture as base 64. */
  readonly imageData: string;
  /** Of those from another company. */
  readonly corpName: string;
  readonly isPersonalCorp: boolean;
};
type Contacts = (type: MemberListName, id: string) => Contact | undefined;

/** What can be changed. Every save carries all of it, so that nobody loses a right that nobody has changed. */
export type FileAuthSetting = Readonly<Record<MemberListName, readonly MemberItem[]>> & {
  /** Who may open it because they are in the space, or may open the folder above. */
  readonly parentAuthInfo: {
    readonly authList: readonly MemberEntry[];
    readonly quitList: readonly string[];
    /** It follows what is above. */
    readonly inherit: boolean;
    readonly isFromSpace: boolean;
    readonly name: string;
  };
  // Who gets the link, colleagues and others.
  readonly allowCorpAccess: boolean;
  readonly internalAuth: number;
  readonly allowDiffCorpAccess: boolean;
  readonly externalAuth: number;
  readonly showWaterMark: boolean;
  readonly disableReadonlyAbility: boolean;
  readonly approveOnlyByAdmin: boolean;
  /** Of the last change that this one is made from. */
  readonly lastMtime: number;
};

export function formatFileAuthSetting({ share_auth = {} }: Answer, isNormalFile: boolean): FileAuthSetting {
  const usualAuth = isNormalFile ? AuthType.kDownload : AuthType.kEdit;
  const { father_auth_info: father, extra_auth_list: extra } = share_auth;
  const listed = (type: MemberListName): readonly MemberItem[] => {
    const entries = new Map<string, MemberItem>();
    for (const { id, auth, from_vid = "" } of extra?.[memberLists[type]] ?? []) {
      if (!entries.has(String(id))) entries.set(String(id), { id: String(id), type, auth, fromVid: String(from_vid) });
    }
    return [...entries.values()];
  };
  return {
    ...(Object.fromEntries(memberListNames.map((name) => [name, listed(name)])) as Record<MemberListName, readonly MemberItem[]>),
    parentAuthInfo: {
      authList: father?.co_auth_list?.items ?? [],
      quitList: father?.co_auth_list?.quit_vid ?? [],
      inherit: father?.inherit ?? true,
      isFromSpace: father?.from_space ?? true,
      name: father?.name ?? "",
    },
    allowCorpAccess: share_auth.enable_corp_internal ?? false,
    internalAuth: share_auth.internal_auth || usualAuth,
    allowDiffCorpAccess: share_auth.enable_corp_external ?? false,
    externalAuth: share_auth.external_auth || usualAuth,
    showWaterMark: share_auth.show_water_mark ?? false,
    // Only documents have it, yet a file's goes back as it came.
    disableReadonlyAbility: isNormalFile ? share_auth.enable_readonly_ability === false : !share_auth.enable_readonly_ability,
    approveOnlyByAdmin: share_auth.approve_only_by_admin ?? false,
    lastMtime: share_auth.mtime ?? 0,
  };
}

const nobody: Omit<Contact, "id"> = { name: "", imageUrl: "", imageData: "", corpName: "", isPersonalCorp: false };

/** The text that the server reads. */
export function writeFileAuthSetting(setting: FileAuthSetting, contactOf: Contacts): string {
  const { parentAuthInfo: parent } = setting;
  const listOf = (type: MemberListName): readonly object[] =>
    setting[type].map((item) => ({ ...nobody, ...contactOf(type, item.id), ...item, isSelected: false }));
  return JSON.stringify({
    extra_auth_list: Object.fromEntries(memberListNames.map((name) => [memberLists[name], listOf(name)])),
    father_auth_info: {
      co_auth_list: { items: parent.authList },
      name: parent.name,
      inherit: parent.inherit,
      from_space: parent.isFromSpace,
    },
    external_auth: setting.externalAuth,
    internal_auth: setting.internalAuth,
    enable_corp_internal: setting.allowCorpAccess,
    enable_corp_external: setting.allowDiffCorpAccess,
    show_water_mark: setting.showWaterMark,
    enable_readonly_ability: !setting.disableReadonlyAbility,
    approve_only_by_admin: setting.approveOnlyByAdmin,
    lastMtime: setting.lastMtime,
  });
}
