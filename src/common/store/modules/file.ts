import type { UIFileItem } from "@/common/contract/uiFileItem";
import { fieldMutations } from "@/common/store/fieldMutations";
import { defineModule } from "@/common/store/Store";

/** Halyx names a file by less than a list does. */
type PreviewFile = Partial<UIFileItem> & { readonly halyxStoreId?: string };

type FileState = {
  fileShareBan: boolean;
  fileShareExt: boolean;
  curPreviewFile: PreviewFile;
  /** The kind of view that it was opened from: "normalSpace", "recent" or "search". */
  curPreviewType: string;
  curPreviewFrom: "nimbra" | "halyx";
  /** By folder id: the file last chosen there. */
  selectdFileIdToFoldermap: Readonly<Record<string, string>>;
};

const defaults = (): FileState => ({
  fileShareBan: false,
  fileShareExt: false,
  curPreviewFile: {},
  curPreviewType: "normalSpace",
  curPreviewFrom: "nimbra",
  selectdFileIdToFoldermap: {},
});
const { field, fields, reset } = fieldMutations(defaults);

/** What the preview window shows, and whether files may be shared. */
export const file = defineModule({
  state: defaults,
  getters: {
    file_curPreviewFile: (state) => state.curPreviewFile,
    file_curPreviewFileId: (state) => state.curPreviewFile.id,
    file_curPreviewTransformSubState: (state) => state.curPreviewFile.transformSubState,
    file_curPreviewType: (state) => state.curPreviewType,
    file_curPreviewFrom: (state) => state.curPreviewFrom,
  },
  mutations: {
    file_updateFileShareStatus: fields("fileShareBan", "fileShareExt"),
    file_updatePreviewCurFile: fields("curPreviewFile"),
    file_updatePreviewType: fields("curPreviewType"),
    file_updatePreviewFrom: fields("curPreviewFrom"),
    file_updateSelectdFileIdToFoldermap: field("selectdFileIdToFoldermap"),
    account_clear: reset,
  },
  actions: [
    "file_updateFileShareStatus",
    "file_updatePreviewCurFile",
    "file_updatePreviewType",
    "file_updatePreviewFrom",
    "file_updateSelectdFileIdToFoldermap",
  ],
});
