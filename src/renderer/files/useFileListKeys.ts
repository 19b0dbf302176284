import { onActivated, onDeactivated, onMounted, onScopeDispose, toValue, type MaybeRefOrGetter } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { OSUtils } from "@/common/OSUtils";
import { useBus } from "@/renderer/bus/bus";
import { KeyBinder, winEventWrapper, type KeyHandler } from "@/renderer/components/KeyBinder";
import { OperationCodes } from "@/renderer/items/DriveConstants";
import { isCollectTableType, isDirType, isDocType } from "@/renderer/items/entryTypes";
import type { FileListViewType } from "@/renderer/files/list/FileListProps";
import { useFileAuth } from "@/renderer/permissions/useFileAuth";
import { Logger } from "@/renderer/platform/Logger";
import { useStore } from "@/renderer/platform/useStore";

type Move =
  | "selectBefore"
  | "selectNext"
  | "toggleSelectPrevious"
  | "toggleSelectFollowing"
  | "selectLeft"
  | "selectRight"
  | "selectLeftWithShift"
  | "selectRightWithShift"
  | "toggleSelectAll";

/** What the keys act on: selection, operations and views of the list on view. */
export type FileListActions<Folder extends { readonly id: string }> = Readonly<
  Record<Move | "duplicate" | "copyByKeyBoard" | "cutByKeyBoard" | "pasteByKeyBoard" | "back", () => unknown>
> & {
  /** For the keys that lead further than to a neighbour. */
  readonly selectFar: (event: KeyboardEvent) => unknown;
  readonly fileOperationClick: (key: string, files: readonly UIFileItem[]) => unknown;
  readonly getSelectedFileList: () => readonly UIFileItem[];
  /** When no file is chosen, that of the keyboard's ring is meant. */
  readonly chooseMarked?: () => void;
  readonly showCreateFolderInput: (mayCreate: Promise<boolean>) => unknown;
  readonly viewDirectory: (folder: Folder) => unknown;
  readonly handleFilelistViewChange: (type: FileListViewType) => unknown;
  readonly closePreviewFile: () => unknown;
  readonly toggleSearchArea?: () => unknown;
  readonly isContextMenuShowed?: () => boolean;
  /** A key is still to act. */
  readonly isWaiting?: () => boolean;
  readonly showContextMenu?: () => unknown;
};

export type FileListOnView<Folder> = {
  readonly directory: MaybeRefOrGetter<Folder>;
  readonly currentFileListViewType: MaybeRefOrGetter<FileListViewType>;
  /** Rows in it may have the focus: for the keys it is still the page. */
  readonly list: MaybeRefOrGetter<HTMLElement | null | undefined>;
  /** The keys act while `folder.focusArea` of the store has this name. */
  readonly focusAreaName?: "fileList" | "lettrio";
};

const logger = new Logger("renderer/files/useFileListKeys");
const ownKeys = "a, button, input, select, textarea, summary, [contenteditable], [role=button], [role=checkbox], [role=switch]";
const farKeys = ["home", "end", "pageup", "pagedown"].flatMap((key) => [key, `shift+${key}`]);
/** Whoever holds one of these down walks on; all else happens once, however long the key is held. */
const walkingKeys = /^(shift\+)?(up|down|left|right|pageup|pagedown)$/;
/** Presses that come closer together start one preview. */
const quickLookPauseMs = 200;

/** The keyboard of a list of files, for as long as the component lives. */
export function useFileListKeys<Folder extends { readonly id: string }>(
  actions: FileListActions<Folder>,
  { directory, currentFileListViewType, list, focusAreaName = "fileList" }: FileListOnView<Folder>,
) {
  const store = useStore();
  const bus = useBus();
  const { mxAuth_hasDirectoryAuthToAction } = useFileAuth();

  const onChosen =
    (act: KeyHandler | undefined): KeyHandler =>
    (event, combination) => {
      actions.chooseMarked?.();
      return act?.(event, combination);
    };
  const operate = (key: string) => onChosen(() => actions.fileOperationClick(key, actions.getSelectedFileList()));
  const rename = operate("rename");
  const open = operate("downloadAndOpen");
  const refresh = () => actions.viewDirectory(toValue(directory));
  const changeView = (type: FileListViewType) => () =>
    toValue(currentFileListViewType) === type ? undefined : actions.handleFilelistViewChange(type);

  function handleNewFolder(): void {
    const query = { directoryId: toValue(directory).id, isLocal: true };
    actions.showCreateFolderInput(mxAuth_hasDirectoryAuthToAction(OperationCodes.kOperation_SpaceCreateObj, query));
  }

  let nextQuickLookAt = 0;
  /** Shows the selected files, and closes the preview that is open; `true` shows the new selection in its place. */
  function handleQuickLook(isSelectionNew?: boolean): void {
    if (store.state.config.hasExistQuitLookFlag) {
      actions.closePreviewFile();
      if (isSelectionNew !== true) {
        store.commit("updateHasExistQuitLookFlag", false);
        return;
      }
    }
    const selected = actions.getSelectedFileList();
    if (selected.length === 0) return;
    for (const file of selected)
      if (!isDirType(file.type) && !isDocType(file.type) && !isCollectTableType(file.type)) animate(file);
    if (performance.now() < nextQuickLookAt) return;
    nextQuickLookAt = performance.now() + quickLookPauseMs;
    actions.fileOperationClick("downloadAndQuickLook", selected);
  }

  function animate(file: UIFileItem): void {
    try {
      bus.emit("openAnimal", file);
    } catch (error) {
      logger.error("spaceCLick OpenAnimal error: ", error);
    }
  }

  /** Fields and buttons have keys of their own, also within a row. */
  function isFromPage({ target }: KeyboardEvent): boolean {
    if (target === document.body) return true;
    return target instanceof Element && Boolean(toValue(list)?.contains(target)) && !target.closest(ownKeys);
  }

  /** Copies and pastes also while another area has the keyboard, as after a click on the space where files are to go. */
  function isMeant(event: KeyboardEvent, combination: string): boolean {
    const { focusArea } = store.state.folder;
    if (actions.isContextMenuShowed?.()) return false;
    if (combination === "mod+v" && focusAreaName === "lettrio") return false;
    if (combination === "mod+c" || combination === "mod+v") return focusArea !== "other"; // a dialog's
    return isFromPage(event) && focusArea === focusAreaName;
  }

  const keys: Readonly<Record<string, KeyHandler | undefined>> = {
    up: actions.selectBefore,
    down: actions.selectNext,
    "shift+up": actions.toggleSelectPrevious,
    "shift+down": actions.toggleSelectFollowing,
    "shift+left": actions.selectLeftWithShift,
    "shift+right": actions.selectRightWithShift,
    ...each(farKeys, actions.selectFar),
    "mod+shift+n": handleNewFolder,
    "command+r": refresh,
    "command+1": changeView("list"),
    "command+2": changeView("grid"),
    "command+d": onChosen(actions.duplicate),
    f2: winEventWrapper(rename),
    f5: winEventWrapper(refresh),
    ...each(["right", "alt+right", "command+]"], actions.selectRight),
    "mod+c": onChosen(actions.copyByKeyBoard),
    "mod+x": onChosen(actions.cutByKeyBoard),
    "mod+v": actions.pasteByKeyBoard,
    "mod+a": actions.toggleSelectAll,
    ...each(["space", "command+y"], focusAreaName === "lettrio" ? open : onChosen(() => handleQuickLook())),
    enter: OSUtils.isMacOs() ? rename : open,
    "command+down": open,
    "mod+up": actions.back,
    ...each(["command+backspace", "delete", "del"], operate("delete")),
    ...each(["left", "alt+left", "command+[", "backspace"], actions.selectLeft),
    tab: actions.toggleSearchArea,
    ...(actions.showContextMenu && each(["contextmenu", "shift+f10"], onChosen(actions.showContextMenu))),
  };

  const fileKeyBoard = new KeyBinder();
  const release = (): void => fileKeyBoard.reset();
  function bindKeys(): void {
    release();
    for (const [combination, act] of Object.entries(keys))
      if (act)
        fileKeyBoard.bind(combination, (event) => {
          if (!isMeant(event, combination)) return;
          event.preventDefault(); // not before: a focused button needs its space key
          if (actions.isWaiting?.()) return;
          if (!event.repeat || walkingKeys.test(combination)) void act(event, combination);
        });
  }
  onMounted(bindKeys);
  onActivated(bindKeys);
  onDeactivated(release); // another page of the window has them
  onScopeDispose(release);

  return { handleQuickLook, handleNewFolder };
}

const each = (combinations: readonly string[], act: KeyHandler): Readonly<Record<string, KeyHandler>> =>
  Object.fromEntries(combinations.map((combination) => [combination, act]));
