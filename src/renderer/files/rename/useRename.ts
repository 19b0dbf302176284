import { computed, nextTick, onScopeDispose, shallowRef, watch } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import type { FolderView } from "@/renderer/files/folder/FolderView";
import { changeItem } from "@/renderer/files/folder/mergeRows";
import type { FileListHandle } from "@/renderer/files/list/FileListProps";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { useFileReports } from "@/renderer/files/folder/useFileReports";
import type { FilesPage } from "@/renderer/files/filesPage";
import { isFakeCreate, useNewFolderRow, type NewFolderRow } from "@/renderer/files/rename/newFolderRow";
import { useFileHub } from "@/renderer/files/folder/useFileHub";
import { Logger } from "@/renderer/platform/Logger";
import { useStore } from "@/renderer/platform/useStore";

type RenameHost = Pick<FilesPage, "view" | "selection" | "actions"> & {
  readonly list: () => FileListHandle | null;
  readonly changeRows: FolderView["changeRows"];
  /** Shows what has been made. */
  readonly readAgain: () => Promise<void>;
  /** Puts the keyboard on a row; nothing is chosen then. */
  readonly standOn: (fileItemId: number) => void;
};

/** Names files and makes folders in their place in the list. `rows` has those of new folders first. */
export function useRename({ view, selection, actions, list, changeRows, readAgain, standOn }: RenameHost) {
  const store = useStore();
  const createNewFolderRow = useNewFolderRow();
  const { reportOperation } = useFileReports();
  const { isFileHub, giveUpFileHub } = useFileHub();
  const tellFailure = useFailureNote();
  const logger = new Logger("useRename");

  const renamingId = shallowRef<number>();
  /** The member may not give the name that is typed. The box stays: once closed, it would leave the rest of the word to the list. */
  const isRefused = shallowRef(false);
  /** The latest first. Once made, each stands in for the folder until the list has that. */
  const newFolders = shallowRef<readonly NewFolderRow[]>([]);
  const rows = computed(() => {
    const { fileList } = view.getDataSource();
    if (newFolders.value.length === 0) return fileList;
    const listed = new Set(fileList.map(({ id }) => id));
    return [...newFolders.value.filter(({ id }) => id === "" || !listed.has(id)), ...fileList];
  });

  function open(fileItemId: number, may = Promise.resolve(true)): void {
    renamingId.value = fileItemId;
    isRefused.value = false;
    store.commit("folder_updateFileListStatus", { status: "rename" });
    void may.then((isAllowed) => renamingId.value === fileItemId && (isRefused.value = !isAllowed));
  }
  function closeInput(): void {
    if (renamingId.value === undefined) return;
    renamingId.value = undefined;
    store.commit("folder_updateFileListStatus", { status: "normal" });
  }
  function hideRenameInput(): void {
    newFolders.value = newFolders.value.filter(({ fileItemId }) => fileItemId !== renamingId.value);
    closeInput();
  }
  function leaveFolder(): void {
    newFolders.value = [];
    closeInput();
  }
  onScopeDispose(leaveFolder);
  watch(() => view.getDataSource().folderId, leaveFolder); // what was to be named is gone from view

  async function showCreateFolderInput(mayCreate?: Promise<boolean>): Promise<void> {
    if (newFolders.value.some(({ fileItemId }) => fileItemId === renamingId.value)) return;
    selection.resetSelectdFileList();
    const folder = createNewFolderRow(rows.value);
    newFolders.value = [folder, ...newFolders.value];
    open(folder.fileItemId, mayCreate);
    await nextTick();
    list()?.scrollToFile(folder.fileItemId);
  }

  /** Answers the server's id; "" when there is none, or the member has gone on to another folder. */
  async function createFolder(unnamed: NewFolderRow, name: string): Promise<string> {
    const { roomId, folderId } = view.getDataSource();
    const named = { ...unnamed, name };
    const replace = (row: NewFolderRow, ...by: readonly NewFolderRow[]): void =>
      void (newFolders.value = newFolders.value.flatMap((one) => (one === row ? by : one)));
    replace(unnamed, named);
    closeInput(); // the list takes clicks, and the next new folder, while the server makes this one
    standOn(named.fileItemId); // where it stood before, the next key would act on another file
    let id = "";
    try {
      id = await actions.createDirectory({ name, spaceId: roomId, directoryId: folderId });
    } catch (error) {
      logger.error("createFolder error", error);
      tellFailure(error, "新建文件夹失败，请重试");
    }
    if (!newFolders.value.includes(named)) return "";
    if (!id) {
      replace(named);
      return "";
    }
    replace(named, { ...named, id });
    /** Else the member is already at the next one. */
    const isLatest = (): boolean => newFolders.value.every(({ fileItemId }) => fileItemId >= named.fileItemId);
    if (isLatest()) chooseNewFolder(id); // a chosen one is read, too, when it lies far down
    const isChosen = selection.getSelectedFileIds().join() === id;
    const shown = readMade()
      .then(() => nextTick())
      .then(() => view.getDataSource().folderId === folderId && isLatest() && chooseNewFolder(id));
    if (!isChosen) await shown; // else keys can act on it already
    return id;
  }

  /** What comes of the folders that the server is making, by the keys of their rows. */
  const making = new Map<UIFileItem["fileItemId"], Promise<string>>();
  async function saveNewFolder(row: NewFolderRow, name: string): Promise<void> {
    const made = createFolder(row, name);
    making.set(row.fileItemId, made);
    await made;
    making.delete(row.fileItemId);
  }

  /** From then on the list's own rows show what has been made, unless it stands still for what the member does. */
  async function readMade(): Promise<void> {
    const made = newFolders.value.filter(({ id }) => id !== "");
    if (made.length === 0) return;
    await readAgain().catch(() => {}); // logged by the client; the next folder can be made all the same
    if (store.state.folder.fileListStatus === "normal") newFolders.value = newFolders.value.filter((one) => !made.includes(one));
  }
  watch(
    () => store.state.folder.fileListStatus,
    (status) => status === "normal" && void readMade(),
  );

  /** Unless the member has chosen something else meanwhile. */
  function chooseNewFolder(id: string): void {
    const folder = view.getDataSource().fileList.find((file) => file.id === id);
    if (folder?.fileItemId === undefined || selection.getSelectedFileList().some((file) => file.id !== id)) return;
    selection.selectSingleFile(folder);
    list()?.scrollToFile(folder.fileItemId);
  }

  async function renameFile({ id, fileItemId, name: oldName }: UIFileItem, name: string): Promise<void> {
    if (!id) return;
    logger.info("renameFolder -> renameFile");
    const show = (shown: string): void =>
      changeRows((row) => (row.fileItemId === fileItemId ? changeItem(row, { name: shown }) : row));
    show(name); // the server's answer may take its time
    try {
      if (await actions.checkFileLockedMixinOperation(id)) return show(oldName);
      reportOperation("rename/btn");
      await actions.modifyMixinOperation({ id, new_name: name, old_name: oldName });
      if (isFileHub(id)) await giveUpFileHub();
    } catch (error) {
      show(oldName);
      logger.error("renameFolder error", error);
      tellFailure(error, "重命名失败");
    }
  }

  function save(file: UIFileItem, name: string): Promise<void> {
    if (isFakeCreate(file)) return saveNewFolder(file, name);
    if (renamingId.value === file.fileItemId) closeInput();
    return renameFile(file, name);
  }

  return {
    renamingId,
    rows,
    /** For the box in the row. */
    save: computed(() => (isRefused.value ? undefined : save)),
    hideRenameInput,
    making: making as ReadonlyMap<UIFileItem["fileItemId"], Promise<string>>,
    showRenameInput: ({ fileItemId }: UIFileItem, mayRename?: Promise<boolean>): void => {
      // The member may have gone on while they were asked whether they want to.
      if (fileItemId === undefined || !rows.value.some((row) => row.fileItemId === fileItemId)) return;
      open(fileItemId, mayRename);
      list()?.scrollToFile(fileItemId); // only rows on view have a box
    },
    showCreateFolderInput: (mayCreate?: Promise<boolean>): void =>
      void showCreateFolderInput(mayCreate).catch((error: unknown) => logger.error("no folder can be made", error)),
  };
}
