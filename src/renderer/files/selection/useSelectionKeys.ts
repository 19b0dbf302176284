import { onScopeDispose, watch } from "vue";
import { isDir } from "@/renderer/files/fileItemRules";
import type { FileListHandle } from "@/renderer/files/list/FileListProps";
import type { PageContext } from "@/renderer/files/pageContext";
import { stepFrom, type Direction } from "@/renderer/files/selection/stepFrom";
import type { useSelection } from "@/renderer/files/selection/useSelection";
import { useStore } from "@/renderer/useStore";

type SelectionKeysHost = {
  readonly page: PageContext;
  readonly selection: ReturnType<typeof useSelection>;
  readonly list: () => FileListHandle | null;
  /** Above what is on view there is nothing but the left bar. */
  readonly isTop: () => boolean;
  readonly back: () => void;
  /** The open preview shows what is chosen now. */
  readonly refreshQuickLook: () => void;
};

/** Whoever holds the key down goes back one folder, not all of them. */
const backAfterMs = 300;

/** The arrow keys, with and without Shift. */
export function useSelectionKeys({ page, selection, list, isTop, back, refreshQuickLook }: SelectionKeysHost) {
  const store = useStore();
  const rows = () => page.getDataSource().fileList;
  const isGrid = (): boolean => list()?.getSrcollAreaData().isGrid ?? false;

  function move(direction: Direction, shift = false): void {
    const files = rows();
    const at = selection.cursor.value === undefined ? -1 : files.findIndex((file) => file.fileItemId === selection.cursor.value);
    const index = stepFrom(at, direction, files.length, list()?.getSrcollAreaData().columns ?? 1);
    const file = index === undefined ? undefined : files[index];
    if (index === undefined || !file) return;
    if (shift) page.toggleSelect(file, { shift, isGrid: isGrid() });
    else page.selectSingleFile(file);
    selection.cursor.value = file.fileItemId;
    refreshQuickLook();
    // On the way up one more row shows, so that the member sees what comes next.
    const { fileItemId } = (direction === "up" && !isGrid() && files[index - 1]) || file;
    if (fileItemId !== undefined) list()?.scrollToFile(fileItemId);
  }

  let timer: ReturnType<typeof setTimeout> | undefined;
  onScopeDispose(() => clearTimeout(timer));

  function leave(): void {
    page.resetSelectdFileList();
    if (!isTop()) {
      clearTimeout(timer);
      timer = setTimeout(back, backAfterMs);
      return;
    }
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur(); // else the keys still act here
    store.commit("folder_setFocusArea", { focusArea: "leftBar" });
  }

  /** The folder that is being entered by key: its first file is chosen as soon as it is there. */
  let entered = "";
  watch([() => page.getDataSource().folderId, rows], ([folderId, [first]]) => {
    if (folderId !== entered || !first) return;
    entered = "";
    if (!page.checkHasFileSelected()) page.selectSingleFile(first);
  });

  function enter(): void {
    const [folder, ...others] = page.getSelectedFileList();
    if (!folder && isTop()) return move("down");
    if (!folder || others.length > 0 || !isDir(folder)) return;
    page.resetSelectdFileList();
    entered = folder.id;
    void page.open([folder]);
  }

  return {
    selectBefore: () => move("up"),
    selectNext: () => move("down"),
    toggleSelectPrevious: () => move("up", true),
    toggleSelectFollowing: () => move("down", true),
    selectLeft: () => (isGrid() ? move("left") : leave()),
    selectRight: () => (isGrid() ? move("right") : enter()),
    selectLeftWithShift: () => isGrid() && move("left", true),
    selectRightWithShift: () => isGrid() && move("right", true),
  };
}
