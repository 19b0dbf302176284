import type { UIFileItem } from "@/common/contract/uiFileItem";
import { AuthType, OperationCodes } from "@/renderer/items/DriveConstants";
import { useFileAuth } from "@/renderer/permissions/useFileAuth";
import { useStore } from "@/renderer/platform/useStore";

/** Which of the files may come to this machine: some may only be looked at. */
export function useDownloadRight() {
  const { mxAuth_getFileOperatorMapRoleInfoByFileList, mxAuth_hasAuthToActionByAllowOperation } = useFileAuth();
  const { status } = useStore().state;

  return async function filterDownloadable(files: readonly UIFileItem[]): Promise<readonly UIFileItem[]> {
    const roles = await mxAuth_getFileOperatorMapRoleInfoByFileList(files);
    return files.filter(({ id }) => {
      const known = roles.get(id);
      if (!known) return !status.onLine; // nobody can tell now: the server decides when the file is fetched
      const mayDownload = mxAuth_hasAuthToActionByAllowOperation(
        known.allow_operations,
        OperationCodes.kOperation_SpaceFileDownload,
      );
      return mayDownload && known.role?.auth !== AuthType.kPreviewOnly;
    });
  };
}
