/*
 * Opens one dialog component for two jobs, making a folder and renaming a file, and passes the
 * confirmed name to `create` or `rename`. Both look for the name in the list on view first, and
 * when it is taken they show an alert in place of asking for the change. Whatever they throw ends
 * in the failure note.
 */
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useDialogs, useMessages } from "@/renderer/components/overlay/overlays";
import FileCreateDialog from "@/renderer/files/dialogs/FileCreateDialog.vue";
import { isDir, isNormalFile, isOnline } from "@/renderer/items/fileItemRules";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { useFileReports } from "@/renderer/files/folder/useFileReports";
import type { FilesPage } from "@/renderer/files/filesPage";
import { takenNameText } from "@/renderer/files/rename/takenNameText";
import { useI18n } from "@/renderer/i18n/i18n";

/** Names files in a dialog, where a list has no room for it in its rows. */
export function useNameDialogs({ view, actions }: Pick<FilesPage, "view" | "actions">) {
  const { openDialog } = useDialogs();
  const messages = useMessages();
  const { translate } = useI18n();
  const { reportOperation } = useFileReports();
  const tellFailure = useFailureNote();

  const tellTaken = (message: string, other: UIFileItem, x: string): unknown =>
    messages.alert({ message, desc: translate(takenNameText(other), { x }), confirmButtonText: "确认" });

  async function create(name: string): Promise<unknown> {
    const { roomId: spaceId, folderId: directoryId, fileList } = view.getDataSource();
    // The match is exact and counts every entry of the list, folders and files alike.
    const other = fileList.find((file) => file.name === name);
    return other ? tellTaken("新建失败", other, name) : actions.createDirectory({ name, spaceId, directoryId });
  }

  async function rename(file: UIFileItem, name: string): Promise<unknown> {
    const isSame = (one: UIFileItem): boolean => !isOnline(one) && one.name.toLowerCase() === name.toLowerCase();
    // Online files stand outside the check on both sides: one that is renamed skips the search,
    // and one in the list blocks no name.
    const other = isOnline(file) ? undefined : view.getDataSource().fileList.find(isSame);
    if (other) return tellTaken("重命名失败", other, name);
    // A locked file ends here without a word, because the lock check has told the member already.
    if (!file.id || (await actions.checkFileLockedMixinOperation(file.id))) return undefined;
    await actions.modifyMixinOperation({ new_name: name, id: file.id });
    // Reached only when the change has succeeded, since a failure leaves by the `await` above.
    return reportOperation("rename/btn");
  }

  return {
    showNewFolderDialog: () =>
      openDialog(FileCreateDialog, {
        title: "新建文件夹",
        description: "文件夹名称",
        confirmHandler: ({ name }) => void create(name).catch((error: unknown) => tellFailure(error, "新建文件夹失败，请重试")),
      }),
    showRenameDialog: (file: UIFileItem) =>
      openDialog(FileCreateDialog, {
        title: isDir(file) ? "重命名文件夹" : "重命名文件",
        description: isDir(file) ? "文件夹名称" : "文件名称",
        name: file.name,
        type: isNormalFile(file),
        confirmHandler: ({ name }) => void rename(file, name).catch((error: unknown) => tellFailure(error, "重命名失败")),
      }),
  };
}
