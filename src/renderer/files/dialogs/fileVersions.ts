import type { FileHistoryRecord } from "@/common/contract/fileManager";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { isNormalFile } from "@/renderer/items/fileItemRules";

export type FileVersion = {
  readonly ver: number;
  readonly records: readonly FileHistoryRecord[];
  /** With the content of that version, when it can be fetched. */
  readonly downloadFile?: FileHistoryRecord;
};

/** Uploaded, updated, made: the content is from then. */
const withContent: readonly number[] = [1, 13, 17];

/** In the order of the records, the present version first. */
export function fileVersions(
  records: readonly FileHistoryRecord[],
  file: Pick<UIFileItem, "type">,
  mayDownload: boolean,
): readonly FileVersion[] {
  const byVersion = new Map<number, FileHistoryRecord[]>();
  for (const record of records) {
    if (record.ver) byVersion.set(record.ver, [...(byVersion.get(record.ver) ?? []), record]);
  }
  const canDownload = mayDownload && isNormalFile(file);
  return [...byVersion].map(([ver, listed]) => {
    const downloadFile = listed.find(({ oper_type: type, store_id: id }) => id !== "" && withContent.includes(type));
    return { ver, records: listed, ...(canDownload && downloadFile && { downloadFile }) };
  });
}
