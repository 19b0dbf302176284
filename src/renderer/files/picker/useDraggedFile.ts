import { computed } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useStore } from "@/renderer/platform/useStore";

/** Where a drag begins: in the list of documents, among the pinned ones, or in the picker. */
type DragSource = "recentFileList" | "homeTopFile" | "saveFileToNimbraDialog";

/** The document or folder that is on its way to the pinned ones, or into a folder. */
export function useDraggedFile() {
  const store = useStore();
  const endDrag = (): void => store.commit("drag_setDragFileInfo", {});

  return {
    dragFile: computed(() => store.state.drag.dragFile.file ?? undefined),
    dragSource: computed(() => store.state.drag.dragFile.from ?? undefined),
    beginDrag: (event: DragEvent, file: UIFileItem, from: DragSource, index: number | null = null): void => {
      store.commit("drag_setDragFileInfo", { file, from, index });
      // Heard there alone when its row has gone from the page by then.
      event.target?.addEventListener("dragend", endDrag, { once: true });
    },
    endDrag,
  };
}
