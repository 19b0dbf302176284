import { useTemplateRef } from "vue";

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
  return {
    isShown: (): boolean => menu.value?.isShowed ?? false,
    hide: () => menu.value?.hideContextMenu(),
    showForChosen: (at: MenuPlace) => menu.value?.showFileContextMenu(placeOf(at)),
    /** Rows keep their clicks to themselves: what comes here was beside them. */
    showForFolder: (at: MenuPlace) => menu.value?.showEmptyFileContextMenu(placeOf(at)),
  };
}
