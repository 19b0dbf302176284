import { computed, onScopeDispose, shallowRef, watch } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useDraggedFile } from "@/renderer/files/picker/useDraggedFile";
import { isDir } from "@/renderer/items/fileItemRules";
import { pinKeyOf } from "@/renderer/pages/lettrio/home/arrangePins";
import { useFolderDrop } from "@/renderer/pages/lettrio/home/useFolderDrop";
import { useLettrioWindow } from "@/renderer/pages/lettrio/lettrioWindow";
import { useDocumentReports } from "@/renderer/pages/lettrio/menu/useDocumentReports";

/** So long a document is held over a folder to look into it. */
export const holdMs = 1000;

const isSame = (one: UIFileItem, other: UIFileItem): boolean => pinKeyOf(one) === pinKeyOf(other);

/** Drags to and among the pinned ones: the others make room for what comes, and a folder takes a document in. */
export function usePinDrags({ openFolder }: { readonly openFolder: (folder: UIFileItem) => void }) {
  const { pinned } = useLettrioWindow();
  const { dragFile, beginDrag, endDrag } = useDraggedFile();
  const { reportOfPins } = useDocumentReports();
  const putInto = useFolderDrop();
  endDrag(); // a window that was closed in the midst of a drag has not told its end

  const animationList = shallowRef<readonly UIFileItem[]>();
  const shown = computed(() => (dragFile.value && animationList.value) ?? pinned.files.value);
  /** The folder that would take what is dragged. */
  const dropFolder = shallowRef<UIFileItem>();
  /** What was dropped last: the eye finds it again. */
  const hightSelectFile = shallowRef<UIFileItem>();

  let timer: ReturnType<typeof setTimeout> | undefined;
  function holdOver(folder?: UIFileItem): void {
    if (folder === dropFolder.value) return;
    clearTimeout(timer);
    dropFolder.value = folder;
    if (folder) timer = setTimeout(() => dragFile.value && openFolder(folder), holdMs);
  }
  function reset(): void {
    holdOver();
    animationList.value = undefined;
  }
  onScopeDispose(reset);
  watch(dragFile, (file) => file || reset(), { flush: "sync" }); // however it has ended

  /** Above a folder the middle is the folder itself, its ends are the gaps beside it. */
  function placeIn({ clientX, currentTarget }: DragEvent): "before" | "in" | "after" {
    const { left, width } = (currentTarget as HTMLElement).getBoundingClientRect();
    const part = (clientX - left) / width;
    return part < 0.15 ? "before" : part > 0.85 ? "after" : "in";
  }

  /** `place` is missing beside them. */
  function dragover(event: DragEvent, place?: UIFileItem): void {
    const { value: file } = dragFile;
    if (!file) return;
    event.preventDefault();
    event.stopPropagation();
    const where = place && isDir(place) && !isDir(file) ? placeIn(event) : undefined;
    holdOver(where === "in" ? place : undefined);
    if (where === "in" || (place && isSame(place, file))) return;
    const others = shown.value.filter((one) => !isSame(one, file));
    let at = others.length;
    if (place && where) at = others.indexOf(place) + Number(where === "after");
    else if (place) at = shown.value.indexOf(place);
    else if (others.length < shown.value.length) return; // it has its place
    animationList.value = others.toSpliced(at, 0, file);
  }

  function dragleave({ currentTarget, relatedTarget }: DragEvent): void {
    const isInside = relatedTarget instanceof Node && (currentTarget as Node).contains(relatedTarget);
    if (!isInside) reset();
  }

  async function handleDrop(event: DragEvent): Promise<void> {
    const [file, list, folder] = [dragFile.value, animationList.value, dropFolder.value];
    if (!file) return;
    event.preventDefault();
    event.stopPropagation();
    endDrag();
    reportOfPins("doc_pin_listdrag_folder_added", file);
    reportOfPins("doc_pin_listdrag_added", file);
    if (folder) await putInto(file, folder);
    if (folder || !list) return;
    hightSelectFile.value = file;
    window.addEventListener("pointerdown", () => (hightSelectFile.value = undefined), { once: true });
    await pinned.updateFileTopList(list, { isAddNew: !pinned.isPinned(file), dragFile: file });
  }

  return {
    shown,
    putInto,
    beginDrag: (event: DragEvent, file: UIFileItem): void =>
      beginDrag(event, file, "homeTopFile", pinned.files.value.indexOf(file)),
    events: { dragenter: dragover, dragover, dragleave, drop: handleDrop },
    dragover,
    isDragged: (file: UIFileItem): boolean => dragFile.value !== undefined && isSame(file, dragFile.value),
    isMarked: (file: UIFileItem): boolean =>
      file === dropFolder.value || (hightSelectFile.value !== undefined && isSame(file, hightSelectFile.value)),
  };
}
