/*
 * Opens the file permissions dialog in several states and supplies the settings for them. The file
 * id is the link between the two halves: show passes it to the dialog, and answerFileAuthSetting
 * uses the same id to pick a builder from the answers table. Builders run per request, so each
 * request gets a newly built setting or a thrown code.
 */
import type { FileAuthSetting } from "@/common/contract/fileAuthManager";
import type { MemberEntry } from "@/common/contract/rights";
import type { PageOverlays } from "@/renderer/components/overlay/overlays";
import { longName } from "@/renderer/pages/gallery/sampleTexts";
import FileAuthDialog from "@/renderer/permissions/fileAuth/FileAuthDialog.vue";

/**
 * Turns pairs into entries, so ["7", 1] becomes { id: "7", auth: 1 }.
 */
const listed = (...people: ReadonlyArray<readonly [id: string, auth: number]>) => people.map(([id, auth]) => ({ id, auth }));
/**
 * Type 1 ids are found among the people of halyxAnswers and type 2 ids among its departments; an
 * id missing there is dropped from the lookup by list. The array itself is shared by the answers
 * built below, so it must not be changed in place.
 */
export const spaceMembers: readonly MemberEntry[] = [
  { id: "1", type: 1, auth: 3 },
  { id: "2", type: 1, auth: 2 },
  { id: "3", type: 1, auth: 2 },
  { id: "4", type: 1, auth: 1 },
  { id: "10", type: 2, auth: 2 },
  { id: "13", type: 2, auth: 255 },
  { id: "11", type: 2, auth: 2 },
  { id: "12", type: 2, auth: 1, circle_id: "9", circle_corp_id: "77", corp_name: "北屿设计" },
  { id: "14", type: 2, auth: 1 },
];

/**
 * The auth value goes to both the setting and its role, and inherit goes to the father's info
 * alone. isLong switches more than names: it also turns on external sharing with auth 4, the
 * admin-only flags and the watermark, and picks the other set of extra members, among them id "8",
 * which halyxAnswers doesn't know.
 */
const rights = (auth: number, isLong: boolean, inherit: boolean): FileAuthSetting => ({
  auth,
  from_share_space: false,
  role_info: { role: { type: 1, auth }, allow_operations: [104] },
  space_info: {
    space_id: "s4",
    name: isLong ? longName : "产品研发资料库",
    type: 1,
    create_corp_id: "1",
    auth_list: {
      info: spaceMembers,
      quit_vid: [],
      version: 1,
      secure_setting: {
        enable_watermark: isLong,
        enable_watermark_admin: false,
        add_member_only_admin: isLong,
        enable_share_url: true,
        share_url_no_approve: false,
        share_url_no_approve_default_auth: 1,
      },
    },
  },
  share_auth: {
    mtime: 1,
    enable_corp_internal: true,
    internal_auth: 1,
    enable_corp_external: isLong,
    external_auth: isLong ? 4 : 1,
    show_water_mark: true,
    enable_readonly_ability: true,
    approve_only_by_admin: isLong,
    father_auth_info: {
      inherit,
      name: isLong ? longName : "产品研发资料库",
      from_space: true,
      co_auth_list: { items: spaceMembers, quit_vid: [] },
    },
    extra_auth_list: isLong
      ? {
          vid_list: listed(["7", 1], ["8", 4], ["2", 1], ["3", 1], ["4", 1]),
          party_list: listed(["14", 1]),
          room_list: listed(["90", 1]),
        }
      : {
          vid_list: listed(["3", 1]),
          external_vid_list: listed(["5", 1]),
          tk_list: listed(["6", 1]),
          party_list: listed(["11", 1]),
        },
  },
});

/** By the id of the file. */
const answers: Readonly<Record<string, () => FileAuthSetting>> = {
  full: () => rights(3, false, true),
  long: () => rights(3, true, false),
  reader: () => rights(1, false, true),
  // Starts from the same setting as full and empties just the file's own sharing, so the space
  // members and the inherited list remain.
  empty: () => {
    const { share_auth: own, ...others } = rights(3, false, true);
    return { ...others, share_auth: { ...own, enable_corp_internal: false, show_water_mark: false, extra_auth_list: {} } };
  },
  folder: () => rights(3, false, false),
  // Throws a bare number, not an Error, so whoever catches it has to compare the value itself.
  refused: () => {
    throw -28010;
  },
  failed: () => {
    throw -1;
  },
};
/**
 * An id without a builder yields undefined instead of throwing.
 */
export const answerFileAuthSetting = ({ id }: { readonly id: string }): FileAuthSetting | undefined => answers[id]?.();

type Props = InstanceType<typeof FileAuthDialog>["$props"];
/**
 * Works in two steps: the first call fixes file and props when the table below is built, the
 * second opens the dialog once overlays exist. The given props are spread last, so isDir: true
 * replaces the default false.
 */
const show =
  (fileId: string, props: Partial<Props> = {}) =>
  ({ openDialog }: PageOverlays) => {
    // The long name is tested before isDir, so a folder with the id "long" would still show the
    // long name.
    const name = fileId === "long" ? longName : props.isDir ? "原始数据" : "手持终端需求说明书 v2.3.docx";
    return openDialog(FileAuthDialog, {
      docId: "w2_1",
      fileId,
      fileInfo: { name },
      isNormalFile: true,
      isDir: false,
      from: "preview",
      ...props,
    });
  };
/**
 * The ids used here are keys of answers; a new entry needs a builder there too, or its setting
 * comes back undefined.
 */
export const fileAuthDialogs = {
  "permissions-file": show("full"),
  "permissions-long-names": show("long"),
  "permissions-empty": show("empty"),
  "permissions-reader": show("reader"),
  "permissions-refused": show("refused"),
  "permissions-failed": show("failed"),
  "permissions-folder": show("folder", { isDir: true }),
  "permissions-members-long": show("long", { isEnterRestrictAuthPage: true }),
};
