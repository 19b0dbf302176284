/*
 * Works out the menu of a picker row as groups of entries, from the kind of file, the member's
 * rights and a few switches. Each entry stands behind its own condition, and groups left without
 * entries are dropped, so a caller gets an empty list when nothing applies.
 */
import type { UIFileItem } from "@/common/contract/uiFileItem";
import type { MenuItem } from "@/renderer/components/overlay/menuItems";
import { OperationCodes } from "@/renderer/items/DriveConstants";
import { isDir, isOldLettrio, isPollaro } from "@/renderer/items/fileItemRules";

type SaveMenuFacts = {
  readonly file: UIFileItem;
  /** What the member may do with it. */
  readonly allowed: readonly number[];
  /** The picker is there to look around, not to choose. */
  readonly moreFeature: boolean;
  readonly hasHalyx: boolean;
  readonly isDebugging: boolean;
};

const {
  kOperation_SpaceObjRename: rename,
  kOperation_SpaceObjShare: share,
  kOperation_ObjAuthInfo: seeRights,
  kOperation_SpaceObjCopy: copy,
  kOperation_SpaceObjDelete: remove,
} = OperationCodes;

const offer = (isOffered: boolean, key: string, value: string): readonly MenuItem[] => (isOffered ? [{ key, value }] : []);

/** All that is offered for a row of the picker, in this order. */
export function listSaveMenu({ file, allowed, moreFeature, ...facts }: SaveMenuFacts): ReadonlyArray<readonly MenuItem[]> {
  const may = (operation: number): boolean => allowed.includes(operation);
  const isForm = isPollaro(file);
  // Documents get their delete in a group of its own, other rows in the group above; the two
  // conditions exclude each other, so it never appears twice. Without moreFeature even a file
  // counts as other: with rights to rename and delete and no debugging it gets [[rename],
  // [delete]].
  const isDocument = moreFeature && !isDir(file);
  return [
    [
      ...offer(moreFeature, isDir(file) ? "jumpToDrive" : "open", "打开"),
      ...offer(may(rename) && !(moreFeature && isDir(file)), "rename", "重命名"),
    ],
    [
      ...offer(isDocument && facts.hasHalyx, "forword2HX", "转发"),
      ...offer(isDocument && may(share), "link", isForm ? "获取填写链接" : "获取分享链接"),
      ...offer(isDocument && may(seeRights) && !isOldLettrio(file) && !isForm, "fileAuthManager", "权限管理"),
      ...offer(isDocument && may(copy), "duplicate", isForm ? "复制为新收集表" : "创建副本"),
      ...offer(!isDocument && may(remove), "delete", "删除"),
    ],
    offer(isDocument && may(remove), "delete", "删除"),
    [
      ...offer(facts.isDebugging, "debugCopy", "debug复制文件信息"),
      ...offer(facts.isDebugging, "debugCARGONDownload", "debugCARGON下载"),
    ],
  ].filter(({ length }) => length > 0);
}
