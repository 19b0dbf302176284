import { onScopeDispose, watch } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { isDir } from "@/renderer/items/fileItemRules";
import type { FileListHandle } from "@/renderer/files/list/FileListProps";
import type { FilesView } from "@/renderer/files/filesPage";
import { stepFrom, type Direction } from "@/renderer/files/selection/stepFrom";
import type { useSelection } from "@/renderer/files/selection/useSelection";
import { useStore } from "@/renderer/platform/useStore";

type SelectionKeysHost = {
  readonly view: Pick<FilesView, "getDataSource">;
  readonly selection: ReturnType<typeof useSelection>;
  readonly openFolder: (folder: UIFileItem) => unknown;
  readonly list: () => FileListHandle | null;
  /** Brings the rest of a long list. */
  readonly readAll: () => Promise<void>;
  /** Above what is on view there is nothing but the left bar. */
  readonly isTop: () => boolean;
  readonly back: () => void;
  /** The open preview shows what is chosen now. */
  readonly refreshQuickLook: () => void;
};

/** Whoever holds the key down goes back one folder, not all of them. */
const backAfterMs = 300;

/** The arrow keys and those that lead further, with and without Shift. */
export function useSelectionKeys({
  view,
  selection,
  openFolder,
  list,
  readAll,
  isTop,
  back,
  refreshQuickLook,
}: SelectionKeysHost) {
  const store = useStore();
  const rows = () => view.getDataSource().fileList;
  const isGrid = (): boolean => list()?.getSrcollAreaData().isGrid ?? false;

  const findCursor = (): number =>
    selection.cursor.value === undefined ? -1 : rows().findIndex(({ fileItemId }) => fileItemId === selection.cursor.value);

  /** Where the keyboard stood when its file went: it goes on with what has come there. */
  let gap: number | undefined;
  watch(
    rows,
    (files, before) => {
      const at = before.findIndex(({ fileItemId }) => fileItemId === selection.cursor.value);
      if (at < 0) return;
      const left = new Set(files.map(({ fileItemId }) => fileItemId));
      if (!left.has(selection.cursor.value)) gap = before.slice(0, at).filter(({ fileItemId }) => left.has(fileItemId)).length;
    },
    { flush: "sync" },
  );
  watch(selection.cursor, (cursor) => cursor !== undefined && (gap = undefined));
  /** The file that has come to the place of deleted ones. Nobody has chosen it yet: the next arrow does. */
  let successor: UIFileItem["fileItemId"];
  function standOnSuccessor(): void {
    if (gap === undefined) return;
    successor = rows()[Math.min(gap, rows().length - 1)]?.fileItemId;
    selection.cursor.value = successor;
  }
  watch(() => view.getDataSource().folderId, () => (gap = undefined)); // prettier-ignore

  function select(file: UIFileItem, { shift, asGrid }: { readonly shift: boolean; readonly asGrid: boolean }): void {
    if (shift) selection.members.toggleSelect(file, { shift, isGrid: asGrid });
    else selection.members.selectSingleFile(file);
    selection.cursor.value = file.fileItemId;
    refreshQuickLook();
  }

  function move(direction: Direction, shift = false): void {
    const files = rows();
    const at = findCursor();
    const step = stepFrom(at, direction, files.length, list()?.getSrcollAreaData().columns ?? 1);
    const isUnchosen = at >= 0 && selection.cursor.value === successor && !selection.members.checkHasFileSelected();
    const index = isUnchosen ? at : at < 0 && gap !== undefined ? Math.min(gap, files.length - 1) : step;
    const file = index === undefined ? undefined : files[index];
    if (index === undefined || !file) return;
    select(file, { shift, asGrid: isGrid() });
    // On the way up one more row shows, so that the member sees what comes next.
    const { fileItemId } = (direction === "up" && !isGrid() && files[index - 1]) || file;
    if (fileItemId !== undefined) list()?.scrollToFile(fileItemId);
  }

  function countOnScreen(): number {
    const { element, placeOf, getSrcollAreaData } = list() ?? {};
    const columns = getSrcollAreaData?.().columns ?? 1;
    const lineHeight = (placeOf?.(columns).y ?? 0) - (placeOf?.(0).y ?? 0);
    return Math.max(Math.floor((element?.clientHeight ?? 0) / (lineHeight || 1)) - 1, 1) * columns;
  }

  /** To the first or last file, or one screen on. */
  async function selectFar({ key, shiftKey: shift }: Pick<KeyboardEvent, "key" | "shiftKey">): Promise<void> {
    const { value: cursor } = selection.cursor;
    if (key === "End") await readAll();
    if (selection.cursor.value !== cursor) return; // the member has gone on meanwhile
    const at = Math.max(findCursor(), 0);
    const last = rows().length - 1;
    const target = { Home: 0, End: last, PageUp: at - countOnScreen(), PageDown: at + countOnScreen() }[key] ?? at;
    const file = rows()[Math.min(Math.max(target, 0), last)];
    if (!file) return;
    select(file, { shift, asGrid: false });
    if (file.fileItemId !== undefined) list()?.scrollToFile(file.fileItemId);
  }

  let timer: ReturnType<typeof setTimeout> | undefined;
  onScopeDispose(() => clearTimeout(timer));

  function leave(): void {
    selection.members.resetSelectdFileList();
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
  watch([() => view.getDataSource().folderId, rows], ([folderId, [first]]) => {
    if (folderId !== entered || !first) return;
    entered = "";
    if (!selection.members.checkHasFileSelected()) selection.members.selectSingleFile(first);
  });

  function enter(): void {
    const [folder, ...others] = selection.members.getSelectedFileList();
    if (!folder && isTop()) return move("down");
    if (!folder || others.length > 0 || !isDir(folder)) return;
    selection.members.resetSelectdFileList();
    entered = folder.id;
    void openFolder(folder);
  }

  return {
    standOnSuccessor,
    selectBefore: () => move("up"),
    selectNext: () => move("down"),
    toggleSelectPrevious: () => move("up", true),
    toggleSelectFollowing: () => move("down", true),
    selectLeft: () => (isGrid() ? move("left") : leave()),
    selectRight: () => (isGrid() ? move("right") : enter()),
    selectFar,
    selectLeftWithShift: () => isGrid() && move("left", true),
    selectRightWithShift: () => isGrid() && move("right", true),
  };
}
