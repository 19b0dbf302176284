/*
 * Turns the state of an import into the words shown for it and the one action offered with it.
 */
import { OPERATION_STATUS } from "@/common/constants/transfers";
import type { ImportItem } from "@/renderer/pages/lettrio/import/useDocumentImports";

const { PENDING, ACTION, SUCCESS, FAIL } = OPERATION_STATUS;

export const IMPORT_ACTION = { CANCEL_IMPORT: "cancelImport", RETRY: "retry", OPEN: "open" } as const;
export type ImportAction = (typeof IMPORT_ACTION)[keyof typeof IMPORT_ACTION];

const statusTexts: Readonly<Record<number, string>> = {
  [PENDING]: "等待导入",
  [ACTION]: "导入中",
  [SUCCESS]: "导入成功",
  [FAIL]: "导入失败",
};
/**
 * A failure shows its own reason if it has one; with "" it falls back to the general text. A
 * status outside the table gets the last text.
 */
export const statusTextOf = ({ fileStatus, errMsg }: ImportItem): string =>
  (fileStatus === FAIL && errMsg) || (statusTexts[fileStatus] ?? "状态异常");

/** What the member can do with it. */
export function actionOf({ fileStatus }: ImportItem): { readonly key: ImportAction; readonly value: string } {
  if (fileStatus === SUCCESS) return { key: IMPORT_ACTION.OPEN, value: "打开" };
  if (fileStatus === FAIL) return { key: IMPORT_ACTION.RETRY, value: "重试" };
  // Holds for waiting and running imports, and for any status not named above.
  return { key: IMPORT_ACTION.CANCEL_IMPORT, value: "取消导入" };
}
