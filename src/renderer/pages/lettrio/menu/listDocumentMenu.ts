import type { UIFileItem } from "@/common/contract/uiFileItem";
import type { MenuItem } from "@/renderer/components/overlay/menuItems";
import { OperationCodes } from "@/renderer/items/DriveConstants";
import { isDir, isOldLettrio, isPollaro } from "@/renderer/items/fileItemRules";
import type { DrivePlace } from "@/renderer/pages/lettrio/home/useDrivePlaces";

type DocumentMenuFacts = {
  readonly files: readonly UIFileItem[];
  /** What the member may do with the first of them. */
  readonly allowed: readonly number[];
  readonly places: readonly DrivePlace[];
  readonly isPinned: boolean;
  /** The menu is opened among the pinned ones. */
  readonly isAmongPinned: boolean;
  readonly hasHalyx: boolean;
  readonly isDebugging: boolean;
};

type Groups = ReadonlyArray<readonly MenuItem[]>;

/** The key of the entry that leads to a place, by its number. */
export const jumpKeyOf = (index: number): string => `jumpToDrive${index}`;

function driveEntry(file: UIFileItem, places: readonly DrivePlace[]): readonly MenuItem[] {
  if (isPollaro(file)) return [];
  const value = "在Nimbra中查看";
  if (places.length === 1) return [{ key: jumpKeyOf(0), value }];
  if (places.length > 1) {
    const children = places.map(({ relativePath }, index) => ({ key: jumpKeyOf(index), name: relativePath }));
    return [{ key: "places", value, children }];
  }
  return isOldLettrio(file) ? [] : [{ key: "add2Drive", value: "添加到Nimbra" }];
}

const offer = (isOffered: boolean, key: string, value: string): readonly MenuItem[] => (isOffered ? [{ key, value }] : []);

/** All that is offered for documents, in this order. */
export function listDocumentMenu(facts: DocumentMenuFacts): Groups {
  const { files, allowed, places, isPinned, isAmongPinned, hasHalyx, isDebugging } = facts;
  const [file] = files;
  if (!file) return [];
  if (files.length > 1) return [offer(true, "open", "打开")];

  const pin = isPinned ? offer(true, "deleteTopFile", "从快速访问移除") : offer(true, "add2TopFile", "添加到快速访问");
  const debug = offer(isDebugging, "debugCopy", "debug复制文件信息");
  if (isDir(file)) return [[...offer(true, "openTopFileDir", "打开"), ...pin], debug].filter(({ length }) => length > 0);

  const isForm = isPollaro(file);
  // The rights of old documents have a dialog of their own, which their own pages open.
  const mayManage = allowed.includes(OperationCodes.kOperation_ObjAuthInfo) && !isForm && !isOldLettrio(file);
  const mayCopy = allowed.includes(OperationCodes.kOperation_SpaceObjCopy);
  return [
    offer(true, isAmongPinned ? "topfile_open" : "open", "打开"),
    [
      ...offer(hasHalyx, "forword2HX", "转发"),
      ...offer(true, "link", isForm ? "获取填写链接" : "获取分享链接"),
      ...offer(mayManage, "fileAuthManager", "权限管理"),
    ],
    [...pin, ...driveEntry(file, places), ...offer(mayCopy, "duplicate", isForm ? "复制为新收集表" : "创建副本")],
    offer(true, "delete", "删除"),
    debug,
  ].filter(({ length }) => length > 0);
}
