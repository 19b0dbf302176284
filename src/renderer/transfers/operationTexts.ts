import { OPERATE_TYPE, OPERATION_STATUS } from "@/common/constants/transfers";
import type { OperationRecord } from "@/common/contract/fileOperationManager";
import type { Translator } from "@/common/texts/translator";

/** Of one file, and of several. The name stands before it, so that a long one gives way and the rest stays. */
const failures: ReadonlyMap<number, readonly [one: string, several: string]> = new Map([
  [OPERATE_TYPE.UPLOAD, ["上传异常", "等{x}个文件上传异常"]],
  [OPERATE_TYPE.DOWNLOAD, ["下载异常", "等{x}个文件下载异常"]],
  [OPERATE_TYPE.COPY, ["复制异常", "等{x}个文件复制异常"]],
  [OPERATE_TYPE.CUT, ["剪切异常", "等{x}个文件剪切异常"]],
  [OPERATE_TYPE.MOVE, ["移动异常", "等{x}个文件移动异常"]],
  [OPERATE_TYPE.DELETE, ["删除异常", "等{x}个文件删除异常"]],
]);

/** What follows the name of the file that stands for all. */
export function textBehindName({ fileStatus, operateType, fileCount }: OperationRecord, { translate }: Translator): string {
  const [one, several] = fileStatus === OPERATION_STATUS.FAIL ? (failures.get(operateType) ?? ["", ""]) : ["", "等 {x} 个文件"];
  return fileCount > 1 ? translate(several, { x: fileCount }) : translate(one);
}

/** Downloads count in theirs: "正在下载 [3/12]". */
export function titleOf({ operateTitle }: OperationRecord, { translate }: Translator): string {
  const [title = "", ...count] = operateTitle.split(" ");
  return [translate(title), ...count].join(" ");
}
