/*
 * Works out which levels can be offered for an object, how they are called and explained, and
 * which of them the signed-in member may give to one entry. Names and tips depend on the kind of
 * object; `levelItemsOf` joins them, and `memberMenuOf` cuts the result down by the operator's own
 * level. The refs of the control are read on each call, so nothing here needs to be kept in step.
 */
import { AuthLevelText, AuthType, AuthTypeWeights } from "@/renderer/items/DriveConstants";
import type { MemberItem } from "@/renderer/permissions/fileAuth/FileAuthSetting";
import type { FileAuthControl } from "@/renderer/permissions/fileAuth/useFileAuthSetting";
import type { LevelItem, LevelMenu } from "@/renderer/members/levelMenu";

type ByLevel = Readonly<Partial<Record<number, string>>>;
const { kDownload, kEdit, kPreviewOnly, kNoAuth } = AuthType;

/**
 * Download and preview share one name, since a document does not tell them apart.
 */
const docAuthLevelNames: ByLevel = { [kDownload]: "仅浏览", [kEdit]: "可编辑", [kPreviewOnly]: "仅浏览" };

/** Who is let in from outside the space can only take files along, whatever the level is called. */
const tips = {
  folder: {
    [kEdit]: "可下载，不可上传文件",
    [kDownload]: "可下载，不可上传文件",
    [kPreviewOnly]: "仅可预览，不可下载文件",
  },
  file: {
    [kEdit]: "可下载，不可修改文件",
    [kDownload]: "可下载，不可修改文件",
    [kPreviewOnly]: "仅可预览，不可下载文件",
  },
  doc: { [kEdit]: "可浏览、编辑、分享此文档", [kDownload]: "可浏览、分享此文档", [kPreviewOnly]: "可浏览、分享此文档" },
  docAdminOnly: { [kEdit]: "可浏览、编辑此文档", [kDownload]: "可浏览此文档", [kPreviewOnly]: "可浏览此文档" },
} as const satisfies Readonly<Record<string, ByLevel>>;

export const levelNamesOf = ({ object }: FileAuthControl): ByLevel => (object.isNormalFile ? AuthLevelText : docAuthLevelNames);

export function levelTipsOf({ object, setting }: FileAuthControl): ByLevel {
  // Has to come first, because an object can be both `isDir` and `isNormalFile`.
  if (object.isDir) return tips.folder;
  if (object.isNormalFile) return tips.file;
  return setting.value.approveOnlyByAdmin ? tips.docAdminOnly : tips.doc;
}

const multipleNames: Readonly<Record<string, string>> = {
  可下载: "将所选成员设置为可下载",
  仅浏览: "将所选成员设置为仅浏览",
  可编辑: "将所选成员设置为可编辑",
};

/** What can be given: taking files along, or seeing and editing a document. */
export function levelItemsOf(control: FileAuthControl): readonly LevelItem[] {
  const [names, descriptions] = [levelNamesOf(control), levelTipsOf(control)];
  const levels = control.object.isNormalFile ? [kDownload] : [kEdit, kDownload];
  return levels.map((key) => {
    const value = names[key] ?? "";
    return { key, value, multipleValue: multipleNames[value], desc: descriptions[key] };
  });
}

/** A member is changed by a manager, or by who has added them, and given no more than that one has. */
export function memberMenuOf(control: FileAuthControl, { fromVid }: Pick<MemberItem, "fromVid">): LevelMenu {
  const { object, setting, facts, corp, isEditable } = control;
  const { isManager, operatorAuth } = facts.value;
  // Without the check for an empty adder, an entry that has none would count as one's own if `vid`
  // were empty too.
  const isOwn = fromVid !== "" && fromVid === corp.value.vid;
  if (!isEditable.value || (!isManager && (setting.value.approveOnlyByAdmin || !isOwn))) return [];
  // On a document preview weighs as much as download, so who may only see can still pass that on.
  // A level without a weight counts as -1, below the others.
  const weightOf = (level: number): number =>
    !object.isNormalFile && level === kPreviewOnly ? weightOf(kDownload) : (AuthTypeWeights[level] ?? -1);
  const given = levelItemsOf(control).filter(({ key }) => weightOf(key) <= weightOf(operatorAuth));
  // Removal is not weighed: who can give no level at all still gets this group.
  return [given, [{ key: kNoAuth, value: "移除", multipleValue: "移除所选成员" }]].filter((group) => group.length > 0);
}
