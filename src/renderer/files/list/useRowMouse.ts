import { onMounted, onScopeDispose, type ShallowRef } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { AuthType, OperationCodes } from "@/renderer/DriveConstants";
import { isDir, isLocalUpload, isOnline } from "@/renderer/files/fileItemRules";
import { usePageContext } from "@/renderer/files/pageContext";
import { useFileAuth } from "@/renderer/permissions/useFileAuth";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/useStore";

/** So long a click waits for a second one. */
const doubleClickMs = 200;

type RowMouse = {
  readonly fileAt: (event: Event) => UIFileItem | undefined;
  readonly isSearch: () => boolean;
  readonly showOpening: (file: UIFileItem) => void;
  readonly wrapper: Readonly<ShallowRef<HTMLElement | null>>;
};

/** Choosing, renaming and opening with the mouse, as file managers have it. */
export function useRowMouse({ fileAt, isSearch, showOpening, wrapper }: RowMouse) {
  const page = usePageContext();
  const store = useStore();
  const { Api, Logic } = usePlatform();
  const { mxAuth_getFileOperatorRoleInfoByFile, mxAuth_hasAuthToActionByAllowOperation } = useFileAuth();
  const logger = new Logger("renderer/components/file/FileListItem");

  /** The file that the last plain click has chosen: the next one, on its name, renames it. */
  let clicked: UIFileItem["fileItemId"];
  let renaming: ReturnType<typeof setTimeout> | undefined;
  const forgetRename = (): void => clearTimeout(renaming);
  onScopeDispose(forgetRename);

  const isRenaming = (): boolean => store.state.folder.fileListStatus === "rename";

  /** A click beside the files, or anywhere else on their page; dialogs and menus are no part of it. */
  function clickBeside(event: MouseEvent): void {
    if (store.state.folder.fileListStatus !== "normal" || event.shiftKey || event.ctrlKey || event.metaKey) return;
    page.resetSelectdFileList();
  }
  function clickOnPage(event: MouseEvent): void {
    if (event.target instanceof Node && !wrapper.value?.contains(event.target)) clickBeside(event);
  }
  onMounted(() => {
    const area = wrapper.value?.parentElement;
    area?.addEventListener("click", clickOnPage);
    onScopeDispose(() => area?.removeEventListener("click", clickOnPage));
  });

  function closeQuickLook(): void {
    if (!store.state.config.hasExistQuitLookFlag) return;
    store.commit("updateHasExistQuitLookFlag", false);
    Logic.closePreviewFile().catch((error: unknown) => logger.warn("the preview could not be closed", error));
  }

  function click(event: MouseEvent): void {
    const file = fileAt(event);
    if (!file) return clickBeside(event);
    if (isRenaming()) return;
    forgetRename();
    closeQuickLook();
    page.setDragFromInside(false);
    if (event.shiftKey || event.ctrlKey || event.metaKey) {
      clicked = undefined;
      page.toggleSelect(file, { shift: event.shiftKey });
      return;
    }
    if (event.altKey) return;
    const isAgain = clicked === file.fileItemId && page.getSelectedFileList().length === 1 && page.checkFileIsSelected(file);
    clicked = file.fileItemId;
    page.selectSingleFile(file);
    const isOnName = event.target instanceof Element && event.target.closest("[data-name]") !== null;
    if (isAgain && isOnName && event.detail < 2 && !isLocalUpload(file))
      renaming = setTimeout(() => page.fileOperationClick("rename", [file]), doubleClickMs);
  }

  async function doubleClick(event: MouseEvent): Promise<void> {
    const file = fileAt(event);
    forgetRename();
    if (!file || isRenaming() || isLocalUpload(file)) return;
    try {
      await (isDir(file) ? openFolder(file) : openFile(file));
    } catch (error) {
      logger.error("doubleClickFileOrDir error", error);
    }
  }

  async function openFolder(folder: UIFileItem): Promise<void> {
    // Whoever opens a folder by hand begins at its top, without the file that was chosen there last.
    const { [folder.id]: _chosen, ...others } = store.state.file.selectdFileIdToFoldermap;
    store.commit("file_updateSelectdFileIdToFoldermap", others);
    if (isSearch()) return page.jumpToFolderPos(folder);
    page.searchClear();
    await page.viewDirectoryAndPushHistory(folder);
  }

  async function openFile(file: UIFileItem): Promise<void> {
    showOpening(file);
    page.selectSingleFile(file);
    page.fileOperationClick((await mayDownload(file)) ? "downloadAndOpen" : "preview", [file]);
    const { corpid } = Logic.getCorpInfo();
    void Api.oss({ itemname: "file_operate_open/file_list", CropID: corpid }, { biz: "file" });
  }

  /** What a member may only look at never comes to this machine. */
  async function mayDownload(file: UIFileItem): Promise<boolean> {
    if (isOnline(file)) return true;
    const { role, allow_operations } = await mxAuth_getFileOperatorRoleInfoByFile(file);
    const isCanDownload = mxAuth_hasAuthToActionByAllowOperation(allow_operations, OperationCodes.kOperation_SpaceFileDownload);
    logger.info(`confirmDoubleClickFileOrDir isCanDownload: ${isCanDownload}, operateAuth: ${role?.auth}`);
    return isCanDownload && role?.auth !== AuthType.kPreviewOnly;
  }

  return {
    click,
    dblclick: doubleClick,
    mousedown: page.hideRightContextMenu,
    contextmenu: (event: MouseEvent) => event.preventDefault(),
    mouseup(event: MouseEvent): void {
      const file = event.button === 2 ? fileAt(event) : undefined;
      if (!file) return;
      event.stopPropagation();
      page.showRightContextMenu(event, file);
    },
  };
}
