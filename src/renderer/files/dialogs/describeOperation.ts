import type { FileHistoryRecord } from "@/common/contract/fileManager";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { nounOf, scopeOf } from "@/renderer/files/dialogs/describeRecord";
import { isDir, isLettrio } from "@/renderer/items/fileItemRules";

/** By the server's number of the operation; all others are updates. The detail in the next line ends the sentence. */
const texts: Readonly<Record<number, string>> = {
  3: "将 {x} 复制到",
  4: "将 {x} 移动到",
  5: "将 {x} 转发到了Halyx",
  6: "更新了权限",
  7: "将 {x} 重命名为",
  8: "删除了 {x}",
  9: "下载了 {x}",
  10: "星标了 {x}",
  11: "生成了分享链接",
  12: "将 {x} 复制到",
  14: "打开了 {x}",
  15: "取消了星标 {x}",
  16: "将分享链接权限修改为",
  17: "创建了 {x}",
  19: "从回收站恢复了 {x}",
};

/** What was done, and with what or to where; all to be translated. `noun` takes the place of `{x}`. */
export function describeOperation(record: FileHistoryRecord, file: Pick<UIFileItem, "type">) {
  const { oper_type: type, father_name: folder, file_name: name } = record;
  const made = isLettrio(file) ? "创建了 {x}" : "上传了 {x}";
  const detail = type === 16 ? (scopeOf(record) ?? "") : type === 4 || type === 12 ? folder : name;
  const key = type <= 1 ? made : (texts[type] ?? "更新了 {x}");
  return { text: { key, noun: isDir(file) ? "目录" : nounOf(file) }, detail };
}
