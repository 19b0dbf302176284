/*
 * Carries out changes to files on the server and brings the rows, the store's copy list and the
 * system clipboard into line with them. Renaming, deleting and starring wait for the server before
 * they touch a row, while link changes the row first and sends afterwards. Renames and deletions
 * also go out through the observer, so that other lists can follow. Deleting has the strictest
 * order: lock check, paths of copied files, server, rows, and the clipboard last.
 */
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { DriveResult } from "@/common/wire/results";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { FILE_CHANGE, FILE_CHANGE_TYPE } from "@/renderer/files/folder/fileChange";
import { useFileObserver, type FileChange } from "@/renderer/files/folder/FileObserver";
import type { FolderView } from "@/renderer/files/folder/FolderView";
import { changeItem } from "@/renderer/files/folder/mergeRows";
import { useFileReports } from "@/renderer/files/folder/useFileReports";
import { useSystemClipboard } from "@/renderer/files/operations/useSystemClipboard";
import type { FilesActions, FilesPage, NewName } from "@/renderer/files/filesPage";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

export type EditHost = Pick<FilesPage, "view" | "selection"> & {
  /** Of the list on view. */
  readonly changeRows: FolderView["changeRows"];
  /** The member has deleted files, which have gone from the rows. */
  readonly onDeleted?: () => void;
};

/** Names, deletes and marks files, on the server and then in the rows on view. */
export function useEditFiles({ view, selection, changeRows, onDeleted }: EditHost) {
  const { Api, Logic, Transmitter } = usePlatform();
  const store = useStore();
  const messages = useMessages();
  const observer = useFileObserver();
  const clipboard = useSystemClipboard();
  const { reportOperation } = useFileReports();
  const logger = new Logger("renderer/BaseMixinOperation");

  const findRow = (id: string): UIFileItem | undefined => view.getDataSource().fileList.find((file) => file.id === id);
  const changeRow = (id: string, change: Partial<UIFileItem>): void =>
    changeRows((row) => (row.id === id ? changeItem(row, change) : row));

  /** Tells all lists of this page what the member has done. */
  function broadcastFileChange(
    type: FileChange["type"],
    {
      topId: spaceId,
      id: fileId,
      parentId: dirId,
      name,
    }: Pick<UIFileItem, "topId" | "id" | "parentId"> & { readonly name?: string },
    { new_name: newName }: { readonly new_name?: string } = {},
  ): void {
    // Only a rename carries names: from "a" to "b" it adds { oldName: "a", newName: "b" }. Other
    // types send just the three ids.
    const change = type === FILE_CHANGE_TYPE.RENAME ? { change: { oldName: name, newName } } : {};
    observer.emit(FILE_CHANGE, { type, file: { spaceId, fileId, dirId }, ...change });
  }

  // True means stop: some file is in use, and the user has already confirmed the alert about it.
  // Callers give up on true without a message of their own.
  async function checkFileLockedMixinOperation(ids: string | readonly string[]): Promise<boolean> {
    const files = [ids].flat().map((id) => ({ id }));
    if (!(await Transmitter.ensureHasFileLocked(files))) return false;
    const desc = "操作无法完成，因为其中的文件夹或文件已在另一程序中打开，请关闭该文件夹或文件，然后重试";
    await messages.alert({ message: "文件正在使用", desc, confirmButtonText: "确认" });
    return true;
  }

  async function modifyMixinOperation({ id, new_name, old_name }: NewName): Promise<void> {
    const row = findRow(id); // its name may be the new one already when the server has answered
    await Api.modifyDirectory({ id, corpId: Logic.getCorpInfo().corpid, newName: new_name });
    reportOperation("rename");
    // A file that is not among the rows on view is still renamed on the server, but there is
    // nothing here to change or broadcast.
    if (!row) return;
    changeRow(id, { name: new_name, updateName: store.state.account.nickname });
    // The old name given by the caller wins over the row's, which may have been changed already.
    broadcastFileChange(FILE_CHANGE_TYPE.RENAME, { ...row, name: old_name ?? row.name }, { new_name });
    selection.deselect([row]);
  }

  async function deleteMixinOperation(files: readonly UIFileItem[], sync = false): Promise<boolean> {
    // False tells the caller that nothing was deleted, be it for an empty list or for a file in
    // use.
    if (files.length === 0 || (await checkFileLockedMixinOperation(files.flatMap(({ id }) => id || [])))) return false;
    // The server and the rows go by fileItemId here, but the copy list goes by id, so both are
    // collected.
    const fileItemIds = files.flatMap(({ fileItemId }) => fileItemId ?? []);
    const { copyFileIdList, copiedPaths } = store.state.folder;
    const copied = files.flatMap(({ id }) => (copyFileIdList.includes(id) ? id : []));
    // With all that was copied the clipboard's paths go, also those of files that have got another name since.
    const isSomeLeft = copied.length > 0 && copied.length < copyFileIdList.length;
    // Asked for before the delete, while the files still exist. With three files copied and one of
    // them deleted, only that one's paths are fetched; with all three deleted, the stored
    // copiedPaths serve.
    const paths = isSomeLeft ? ((await Api.getLocalPaths(copied)) ?? []) : copiedPaths;
    try {
      await Api.deleteDirectoryOrFile({ fileItemIds, corpId: Logic.getCorpInfo().corpid, sync });
    } catch (error) {
      logger.error("deleteMixinOperation err:", error);
      // Only the refusal for forbidden contents is handled here; other errors go on to the caller,
      // and the rows stay as they are.
      if ((error as { readonly code?: number }).code !== DriveResult.holdsForbidden) throw error;
      await view.reloadFilelist(files[0]?.id); // what else lay in the folder may be gone
      await messages.alert({ message: "删除失败", desc: "所选文件夹下包含无权限操作的内容", confirmButtonText: "确认" });
      return false;
    }
    reportOperation("delete");
    deleteViewData(new Set(fileItemIds));
    onDeleted?.();
    if (copied.length > 0) await forgetCopied(new Set(copied), paths);
    return true;
  }

  /** What is gone can't be pasted; what other programs have put on the clipboard since then stays there. */
  async function forgetCopied(gone: ReadonlySet<string>, paths: readonly string[]): Promise<void> {
    // Read anew, since the user may have copied something else while the server was deleting.
    const { copyFileIdList, copyFileList } = store.state.folder;
    store.commit("folder_setCopyFileList", {
      copyFileIdList: copyFileIdList.filter((id) => !gone.has(id)),
      copyFileList: copyFileList.filter(({ id }) => !gone.has(id)),
    });
    const there = await clipboard.readFiles().catch(() => []); // the files are deleted all the same
    // One match is enough to clear the clipboard's files: with a and b on it and a deleted, both
    // go. Without a match it is left alone.
    if (!there.some((path) => paths.includes(path))) return;
    logger.info("deleteMixinOperation copy path set Empty");
    await clipboard.clearFiles();
  }

  function deleteViewData(gone: ReadonlySet<UIFileItem["fileItemId"]>): void {
    // Collected before changeRows drops them, because the broadcast needs their ids and names, and
    // afterwards the search would find none.
    const rows = view.getDataSource().fileList.filter(({ fileItemId }) => gone.has(fileItemId));
    changeRows((row) => (gone.has(row.fileItemId) ? undefined : row));
    for (const row of rows) broadcastFileChange(FILE_CHANGE_TYPE.DELETE, row);
  }

  return {
    broadcastFileChange,
    members: {
      checkFileLockedMixinOperation,
      modifyMixinOperation,
      deleteMixinOperation,
      async createDirectory({ name, spaceId, directoryId }): Promise<string> {
        const folder = await Api.createDirectory({ name, corpId: Logic.getCorpInfo().corpid, spaceId, id: directoryId });
        // An empty string stands for a folder whose id did not come back.
        return folder?.file_id ?? "";
      },
      link({ id, flag }): void {
        const row = findRow(id);
        if (!row) return;
        // The row shows the new state at once, without waiting for the server.
        changeRow(id, { share: flag });
        void Api.linkFileList({ file: row, link: flag, corpId: Logic.getCorpInfo().corpid }).catch(() => {}); // logged by the client
      },
      async star({ id, star }): Promise<void> {
        const row = findRow(id);
        if (!row) return;
        try {
          await Api.addToOrRemoveFromCollectFileList({ file: row, star, corpId: Logic.getCorpInfo().corpid });
          // Reached only when the server has agreed. A failure is logged and not thrown, so the
          // row keeps its star as it was and the caller carries on.
          changeRow(id, { star });
        } catch (error) {
          logger.error("star file error", error);
        }
        reportOperation("subscribe");
      },
    } satisfies Partial<FilesActions>,
  };
}
