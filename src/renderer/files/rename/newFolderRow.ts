import { VersionState } from "@/common/constants/fileItem";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { FileType } from "@/renderer/items/DriveConstants";
import { getNewFolderName } from "@/renderer/files/rename/getNewFolderName";
import { useI18n } from "@/renderer/i18n/i18n";
import { useStore } from "@/renderer/platform/useStore";

/** The row of a folder that is still to be made; stored rows have positive keys. */
export const newFolderKey = -1;
export const isFakeCreate = ({ fileItemId }: Pick<UIFileItem, "fileItemId">): boolean => fileItemId === newFolderKey;

/** Makes that row for a list, with a name that is free there. */
export function useNewFolderRow(): (files: readonly UIFileItem[]) => UIFileItem {
  const store = useStore();
  const { translate, locale } = useI18n();

  return function createNewFolderRow(files) {
    const base = locale.value === "en" ? "untitled folder" : translate("新建文件夹");
    const now = Date.now() / 1000;
    return {
      fileItemId: newFolderKey,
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
    } as UIFileItem;
  };
}
