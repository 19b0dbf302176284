import { Vldiskacctcomm_MsgType as MsgType, Vorlix_UserSettingFunc as Func } from "@/common/wire/account";
import { NoticeType } from "@/common/wire/notices";
import { tell } from "../company/news";
import type { World } from "../world";
import { byFunc, memberEndpoint, type Endpoints } from "./endpoint";
import type { Fields } from "./form";

const setting = {
  cli: "number",
  auto_start: "flag",
  auto_login: "flag",
  storage_path: "text",
  upload_notify: "flag",
  message_notify: [{ msg_type: "number", enable_notify: "flag" }],
  version: "number",
  show_in_finder: "flag",
} as const;

const settingFields = {
  func: "number",
  cli: "number",
  version: "number",
  setting,
  has_show_guide_tips: "flag",
  corp_id: "id",
  vid: "id",
  doc_top_info: { file_id: "list" },
} as const;

export type OwnSettings = { setting: Partial<Fields<typeof setting>>; version: number; pinned: readonly string[] };

const first: OwnSettings = {
  setting: { message_notify: Object.values(MsgType).map((msg_type) => ({ msg_type, enable_notify: true })) },
  version: 0,
  pinned: [],
};

/** What each member has set for themselves, and the list of files they have pinned. */
export function settingEndpoints({ company, settings }: World): Endpoints {
  return {
    "disk/usersetting": memberEndpoint(settingFields, ({ func, setting: wanted, doc_top_info: top }, member) => {
      const own = settings.get(member) ?? { ...first };
      settings.set(member, own);
      return byFunc(func, {
        [Func.kGetUserSetting]: () => ({ setting: own.setting, version: own.version }),
        [Func.kSetUserSetting]: () => {
          own.setting = { ...own.setting, ...wanted };
          return { setting: own.setting, version: ++own.version };
        },
        [Func.kGetUserAttr]: () => ({ version: own.version }),
        [Func.kGetDocTopInfo]: () => (own.pinned.length > 0 ? { doc_top_info: { file_id: own.pinned } } : {}),
        [Func.kSetDocTopInfo]: () => {
          own.pinned = top?.file_id ?? [];
          tell(company, { type: NoticeType.pinsChanged, by: member.vid, reaches: ({ vid }) => vid === member.vid });
          return {};
        },
      });
    }),
  };
}
