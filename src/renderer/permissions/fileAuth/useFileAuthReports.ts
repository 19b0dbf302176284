/*
 * Turns what happens in the rights dialog of a file, folder or document into usage events. The
 * caller sets it up once per object, and the moment of that call is the start from which durations
 * are measured by default. Changes go through a table that maps what was changed and its new value
 * to an event name; openings, durations and events named by the caller bypass it. Company and
 * space are asked of the caller when an event needs them, because they may arrive after setup.
 */
import type { FileAuthObject } from "@/renderer/permissions/fileAuth/useFileAuthSetting";
import { usePreloadAdapter } from "@/renderer/platform/PreloadAdapter";

type Kind = "file" | "folder" | "doc" | "xls";
const nameOf = (kind: Kind, name: string): string =>
  kind === "file" || kind === "folder" ? `${kind}_auth_${name}` : `lettrio_auth_${kind}_${name}`;
/**
 * Adding a member to a file gives file_operate_permission_add_member, to a doc
 * lettrio_auth_doc_add_member: files and folders have another stem here than for their other
 * changes.
 */
const ofMembers =
  (name: string) =>
  (kind: Kind): string =>
    kind === "file" || kind === "folder" ? `${kind}_operate_permission_${name}` : nameOf(kind, name);
const ofSwitch = (name: string) => ({
  on: (kind: Kind): string => nameOf(kind, `${name}_on`),
  off: (kind: Kind): string => nameOf(kind, `${name}_off`),
});
/**
 * The empty name for a file or folder is falsy, so report sends nothing for it.
 */
const ofDocuments =
  (name: string) =>
  (kind: Kind): string =>
    kind === "doc" || kind === "xls" ? nameOf(kind, name) : "";

/** Under which name a change is counted: by what is changed, then by its new value. */
const fileAuthReportItems = {
  allowAccess: {
    onlyCollaborator: (kind: Kind) => nameOf(kind, "onlyCollaborator_access"),
    companyMember: (kind: Kind) => nameOf(kind, "companyMember_access"),
    everyOne: (kind: Kind) => nameOf(kind, "everyOne_access"),
  },
  addMember: { addMember: ofMembers("add_member") },
  removeMember: { removeMember: ofMembers("remove_member") },
  showWaterMark: ofSwitch("watermark"),
  approveOnlyByAdmin: ofSwitch("approveonlybyadmin"),
  disableReadonlyAbility: { on: ofDocuments("disablereadonlyability_on"), off: ofDocuments("disablereadonlyability_off") },
  parentAuthInfo: {
    restore: () => "restore_parentAuthInfo",
    firstChange: () => "firstChange_parentAuthInfo",
    changeMemberAuth: () => "changeMemberAuth_parentAuthInfo",
  },
} as const;
type Items = typeof fileAuthReportItems;

/** Forms and documents of the old kind are not counted. */
function kindOf({ isDir, isNormalFile, docId }: FileAuthObject): Kind | undefined {
  // Asked first because isNormalFile is true of a folder too; the other way round, folders would
  // be counted as files.
  if (isDir) return "folder";
  if (isNormalFile) return "file";
  if (docId.startsWith("w2_")) return "doc";
  return docId.startsWith("e2_") ? "xls" : undefined;
}

type Place = Readonly<Record<"corpId" | "spaceId" | "spaceName", string>>;

export function useFileAuthReports(object: FileAuthObject, place: () => Place) {
  const { oss, lumiqOnEvent } = usePreloadAdapter();
  const openedAt = performance.now();
  const { docId, fileId, fileInfo, from, isDir, isNormalFile } = object;
  const kind = kindOf(object);
  return {
    reportOpening: (): void => {
      const { corpId: CropID } = place();
      // A folder takes the first branch too, and goes out without a DocID.
      const record = isNormalFile
        ? { itemname: "file_operate_access_control/file", CropID }
        : { itemname: "lettrio_ops_share_menu/editor", CropID, DocID: docId };
      void oss(record, { biz: "lettrio" });
    },
    /** Since the dialog was opened, unless it says otherwise. */
    reportTime: (
      name: "fileAuth_showPageTime" | "fileAuth_fetchDataFromCGITime" | "fileAuth_fetchFromHalyxTime",
      since = openedAt,
    ): void => {
      const fileType = isDir ? "dir" : isNormalFile ? "normalFile" : "lettrio";
      const costedTime = Math.round(performance.now() - since);
      lumiqOnEvent(name, { costedTime, fileType, id: isNormalFile ? fileId : docId });
    },
    report: <Key extends keyof Items>(key: Key, value: keyof Items[Key]): void => {
      // Without a kind there is no name and nothing is sent, even for the parentAuthInfo entries,
      // which ignore the kind.
      const itemname = kind && (fileAuthReportItems[key][value] as (of: Kind) => string)(kind);
      if (itemname) void oss({ itemname, CropID: place().corpId, DocID: docId }, { biz: "lettrio" });
    },
    // Unlike report, this also sends for documents that have no kind; they go out as doc.
    newReport: (itemname: string): void => {
      const { corpId: CropID, spaceId: extra5, spaceName: extra4 } = place();
      const channel2 = isDir ? "folder" : isNormalFile ? "file" : "doc";
      const of = { channel1: from, channel2, extra2: fileInfo.name, extra3: isNormalFile ? fileId : docId };
      void oss({ itemname, CropID, ...of, extra4, extra5 }, { biz: "preview" });
    },
  };
}
