import { computed, onActivated, onDeactivated, useTemplateRef, watch } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useBus } from "@/renderer/bus/bus";
import type { FolderView } from "@/renderer/files/folder/FolderView";
import type { FileListHandle, FileListViewType } from "@/renderer/files/list/FileListProps";
import { useContextMenu } from "@/renderer/files/operations/useContextMenu";
import { useFileCommands, type FileOperations } from "@/renderer/files/operations/useFileCommands";
import { useFileOperations } from "@/renderer/files/operations/useFileOperations";
import { useJump } from "@/renderer/files/operations/useJump";
import type { OpenHost } from "@/renderer/files/operations/useOpenFiles";
import { usePreviewWindow, type Surroundings } from "@/renderer/files/operations/usePreviewWindow";
import {
  provideFilesPage,
  type FilesActions,
  type FilesCommands,
  type FilesPage,
  type FilesView,
} from "@/renderer/files/filesPage";
import { useRename } from "@/renderer/files/rename/useRename";
import { useRefusal } from "@/renderer/files/operations/useRefusal";
import { useSelection } from "@/renderer/files/selection/useSelection";
import { useSelectionKeys } from "@/renderer/files/selection/useSelectionKeys";
import { useConflictAlerts } from "@/renderer/files/transfers/useConflictAlerts";
import { useTransferRows } from "@/renderer/files/transfers/useTransferRows";
import { useFileListKeys, type FileListOnView } from "@/renderer/files/useFileListKeys";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

type FilesOnView = {
  readonly files: Pick<FolderView, "directory" | "changeRows"> & Partial<Pick<FolderView, "readAll" | "readAgain">>;
  readonly view: Omit<FilesView, "getFileListContentEl" | "getFileListContentBoundingRect" | "jumpToFilePos">;
  readonly folder: FilesPage["folder"];
  readonly surroundings: () => Surroundings;
  readonly viewType: () => FileListViewType;
  readonly changeViewType: (viewType: FileListViewType) => void;
  readonly refresh: () => unknown;
  /** Above what is on view there is nothing but the left bar. */
  readonly isTop: () => boolean;
  readonly back: () => void;
  readonly toggleSearchArea?: () => unknown;
  /** What is done otherwise on this page, or only there. */
  readonly ownOperations?: (actions: FilesActions) => FileOperations;
} & Pick<FileListOnView<never>, "focusAreaName"> &
  Pick<OpenHost, "reportOpenLettrio"> &
  Pick<FilesCommands, "deleteRecentRecord">;

/**
 * All that members do with the files of a page by mouse and keyboard. The page shows them in a `FileArea` with the ref "area", and
 * their menu with the ref "contextMenu".
 */
export function useFilesOnView({
  files,
  view: given,
  folder,
  surroundings,
  deleteRecentRecord,
  focusAreaName,
  reportOpenLettrio,
  ownOperations,
  ...host
}: FilesOnView) {
  const { Logic } = usePlatform();
  const store = useStore();
  const logger = new Logger("renderer/components/file");
  const area = useTemplateRef<{ readonly list: FileListHandle | null }>("area");
  const list = (): FileListHandle | null => area.value?.list ?? null;
  const menu = useContextMenu();

  const { getDataSource } = given;
  const view: FilesView = {
    ...given,
    ...useJump(given, folder),
    getFileListContentEl: () => list()?.element ?? null,
    getFileListContentBoundingRect: () => list()?.element?.getBoundingClientRect(),
  };
  const readAll = files.readAll ?? (async () => {});
  const chosen = useSelection(() => getDataSource().fileList, readAll);
  const { members: selection } = chosen;
  const folderId = (): string => getDataSource().folderId;
  // Before the next folder's files are there: "select all" would take them as well.
  watch(folderId, () => selection.resetSelectdFileList(), { flush: "sync" });
  const { changeRows } = files;
  const { actions, keyboard } = useFileOperations({
    view,
    folder,
    selection,
    changeRows,
    showPreview: usePreviewWindow(view, surroundings),
    reportOpenLettrio,
    onDeleted: () => moves.standOnSuccessor(),
  });
  useTransferRows(files);
  if (focusAreaName !== "lettrio") useConflictAlerts(view); // each window hears of them, and one tells
  const { readAgain = async () => {} } = files;
  const refuse = useRefusal();
  const rename = useRename({ view, selection, actions, list, changeRows, readAgain, standOn: (row) => chosen.select([], row) });

  let dragFromInside = false;
  const commands = useFileCommands({
    view,
    folder,
    selection,
    actions,
    ownOperations: ownOperations?.(actions),
    hand: {
      showRenameInput: rename.showRenameInput,
      showCreateFolderInput: rename.showCreateFolderInput,
      showRightContextMenu(at, file) {
        if (!selection.checkFileIsSelected(file)) selection.selectSingleFile(file);
        menu.showForChosen(at);
      },
      hideRightContextMenu: menu.hide,
      setDragFromInside: (isFromInside) => void (dragFromInside = isFromInside),
      isDragFromInside: () => dragFromInside,
      deleteRecentRecord,
    },
  });
  const page: FilesPage = { view, folder, selection, actions, commands };
  provideFilesPage(page);

  /** The row of a new folder for which a key waits. What is typed meanwhile would be for what that key brings. */
  let awaited: UIFileItem["fileItemId"];
  /** Right after its name has been typed, keys mean a folder that the server is still making: they act once it is there. */
  const whenThere = (act: () => unknown) => (): unknown => {
    const { value: cursor } = chosen.cursor;
    const made = rename.making.get(cursor);
    if (!made || selection.checkHasFileSelected() || !list()?.isCursorSeen()) return act();
    awaited = cursor;
    return made.then((id) => {
      awaited = undefined;
      return id !== "" && selection.getSelectedFileIds().join() === id && act();
    });
  };
  /** After "select all" what follows is meant for all files, also for those that are still being read. */
  const withAll = (act: () => unknown) =>
    whenThere(async () => {
      const meant = folderId();
      await selection.whenComplete();
      if (folderId() === meant) await act();
    });
  function changeViewType(viewType: FileListViewType): void {
    if (viewType === host.viewType()) return;
    selection.resetSelectdFileList();
    host.changeViewType(viewType);
  }
  function refreshQuickLook(): void {
    if (store.state.config.hasExistQuitLookFlag) keys.handleQuickLook(true);
  }
  /** Below the name of the last chosen file, as far as that is on view. Without one the menu is that of the folder. */
  function showMenuByKey(): void {
    const file = selection.getSelectedFileList().at(-1);
    const row = file && document.getElementById(`fileList_item_${file.fileItemId}`);
    const box = (row ?? list()?.element ?? document.getElementById("spaceToolbar"))?.getBoundingClientRect();
    if (!box) return;
    const place = { clientX: box.left + 44, clientY: Math.min(box.bottom, box.top + 40) };
    if (file) commands.showRightContextMenu(place, file);
    else if (folder) menu.showForFolder(place);
  }
  const moves = useSelectionKeys({
    view,
    selection: chosen,
    openFolder: (entered) => actions.open([entered]),
    list,
    readAll,
    ...host,
    refreshQuickLook,
  });
  /** After a new name, a paste or a deletion nothing is chosen, but the member sees where the keyboard stands. */
  function chooseMarked(): void {
    if (selection.checkHasFileSelected() || !list()?.isCursorSeen()) return;
    const file = getDataSource().fileList.find(({ fileItemId }) => fileItemId === chosen.cursor.value);
    if (file) selection.selectSingleFile(file);
  }
  const keys = useFileListKeys(
    {
      ...moves,
      selectRight: whenThere(moves.selectRight),
      toggleSelectPrevious: whenThere(moves.toggleSelectPrevious),
      toggleSelectFollowing: whenThere(moves.toggleSelectFollowing),
      chooseMarked,
      toggleSelectAll: selection.toggleSelectAll,
      duplicate: withAll(keyboard.duplicate),
      copyByKeyBoard: withAll(keyboard.copyByKeyBoard),
      cutByKeyBoard: withAll(keyboard.cutByKeyBoard),
      pasteByKeyBoard: keyboard.pasteByKeyBoard,
      back: host.back,
      fileOperationClick: (key) => void withAll(() => commands.fileOperationClick(key, selection.getSelectedFileList()))(),
      getSelectedFileList: selection.getSelectedFileList,
      async showCreateFolderInput(mayCreate) {
        if (!folder && !(await mayCreate)) return;
        commands.showCreateFolderInput(mayCreate);
        if (!(await mayCreate)) await refuse(undefined);
      },
      viewDirectory: host.refresh,
      handleFilelistViewChange: changeViewType,
      closePreviewFile: () =>
        void Logic.closePreviewFile().catch((error: unknown) => logger.warn("the preview could not be closed", error)),
      toggleSearchArea: host.toggleSearchArea,
      isContextMenuShowed: menu.isShown,
      isWaiting: () => awaited !== undefined && awaited === chosen.cursor.value,
      showContextMenu: whenThere(showMenuByKey),
    },
    { directory: files.directory, currentFileListViewType: host.viewType, list: () => list()?.element, focusAreaName },
  );

  const bus = useBus();
  /** Another page of the window may be on view, and this one be kept. */
  let isOnView = true;
  onActivated(() => (isOnView = true));
  onDeactivated(() => (isOnView = false));
  bus.on("leftbar_focusFirstItemWhenLeftKeyClick", () => {
    if (!isOnView) return;
    const [first] = getDataSource().fileList;
    if (first && !selection.checkHasFileSelected()) selection.selectSingleFile(first);
    list()?.element?.focus();
  });
  bus.on("file_fileOperationClick", (key, chosen) => isOnView && commands.fileOperationClick(key, chosen));
  bus.on("file_saveAsOperation", (files) => commands.fileOperationClick("saveas", files));

  /** By the server's id. */
  function scrollToRemoteFile(fileId: string): void {
    const { fileItemId } = getDataSource().fileList.find(({ id }) => id === fileId) ?? {};
    if (fileItemId !== undefined) list()?.scrollToFile(fileItemId);
  }
  return {
    list,
    /** With the row of a folder that is being made. */
    rows: rename.rows,
    /** For the `FileArea`. */
    handling: computed(() => ({
      cursorId: chosen.cursor.value,
      renamingId: rename.renamingId.value,
      save: rename.save.value,
      onHideRenameInput: rename.hideRenameInput,
    })),
    changeViewType,
    /** To a file that has got another place, unless the member has gone on to another one. */
    followFile(fileId: string): void {
      if (selection.getSelectedFileList().every(({ id }) => id === fileId)) scrollToRemoteFile(fileId);
    },
    page,
    showFolderMenu: menu.showForFolder,
    selectAndScolltoFilePos(fileId: string): void {
      const file = getDataSource().fileList.find(({ id }) => id === fileId);
      if (!file) return;
      selection.selectSingleFile(file);
      scrollToRemoteFile(fileId);
    },
  };
}
