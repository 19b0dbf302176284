import { Vorlix_PopUpEffectTime as EffectTime } from "@/common/wire/account";
import { Vorlix_FileType as FileType } from "@/common/wire/documents";
import { Vorlix_ConfigFunc as Func } from "@/common/wire/fileServices";
import type { Member } from "../company/company";
import type { World } from "../world";
import { byFunc, memberEndpoint, type Endpoints } from "./endpoint";
import { spaceIconUrl } from "./records";

const configFields = {
  func: "number",
  vid: "id",
  corp_id: "id",
  task_ids: "list",
  need_report: "flag",
  only_report: "flag",
} as const;

export const spaceIconCount = 8;

/** What can be shown without being downloaded, and what a double click shows so. */
const previewTypes: ReadonlyArray<{ readonly type: number; readonly suffixes: string; readonly opens?: boolean }> = [
  { type: FileType.kUnknown, suffixes: "ofd" },
  { type: FileType.kWord, suffixes: "doc docx wps", opens: true },
  { type: FileType.kPPT, suffixes: "ppt pptx" },
  { type: FileType.kExcel, suffixes: "xls xlsx et csv" },
  { type: FileType.kPDF, suffixes: "pdf", opens: true },
  { type: FileType.kText, suffixes: "txt md log json xml" },
  { type: FileType.kImage, suffixes: "jpg jpeg png gif bmp" },
  { type: FileType.kAudio, suffixes: "mp3 wav" },
  { type: FileType.kVideo, suffixes: "mp4 mov" },
];

/**
 * `disk/getconfig`: how the company has set up the drive. Besides `func`, `vid` and `corp_id`, with `Vorlix_ConfigFunc`:
 *
 * | func | sent | reply |
 * | --- | --- | --- |
 * | kGetConfig | nothing | `canCreateSpace report_log reportLogDay reportDb p2p service_config` |
 * | kGetPopUps | nothing | `pop_ups[{task_id, vid, type, content[], effect_app, close_type, effect_time}]` |
 * | kClosePopUps | `task_ids need_report only_report` | empty |
 * | kGetSpaceIcons | nothing | `icon_list[{index, icon_url}]`, `index` for `space_icon_index` |
 *
 * `service_config` has `canUseWhiteBoard contact_service contact_service_menu first_time_create_room importDocButtonVisible isSupportPreviewAuth
 * isSupportPreviewFromCGI supportPreviewTypeList[{type, suffix[], open_double_click}] suffixNameList[]`: names as the pages
 * read them. `only_report` tells that notices were seen and stay on view; without it they were closed, and `need_report`
 * says whether that counts as seen too.
 */
export function configEndpoints(world: World): Endpoints {
  const { company, popUpsSeen: seen, popUpsClosed: closed } = world;
  const ofMember = (of: Map<Member, Set<string>>, member: Member): Set<string> => {
    const known = of.get(member) ?? new Set<string>();
    of.set(member, known);
    return known;
  };

  return {
    "disk/getconfig": memberEndpoint(configFields, ({ func, task_ids: ids, need_report, only_report }, member) =>
      byFunc(func, {
        [Func.kGetConfig]: () => ({
          canCreateSpace: company.settings.canCreateSpace,
          report_log: company.settings.wantsLogs,
          reportLogDay: 3,
          reportDb: false,
          p2p: company.settings.p2p,
          service_config: {
            canUseWhiteBoard: true,
            contact_service: true,
            contact_service_menu: 1,
            first_time_create_room: false,
            importDocButtonVisible: true,
            isSupportPreviewAuth: true,
            isSupportPreviewFromCGI: true,
            supportPreviewTypeList: previewTypes.map(({ type, suffixes, opens }) => ({
              type,
              suffix: suffixes.split(" "),
              open_double_click: opens ?? false,
            })),
            suffixNameList: ".exe .com .bat .cmd .msi .sys .dll .js .vbs .zip .7z .rar".split(" "),
          },
        }),
        [Func.kGetPopUps]: () => {
          const [seenBefore, closedBefore] = [ofMember(seen, member), ofMember(closed, member)];
          const isOver = ({ task_id, effect_time }: (typeof company.popUps)[number]): boolean =>
            (effect_time === EffectTime.kOnceExposure && seenBefore.has(task_id)) ||
            (effect_time === EffectTime.kOnceUse && closedBefore.has(task_id));
          return { pop_ups: company.popUps.filter((popUp) => !isOver(popUp)).map((popUp) => ({ ...popUp, vid: member.vid })) };
        },
        [Func.kClosePopUps]: () => {
          for (const id of ids) {
            if (only_report || need_report) ofMember(seen, member).add(id);
            if (!only_report) ofMember(closed, member).add(id);
          }
          return {};
        },
        [Func.kGetSpaceIcons]: () => ({
          icon_list: Array.from({ length: spaceIconCount }, (_, at) => ({
            index: at + 1,
            icon_url: spaceIconUrl(world.origin, at + 1),
          })),
        }),
      }),
    ),
  };
}
