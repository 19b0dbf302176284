import type { UIFileItem } from "@/common/contract/uiFileItem";
import { fieldMutations } from "@/common/store/fieldMutations";
import { firstFocusView, type FolderState } from "@/common/store/modules/folder";
import { defineModule } from "@/common/store/Store";

/** Halyx names a file by less than a list does. */
type PreviewFile = Partial<UIFileItem> & { readonly halyxStoreId?: string };

/** The list that the preview goes through: each page has a `folder` of its own, so it is told here. */
type PreviewList = Pick<
  FolderState,
  "curFocusView" | "globalSearchKeyword" | "searchFolderId" | "searchRoomId" | "searchContactVid"
>;

type FileState = PreviewList & {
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
  curFocusView: firstFocusView,
  globalSearchKeyword: "",
  searchFolderId: "",
  searchRoomId: "",
  searchContactVid: "",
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
    /** All at once: the preview never sees one file in the list of another. */
    file_updatePreviewContext: fields(
      "curPreviewType",
      "curPreviewFrom",
      "curPreviewFile",
      "curFocusView",
      "globalSearchKeyword",
      "searchFolderId",
      "searchRoomId",
      "searchContactVid",
    ),
    file_updateSelectdFileIdToFoldermap: field("selectdFileIdToFoldermap"),
    account_clear: reset,
  },
  actions: [
    "file_updateFileShareStatus",
    "file_updatePreviewCurFile",
    "file_updatePreviewType",
    "file_updatePreviewFrom",
    "file_updatePreviewContext",
    "file_updateSelectdFileIdToFoldermap",
  ],
});
