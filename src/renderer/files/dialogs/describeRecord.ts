import type { FileHistoryRecord } from "@/common/contract/fileManager";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import type { Translator } from "@/common/texts/translator";
import { isAllLettrioDoc, isAllLettrioExcel, isDir, isLettrio } from "@/renderer/items/fileItemRules";

type Kind = Pick<UIFileItem, "type">;

export function nounOf(file: Kind): string {
  if (isDir(file)) return "文件夹";
  if (isAllLettrioDoc(file)) return "文档";
  return isAllLettrioExcel(file) ? "表格" : "文件";
}

/** By the server's number of the operation. `{x}` is the noun of the file. */
const texts: Readonly<Record<number, string>> = {
  2: "未知操作",
  3: "复制了{x}",
  4: "移动了{x}",
  5: "将{x}转发到Halyx",
  6: "更新了权限",
  8: "删除了{x}",
  9: "下载了{x}",
  11: "生成了分享链接",
  12: "复制了{x}",
  13: "更新了{x}",
  14: "打开了{x}",
  17: "创建了{x}",
  19: "从回收站恢复了{x}",
  21: "导出了本地文件",
  30: "将{x}添加到了其他空间",
  34: "将{x}转发到Talkora",
  35: "预览了{x}",
  105: "通过分享链接访问了文件夹",
};

/** Who may use a link, by the server's number. */
const scopes = ["关闭", "企业内", "所有人"] as const;
export const scopeOf = ({ share_auth }: FileHistoryRecord): string | undefined => scopes[Number(share_auth ?? -1)];

/** What somebody did with the file, in the member's language. */
export function describeRecord(record: FileHistoryRecord, file: Kind, translate: Translator["translate"]): string {
  const { oper_type: type, file_name: name, content, param_json: params } = record;
  if (type === 7) return translate("重命名为：{x}", { x: name });
  if (type === 16) {
    const scope = scopeOf(record);
    return scope ? translate("将分享链接权限修改为：{x}", { x: translate(scope) }) : translate("更新了权限");
  }
  const text = type <= 1 ? (isLettrio(file) ? "创建了{x}" : "上传了{x}") : texts[type];
  if (text) return translate(text, { x: translate(nounOf(file)) });
  return content ? translate(content, readValues(params)).replaceAll(/\{\w+\}/g, "") : translate("未知操作");
}

/** The server's text has places for them; without them it still says what happened. */
function readValues(json: string): Readonly<Record<string, string>> {
  try {
    return (JSON.parse(json || "{}") as Record<string, string> | null) ?? {};
  } catch {
    return {};
  }
}
