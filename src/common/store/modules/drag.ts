import type { UIFileItem } from "@/common/contract/uiFileItem";
import { Logger } from "@/common/logsink";
import { fieldMutations } from "@/common/store/fieldMutations";
import { defineModule } from "@/common/store/Store";

/** The file that is being dragged, its place in the list, and the list's name. Without a file nothing is dragged. */
type DragFile = { readonly file?: UIFileItem | null; readonly index?: number | null; readonly from?: string | null };

type DragState = { fileList: readonly UIFileItem[] | null; dragFile: DragFile };

const defaults = (): DragState => ({ fileList: null, dragFile: { file: null, index: null, from: null } });
const logger = new Logger("renderer/store/modules/drag");

/** The pinned files, and the one that is being dragged. */
export const drag = defineModule({
  state: defaults,
  mutations: {
    drag_setDragFileInfo(state, dragFile: DragFile) {
      logger.info("topfile drag_setDragFileInfo dragOjb is: ", dragFile);
      state.dragFile = dragFile;
    },
    drag_updateFileList(state, fileList: readonly UIFileItem[]) {
      logger.info("topfile drag_updateFileList list is: ", fileList);
      state.fileList = fileList;
    },
    account_clear: fieldMutations(defaults).reset,
  },
});
