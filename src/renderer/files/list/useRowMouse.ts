import { onMounted, onScopeDispose, type ShallowRef } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { isDir, isLocalUpload } from "@/renderer/items/fileItemRules";
import type { FileListEvents } from "@/renderer/files/list/FileListProps";
import { doubleClickMs } from "@/renderer/files/folder/useHandOnRows";
import { useFilesPage } from "@/renderer/files/filesPage";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

type RowMouse = {
  readonly fileAt: (event: Event) => UIFileItem | undefined;
  readonly showOpening: (file: UIFileItem) => void;
  readonly wrapper: Readonly<ShallowRef<HTMLElement | null>>;
  readonly emit: <Name extends "open" | "rename" | "menu">(name: Name, ...args: FileListEvents[Name]) => void;
};

/** Choosing, renaming and opening with the mouse, as file managers have it. */
export function useRowMouse({ fileAt, showOpening, wrapper, emit }: RowMouse) {
  const { selection } = useFilesPage("selection");
  const store = useStore();
  const { Logic } = usePlatform();
  const logger = new Logger("useRowMouse");

  /** The file that the last plain click has chosen: the next one, on its name, renames it. */
  let clicked: UIFileItem["fileItemId"];
  let renaming: ReturnType<typeof setTimeout> | undefined;
  const forgetRename = (): void => clearTimeout(renaming);
  onScopeDispose(forgetRename);
  // Whoever goes on meanwhile, with a key, a menu or elsewhere, wants no name box behind that.
  const goingOn = new AbortController();
  for (const type of ["keydown", "pointerdown"])
    window.addEventListener(type, forgetRename, { signal: goingOn.signal, capture: true, passive: true });
  onScopeDispose(() => goingOn.abort());

  const isRenaming = (): boolean => store.state.folder.fileListStatus === "rename";

  /** A click beside the files, or anywhere else on their page; dialogs and menus are no part of it. */
  function clickBeside(event: MouseEvent): void {
    if (store.state.folder.fileListStatus !== "normal" || event.shiftKey || event.ctrlKey || event.metaKey) return;
    selection.resetSelectdFileList();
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
    if (event.shiftKey || event.ctrlKey || event.metaKey) {
      clicked = undefined;
      selection.toggleSelect(file, { shift: event.shiftKey });
      return;
    }
    if (event.altKey) return;
    const isAgain =
      clicked === file.fileItemId && selection.getSelectedFileList().length === 1 && selection.checkFileIsSelected(file);
    clicked = file.fileItemId;
    selection.selectSingleFile(file);
    const isOnName = event.target instanceof Element && event.target.closest("[data-name]") !== null;
    // Who is slow to open a file must not find its name box instead.
    if (isAgain && isOnName && event.detail < 2 && !isLocalUpload(file))
      renaming = setTimeout(() => emit("rename", file), doubleClickMs);
  }

  function doubleClick(event: MouseEvent): void {
    const file = fileAt(event);
    forgetRename();
    if (!file || isRenaming() || isLocalUpload(file)) return;
    if (!isDir(file)) {
      showOpening(file);
      selection.selectSingleFile(file);
    }
    emit("open", file);
  }

  return {
    click,
    dblclick: doubleClick,
    contextmenu: (event: MouseEvent) => event.preventDefault(),
    mouseup(event: MouseEvent): void {
      const file = event.button === 2 ? fileAt(event) : undefined;
      if (!file) return;
      event.stopPropagation();
      emit("menu", event, file);
    },
  };
}
