import { computed, useTemplateRef, watch } from "vue";
import { useBus } from "@/renderer/bus/bus";
import type { FolderView } from "@/renderer/files/folder/FolderView";
import type { FileListHandle, FileListViewType } from "@/renderer/files/list/FileListProps";
import { useFileOperations, type OperationsHost } from "@/renderer/files/operations/useFileOperations";
import type { DataSource, PageContext } from "@/renderer/files/pageContext";
import { useRename } from "@/renderer/files/rename/useRename";
import { useSelection } from "@/renderer/files/selection/useSelection";
import { useSelectionKeys } from "@/renderer/files/selection/useSelectionKeys";
import { useConflictAlerts } from "@/renderer/files/transfers/useConflictAlerts";
import { useTransferRows } from "@/renderer/files/transfers/useTransferRows";
import { useFileListKeys } from "@/renderer/files/useFileListKeys";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

type MenuPlace = Parameters<PageContext["showRightContextMenu"]>[0];

type FilesOnView = Pick<OperationsHost, "page" | "offer" | "isGlobalSearch"> & {
  readonly files: Pick<FolderView, "directory" | "changeRows"> & Partial<Pick<FolderView, "readAll" | "readAgain">>;
  readonly getDataSource: () => DataSource;
  readonly viewType: () => FileListViewType;
  readonly changeViewType: (viewType: FileListViewType) => void;
  readonly refresh: () => unknown;
  /** Above what is on view there is nothing but the left bar. */
  readonly isTop: () => boolean;
  readonly back: () => void;
  readonly isContextMenuShowed: () => boolean;
  /** The menu of the folder itself, where there is one. */
  readonly showFolderMenu?: (at: MenuPlace) => void;
  readonly toggleSearchArea?: () => unknown;
};

/** All that members do with the files of a page by mouse and keyboard. The page shows them in a `FileArea` with the ref "area". */
export function useFilesOnView({ page, offer, isGlobalSearch, files, getDataSource, ...view }: FilesOnView) {
  const { Logic } = usePlatform();
  const store = useStore();
  const logger = new Logger("renderer/components/file");
  const area = useTemplateRef<{ readonly list: FileListHandle | null }>("area");
  const list = (): FileListHandle | null => area.value?.list ?? null;

  offer({
    getDataSource,
    getFileListContentEl: () => list()?.element ?? null,
    getFileListContentBoundingRect: () => list()?.element?.getBoundingClientRect(),
  });
  const readAll = files.readAll ?? (async () => {});
  const selection = useSelection(() => getDataSource().fileList, readAll);
  offer(selection.members);
  const folderId = (): string => getDataSource().folderId;
  // Before the next folder's files are there: "select all" would take them as well.
  watch(folderId, () => page.resetSelectdFileList(), { flush: "sync" });
  const operations = useFileOperations({ page, offer, changeRows: files.changeRows, isGlobalSearch });
  useTransferRows(files);
  useConflictAlerts(page);
  const rename = useRename({ page, list, changeRows: files.changeRows, readAgain: files.readAgain ?? (async () => {}) });
  offer(rename.members);

  /** After "select all" what follows is meant for all files, also for those that are still being read. */
  const withAll = (act: () => unknown) => async (): Promise<void> => {
    const meant = folderId();
    await selection.whenComplete();
    if (folderId() === meant) await act();
  };
  function changeViewType(viewType: FileListViewType): void {
    if (viewType === view.viewType()) return;
    page.resetSelectdFileList();
    view.changeViewType(viewType);
  }
  function refreshQuickLook(): void {
    if (store.state.config.hasExistQuitLookFlag) keys.handleQuickLook(true);
  }
  /** Below the name of the last chosen file, as far as that is on view. Without one the menu is that of the folder. */
  function showMenuByKey(): void {
    const file = page.getSelectedFileList().at(-1);
    const row = file && document.getElementById(`fileList_item_${file.fileItemId}`);
    const box = (row ?? list()?.element ?? document.getElementById("spaceToolbar"))?.getBoundingClientRect();
    if (!box) return;
    const place = { clientX: box.left + 44, clientY: Math.min(box.bottom, box.top + 40) };
    if (file) page.showRightContextMenu(place, file);
    else view.showFolderMenu?.(place);
  }
  const moves = useSelectionKeys({ page, selection, list, readAll, ...view, refreshQuickLook });
  offer({ standOnSuccessor: moves.standOnSuccessor });
  /** After a new name, a paste or a deletion nothing is chosen, but the member sees where the keyboard stands. */
  function chooseMarked(): void {
    if (page.checkHasFileSelected() || !list()?.isCursorSeen()) return;
    const file = getDataSource().fileList.find(({ fileItemId }) => fileItemId === selection.cursor.value);
    if (file) page.selectSingleFile(file);
  }
  const keys = useFileListKeys(
    {
      ...moves,
      chooseMarked,
      toggleSelectAll: page.toggleSelectAll,
      duplicate: withAll(operations.duplicate),
      copyByKeyBoard: withAll(operations.copyByKeyBoard),
      cutByKeyBoard: withAll(operations.cutByKeyBoard),
      pasteByKeyBoard: operations.pasteByKeyBoard,
      back: view.back,
      fileOperationClick: (key) => void withAll(() => page.fileOperationClick(key, page.getSelectedFileList()))(),
      getSelectedFileList: page.getSelectedFileList,
      showCreateFolderInput: () => page.showCreateFolderInput(),
      viewDirectory: view.refresh,
      handleFilelistViewChange: changeViewType,
      closePreviewFile: () =>
        void Logic.closePreviewFile().catch((error: unknown) => logger.warn("the preview could not be closed", error)),
      toggleSearchArea: view.toggleSearchArea,
      isContextMenuShowed: view.isContextMenuShowed,
      showContextMenu: showMenuByKey,
    },
    { directory: files.directory, currentFileListViewType: view.viewType, list: () => list()?.element },
  );

  const bus = useBus();
  bus.on("leftbar_focusFirstItemWhenLeftKeyClick", () => {
    const [first] = getDataSource().fileList;
    if (first && !page.checkHasFileSelected()) page.selectSingleFile(first);
    list()?.element?.focus();
  });
  bus.on("file_fileOperationClick", (key, chosen) => page.fileOperationClick(key, chosen));
  bus.on("file_saveAsOperation", (files) => page.fileOperationClick("saveas", files));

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
      cursorId: selection.cursor.value,
      renamingId: rename.renamingId.value,
      save: rename.save,
      onHideRenameInput: rename.hideRenameInput,
    })),
    changeViewType,
    /** To a file that has got another place, unless the member has gone on to another one. */
    followFile(fileId: string): void {
      if (page.getSelectedFileList().every(({ id }) => id === fileId)) scrollToRemoteFile(fileId);
    },
    selectAndScolltoFilePos(fileId: string): void {
      const file = getDataSource().fileList.find(({ id }) => id === fileId);
      if (!file) return;
      page.selectSingleFile(file);
      scrollToRemoteFile(fileId);
    },
  };
}
