import { useTemplateRef, watch } from "vue";

type Place = { readonly left: number; readonly top: number };

/** What the menu of files offers to its page. */
export type FileContextMenuHandle = {
  /** For the files that are chosen. */
  readonly showFileContextMenu: (place: Place) => void;
  /** For the folder on view. */
  readonly showEmptyFileContextMenu: (place: Place) => void;
  readonly hideContextMenu: () => void;
  /** The keys belong to the menu then. */
  readonly isShowed: boolean;
};

export type MenuPlace = Pick<MouseEvent, "clientX" | "clientY">;
const placeOf = ({ clientX: left, clientY: top }: MenuPlace): Place => ({ left, top });

/** The menu of the right button. The page has it with the ref "contextMenu". */
export function useContextMenu() {
  const menu = useTemplateRef<FileContextMenuHandle>("contextMenu");

  /** The page may have come before its menu: that opens for the last click as soon as it is there. */
  let wish: ((menu: FileContextMenuHandle) => void) | undefined;
  function show(open: (menu: FileContextMenuHandle) => void): void {
    if (menu.value) open(menu.value);
    else wish = open;
  }
  watch(menu, (arrived) => {
    if (!arrived) return;
    wish?.(arrived);
    wish = undefined;
  });

  return {
    isShown: (): boolean => menu.value?.isShowed ?? false,
    hide: (): void => {
      wish = undefined;
      menu.value?.hideContextMenu();
    },
    showForChosen: (at: MenuPlace): void => show((arrived) => arrived.showFileContextMenu(placeOf(at))),
    /** Rows keep their clicks to themselves: what comes here was beside them. */
    showForFolder: (at: MenuPlace): void => show((arrived) => arrived.showEmptyFileContextMenu(placeOf(at))),
  };
}
