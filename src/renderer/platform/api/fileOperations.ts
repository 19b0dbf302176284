import type { InvokeClient } from "@/common/invoke";
import { pass, pick } from "@/renderer/platform/api/reach";

type File = { readonly file: { readonly id: string } };

/** Changes of files and folders. Where a record names one entry `id`, it is the server's. */
export const createFileOperationMembers = (invoke: InvokeClient) => ({
  createDirectory: pick(invoke, "FileOperator.createDirectory", "name", "corpId", "spaceId", "id"),
  createWord: pick(invoke, "FileOperator.createWord", "name", "corpId", "spaceId", "id", "tplId", "tplLevel"),
  createExcel: pick(invoke, "FileOperator.createExcel", "name", "corpId", "spaceId", "id", "tplId", "tplLevel"),
  modifyDirectory: pick(invoke, "FileOperator.rename", "id", "corpId", "newName"),
  move: pick(invoke, "FileOperator.move", "fileIdList", "corpId", "destId", "spaceId"),
  /** Both carry a list in `id`. They complete when all is done. */
  copyFile: pick(invoke, "FileOperationManager.copy", "id", "corpId", "destId", "spaceId"),
  moveFile: pick(invoke, "FileOperationManager.move", "id", "corpId", "destId", "spaceId"),
  /** By the keys of the rows. `sync` spares the card of a long operation. */
  deleteDirectoryOrFile: async ({
    fileItemIds,
    corpId,
    sync = false,
  }: {
    readonly fileItemIds: readonly number[];
    readonly corpId: string;
    readonly sync?: boolean;
  }): Promise<void> => {
    await invoke(sync ? "FileOperator.delete" : "FileOperationManager.delete", fileItemIds, corpId);
  },
  sendEdits: pass(invoke, "FileManager.sendEdits"),
  addToOrRemoveFromCollectFileList: ({ file, corpId, star }: File & { readonly corpId: string; readonly star: boolean }) =>
    invoke("FileOperator.star", file.id, corpId, star),
  linkFileList: ({ file, corpId, link }: File & { readonly corpId: string; readonly link: boolean }) =>
    invoke("FileOperator.link", file.id, corpId, link),

  /** For good: one entry, or several. */
  deleteDirectoryOrFileInRecycle: ({ id = "", file_ids = [] }: { readonly id?: string; readonly file_ids?: readonly string[] }) =>
    invoke("FileOperator.deleteDirectoryOrFileInRecycle", id, file_ids),
  restoreDirectoryOrFileInRecycle: pick(invoke, "FileOperator.restoreDirectoryOrFileInRecycle", "id"),
  getRestorePathInRecycle: pick(invoke, "FileOperator.getRestorePathInRecycle", "id"),

  uploadFileWithPaths: pass(invoke, "FileManager.newUploadFileWithPaths"),
  shareFilesToHalyx: pass(invoke, "FileManager.shareFileItemsToHalyx"),
  getAllParentSegments: pass(invoke.invokeWillCancelPreviousSameMethod, "FileManager.getAllParentSegments"),
});
