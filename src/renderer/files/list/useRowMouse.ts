import { onMounted, onScopeDispose, type ShallowRef } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { isDir, isLocalUpload } from "@/renderer/items/fileItemRules";
import { doubleClickMs } from "@/renderer/files/list/useHandOnRows";
import { usePageContext } from "@/renderer/files/pageContext";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

type RowMouse = {
  readonly fileAt: (event: Event) => UIFileItem | undefined;
  readonly showOpening: (file: UIFileItem) => void;
  readonly wrapper: Readonly<ShallowRef<HTMLElement | null>>;
};

/** Choosing, renaming and opening with the mouse, as file managers have it. */
export function useRowMouse({ fileAt, showOpening, wrapper }: RowMouse) {
  const page = usePageContext();
  const store = useStore();
  const { Api, Logic } = usePlatform();
  const logger = new Logger("useRowMouse");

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
    const area = wrapper.value?.closest("section");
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
    // Who is slow to open a file must not find its name box instead.
    if (isAgain && isOnName && event.detail < 2 && !isLocalUpload(file))
      renaming = setTimeout(() => page.fileOperationClick("rename", [file]), doubleClickMs);
  }

  function doubleClick(event: MouseEvent): void {
    const file = fileAt(event);
    forgetRename();
    if (!file || isRenaming() || isLocalUpload(file)) return;
    if (isDir(file)) return void page.open([file]);
    showOpening(file);
    page.selectSingleFile(file);
    page.fileOperationClick("downloadAndOpen", [file]);
    void Api.oss({ itemname: "file_operate_open/file_list", CropID: Logic.getCorpInfo().corpid }, { biz: "file" });
  }

  function press(event: MouseEvent): void {
    page.hideRightContextMenu();
    const file = event.detail === 2 ? fileAt(event) : undefined;
    if (file && isDir(file)) page.expectDirectory(file); // it opens when the button goes up
  }

  return {
    click,
    dblclick: doubleClick,
    mousedown: press,
    contextmenu: (event: MouseEvent) => event.preventDefault(),
    mouseup(event: MouseEvent): void {
      const file = event.button === 2 ? fileAt(event) : undefined;
      if (!file) return;
      event.stopPropagation();
      page.showRightContextMenu(event, file);
    },
  };
}
