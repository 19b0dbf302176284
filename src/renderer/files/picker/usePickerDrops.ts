import { computed, onScopeDispose, shallowRef, watch } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useDragPoint, type DragPoint } from "@/renderer/components/useDragPoint";
import { useDraggedFile } from "@/renderer/files/picker/useDraggedFile";
import type { Picker } from "@/renderer/files/picker/createPicker";
import type { PickerEntry } from "@/renderer/files/picker/PickerEntry";
import type { PinMode } from "@/renderer/files/picker/pinMode";
import { isDir } from "@/renderer/items/fileItemRules";

/** So long something is held over a folder or a step of the way to get there. */
const holdMs = 1000;

type DropsHost = {
  readonly picker: Picker;
  readonly pinMode: () => PinMode | undefined;
  readonly entryAt: (event: Pick<Event, "target">) => PickerEntry | undefined;
  readonly openEntry: (entry: PickerEntry) => void;
  readonly close: () => void;
};

/** Where something is held or dropped; the element is the one that is marked. */
type Target = {
  readonly element: Element;
  readonly open?: () => void;
  readonly folder?: Pick<UIFileItem, "id" | "topId" | "name">;
};

/** Takes in what the documents' window drags: it may be held over a folder to get there, and dropped in one. */
export function usePickerDrops({ picker, pinMode, entryAt, openEntry, close }: DropsHost) {
  const { tips } = useMessages();
  const { dragFile, dragSource, beginDrag, endDrag } = useDraggedFile();

  const drags = useDragPoint((point) => mark(findTarget(point)));
  function findTarget(point: DragPoint): Target | undefined {
    const target = drags.elementAt(point);
    const step = target?.closest<HTMLElement>(".nb_picker_bar button:not(.nb_picker_drive)");
    if (step) return { element: step, open: () => step.click() };
    const list = target?.closest(".nb_picker_list");
    if (!target || !list) return undefined;
    const { value: place } = picker.directory;
    const onView = place && { ...place, name: picker.path.value.at(-1)?.name ?? "" };
    const row = target.closest("[role=option]");
    const entry = entryAt({ target });
    if (!row || !entry || (entry.file && !isDir(entry.file))) return { element: list, folder: onView };
    return { element: row, open: () => openEntry(entry), folder: entry.file };
  }

  let marked: Element | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  function mark(target?: Target): void {
    if (target?.element === marked) return;
    clearTimeout(timer);
    marked?.removeAttribute("data-drop-target");
    marked = target?.element;
    marked?.setAttribute("data-drop-target", "");
    if (target?.open) timer = setTimeout(target.open, holdMs);
  }

  /** A row that has left the picker is on its way to the pinned ones, which lie below. */
  const hasLeft = shallowRef(false);

  function dragover(event: DragEvent): void {
    if (!dragFile.value) return;
    event.preventDefault();
    drags.note(event);
    mark(findTarget(event));
    const isInside = event.target instanceof Element && event.target.closest(".nb_dialog") !== null;
    if (!isInside && dragSource.value === "saveFileToNimbraDialog") hasLeft.value = true;
  }

  async function drop(event: DragEvent): Promise<void> {
    const { value: file } = dragFile;
    const mode = pinMode();
    if (!file || !mode) return;
    event.preventDefault();
    const target = findTarget(event);
    const { value: onView } = picker.directory;
    endDrag();
    if (!onView) return; // among the spaces a drop means nothing
    if (!target?.folder || isDir(file)) {
      tips({ type: "error", message: "取消添加" });
      return close();
    }
    if (target.folder.id === file.parentId) return; // it lies there
    if (!(await mode.dialogHandleDrop(file, target.folder))) return close();
    if (picker.directory.value === onView) await picker.retry();
  }

  // A drop anywhere in the window counts, but for places that take it themselves.
  const listeners = new AbortController();
  if (pinMode()) {
    for (const type of ["dragenter", "dragover"] as const) document.body.addEventListener(type, dragover, listeners);
    document.body.addEventListener("drop", drop, listeners);
  }
  watch(dragFile, (file) => {
    if (file) return;
    drags.note();
    mark();
    hasLeft.value = false;
  });
  onScopeDispose(() => {
    listeners.abort();
    mark();
  });

  return {
    hasLeft: computed(() => hasLeft.value),
    beginDrag: (event: DragEvent, file: UIFileItem): void => beginDrag(event, file, "saveFileToNimbraDialog"),
  };
}
