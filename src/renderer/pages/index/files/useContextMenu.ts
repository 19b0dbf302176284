import { useTemplateRef } from "vue";
import type { PageContext } from "@/renderer/files/pageContext";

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

type MenuHost = { readonly page: PageContext; readonly offer: (members: Partial<PageContext>) => void };

const placeOf = ({ clientX: left, clientY: top }: Pick<MouseEvent, "clientX" | "clientY">): Place => ({ left, top });

/** The menu of the right button. The page has it with the ref "contextMenu". */
export function useContextMenu({ page, offer }: MenuHost) {
  const menu = useTemplateRef<FileContextMenuHandle>("contextMenu");
  offer({
    showRightContextMenu(event, file) {
      if (!page.checkFileIsSelected(file)) page.selectSingleFile(file);
      menu.value?.showFileContextMenu(placeOf(event));
    },
    hideRightContextMenu: () => menu.value?.hideContextMenu(),
  });
  return {
    isShown: (): boolean => menu.value?.isShowed ?? false,
    /** Rows keep their clicks to themselves: what comes here was beside them. */
    showEmptyContextMenu: (event: Parameters<typeof placeOf>[0]): void => menu.value?.showEmptyFileContextMenu(placeOf(event)),
  };
}
