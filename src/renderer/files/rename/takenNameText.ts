import type { UIFileItem } from "@/common/contract/uiFileItem";
import { isDir } from "@/renderer/items/fileItemRules";

/** Why a name can't be given that `other` has; to be translated, with the name as `{x}`. */
export const takenNameText = (other: Pick<UIFileItem, "type">): string =>
  isDir(other) ? "此位置已经存在名称为“{x}”的文件夹，请使用其他名称。" : "此位置已经存在名称为“{x}”的文件，请使用其他名称。";
