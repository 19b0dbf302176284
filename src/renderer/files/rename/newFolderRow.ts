import { VersionState } from "@/common/constants/fileItem";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { FileType } from "@/renderer/items/DriveConstants";
import { getNewFolderName } from "@/renderer/files/rename/getNewFolderName";
import { useI18n } from "@/renderer/i18n/i18n";
import { useStore } from "@/renderer/platform/useStore";

/** A folder that is still to be made. Stored rows have positive keys, these go down from -1. */
export type NewFolderRow = UIFileItem & { readonly fileItemId: number };
export const isFakeCreate = (file: UIFileItem): file is NewFolderRow => (file.fileItemId ?? 0) < 0;

/** Makes such rows for a list, each with a name that is free there. */
export function useNewFolderRow(): (files: readonly UIFileItem[]) => NewFolderRow {
  const store = useStore();
  const { translate, locale } = useI18n();
  let lastKey = 0;

  return function createNewFolderRow(files) {
    const base = locale.value === "en" ? "untitled folder" : translate("新建文件夹");
    const now = Date.now() / 1000;
    return {
      fileItemId: --lastKey,
      id: "",
      name: getNewFolderName(base, files),
      type: FileType.kEntryDir,
      status: 1,
      versionState: VersionState.Not_Synced_Download,
      creatorName: store.state.account.nickname,
      createTime: now,
      lastUpdateTime: now,
      thumbFileId: "",
      star: false,
    } as NewFolderRow;
  };
}
