import { computed, nextTick, onScopeDispose, shallowRef, watch } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import type { FolderView } from "@/renderer/files/folder/FolderView";
import { changeItem } from "@/renderer/files/folder/mergeRows";
import type { FileListHandle } from "@/renderer/files/list/FileListProps";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { useFileReports } from "@/renderer/files/folder/useFileReports";
import type { FilesPage } from "@/renderer/files/filesPage";
import { isFakeCreate, newFolderKey, useNewFolderRow } from "@/renderer/files/rename/newFolderRow";
import { useFileHub } from "@/renderer/files/folder/useFileHub";
import { Logger } from "@/renderer/platform/Logger";
import { useStore } from "@/renderer/platform/useStore";

type RenameHost = Pick<FilesPage, "view" | "selection" | "actions"> & {
  readonly list: () => FileListHandle | null;
  readonly changeRows: FolderView["changeRows"];
  /** Shows what has been made. */
  readonly readAgain: () => Promise<void>;
};

/** Names files and makes folders in their place in the list. `rows` has the row of the new folder first. */
export function useRename({ view, selection, actions, list, changeRows, readAgain }: RenameHost) {
  const store = useStore();
  const createNewFolderRow = useNewFolderRow();
  const { reportOperation } = useFileReports();
  const { isFileHub, giveUpFileHub } = useFileHub();
  const tellFailure = useFailureNote();
  const logger = new Logger("useRename");

  const renamingId = shallowRef<number>();
  const fakeNewFolder = shallowRef<UIFileItem>();
  const rows = computed(() => {
    const { fileList } = view.getDataSource();
    const fake = fakeNewFolder.value;
    return fake && !fileList.some(({ id }) => id !== "" && id === fake.id) ? [fake, ...fileList] : fileList;
  });
  watch(rows, (shown) => {
    if (fakeNewFolder.value && !shown.includes(fakeNewFolder.value)) fakeNewFolder.value = undefined;
  });
  /** The last folder that was named: the next one has to know its name. */
  let creating: Promise<void> = Promise.resolve();

  function open(fileItemId: number | undefined): void {
    renamingId.value = fileItemId;
    store.commit("folder_updateFileListStatus", { status: "rename" });
  }
  function closeInput(): void {
    if (renamingId.value === undefined) return;
    renamingId.value = undefined;
    store.commit("folder_updateFileListStatus", { status: "normal" });
  }
  function hideRenameInput(): void {
    fakeNewFolder.value = undefined;
    closeInput();
  }
  onScopeDispose(hideRenameInput);
  watch(() => view.getDataSource().folderId, hideRenameInput); // what was to be named is gone from view

  async function showCreateFolderInput(): Promise<void> {
    await creating;
    if (renamingId.value === newFolderKey) return;
    selection.resetSelectdFileList();
    fakeNewFolder.value = createNewFolderRow(view.getDataSource().fileList);
    open(newFolderKey);
    await nextTick();
    list()?.scrollToFile(newFolderKey);
  }

  async function createFolder(name: string): Promise<void> {
    const { roomId, folderId } = view.getDataSource();
    if (!fakeNewFolder.value) return;
    const fake = { ...fakeNewFolder.value, name };
    fakeNewFolder.value = fake;
    closeInput(); // the list takes clicks while the server makes the folder
    let id = "";
    try {
      id = await actions.createDirectory({ name, spaceId: roomId, directoryId: folderId });
    } catch (error) {
      logger.error("createFolder error", error);
      tellFailure(error, "新建文件夹失败，请重试");
    }
    if (fakeNewFolder.value !== fake) return; // the member has gone on to another folder
    const made = id ? { ...fake, id } : undefined;
    fakeNewFolder.value = made; // stands in for the folder until the list has that
    if (!made) return;
    chooseNewFolder(id); // a chosen one is read, too, when it lies far down
    await readAgain().catch(() => {}); // logged by the client; the next folder can be made all the same
    if (fakeNewFolder.value === made && store.state.folder.fileListStatus === "normal") fakeNewFolder.value = undefined;
    await nextTick();
    if (view.getDataSource().folderId === folderId) chooseNewFolder(id);
  }

  /** Unless the member has chosen something else meanwhile. */
  function chooseNewFolder(id: string): void {
    const folder = view.getDataSource().fileList.find((file) => file.id === id);
    if (folder?.fileItemId === undefined || selection.getSelectedFileList().some((file) => file.id !== id)) return;
    selection.selectSingleFile(folder);
    list()?.scrollToFile(folder.fileItemId);
  }

  async function renameFile({ id, fileItemId, name: oldName }: UIFileItem, name: string): Promise<void> {
    if (!id || (await actions.checkFileLockedMixinOperation(id))) return;
    logger.info("renameFolder -> renameFile");
    const show = (shown: string): void =>
      changeRows((row) => (row.fileItemId === fileItemId ? changeItem(row, { name: shown }) : row));
    const renaming = actions.modifyMixinOperation({ new_name: name, id });
    show(name);
    reportOperation("rename/btn");
    // The box closes now; the server's answer may take its time.
    renaming
      .then(() => (isFileHub(id) ? giveUpFileHub() : undefined))
      .catch((error: unknown) => {
        show(oldName);
        failRenaming(error);
      });
  }

  function failRenaming(error: unknown): void {
    logger.error("renameFolder error", error);
    tellFailure(error, "重命名失败");
  }

  async function save(file: UIFileItem, name: string): Promise<void> {
    if (isFakeCreate(file)) return (creating = createFolder(name));
    await renameFile(file, name).catch(failRenaming);
    if (renamingId.value === file.fileItemId) hideRenameInput(); // the box may have gone from view, and closes nothing then
  }

  return {
    renamingId,
    rows,
    /** For the box in the row. */
    save,
    hideRenameInput,
    showRenameInput: ({ fileItemId }: UIFileItem): void => {
      // The member may have gone on while somebody asked for their right.
      if (fileItemId === undefined || !rows.value.some((row) => row.fileItemId === fileItemId)) return;
      open(fileItemId);
      list()?.scrollToFile(fileItemId); // only rows on view have a box
    },
    showCreateFolderInput: (): void =>
      void showCreateFolderInput().catch((error: unknown) => logger.error("no folder can be made", error)),
  };
}
