import { inject, provide, type InjectionKey } from "vue";
import type { FilesActions, FilesCommands, FilesFolder, FilesSelection, FilesView } from "@/renderer/files/filesPage";

export type { CommonParams, DataSource, OpenDialogKind, PasteRequest } from "@/renderer/files/filesPage";

type Later = Promise<void>;

/** All parts of a page in one bag. They move out of it one by one: use `useFilesPage`. */
export type PageContext = Required<FilesView & FilesFolder & FilesSelection & FilesActions & FilesCommands> & {
  /** The member has deleted the file where the keyboard stood: it goes on with the one that has come there. */
  readonly standOnSuccessor: () => void;
};

const nothing = (): void => {};
const nothingLater = async (): Later => {};
const no = (): boolean => false;
const none = (): readonly [] => [];

/** For what a page doesn't offer. */
const doNothing: PageContext = {
  getCommonParams: () => ({ vid: "", corpid: "", father_id: "", space_id: "" }),
  getDataSource: () => ({ roomId: "", folderId: "", allowOperationsInCurDirectory: [], fileList: [] }),
  getFileListContentEl: () => null,
  getFileListContentBoundingRect: () => undefined,
  viewDirectory: nothingLater,
  viewDirectoryAndPushHistory: nothingLater,
  expectDirectory: nothing,
  jumpToFilePos: nothing,
  jumpToFolderPos: nothing,
  searchClear: nothing,
  globalSearchClear: nothing,
  reloadFilelist: nothingLater,
  selectSingleFile: nothing,
  selectFilesSimple: nothing,
  toggleSelect: nothing,
  toggleSelectAll: nothingLater,
  resetSelectdFileList: nothing,
  deselect: nothing,
  standOnSuccessor: nothing,
  checkFileIsSelected: no,
  checkHasFileSelected: no,
  checkHasFileAllSelected: no,
  getSelectedFileList: none,
  getSelectedFileIds: none,
  fileOperationClick: nothing,
  showRightContextMenu: nothing,
  hideRightContextMenu: nothing,
  sort: nothingLater,
  open: nothingLater,
  preview: nothingLater,
  quickLook: nothingLater,
  saveas: nothingLater,
  showRenameInput: nothing,
  showCreateFolderInput: nothing,
  createDirectory: async () => "",
  star: nothingLater,
  link: nothing,
  copy: nothingLater,
  paste: nothingLater,
  pasteOrMoveFile: async () => false,
  openMixinOperation: nothingLater,
  copyMixinOperation: nothingLater,
  cutMixinOperation: nothingLater,
  hasCopiedFiles: async () => false,
  pasteMixinOperation: nothingLater,
  modifyMixinOperation: nothingLater,
  deleteMixinOperation: async () => false,
  copyLinkMixinOperation: nothingLater,
  forwardHalyxMixinOperation: nothingLater,
  debugForwardDialogMixinOperation: nothingLater,
  debugMentionMixinOperation: nothingLater,
  checkFileLockedMixinOperation: async () => false,
  closeFileAuthDialog: nothing,
  deleteRecentRecord: nothingLater,
  startDownload: nothingLater,
  cancelUploadOrDownload: nothingLater,
  handleShowOpenDialog: async () => [],
  handleFileUpload: nothingLater,
  setDragFromInside: nothing,
  isDragFromInside: no,
};

export const pageContextKey: InjectionKey<PageContext> = Symbol("pageContext");

export const usePageContext = (): PageContext => inject(pageContextKey, doNothing);

/**
 * For a page that shows files. Its parts `offer` their members one after the other and are given `page` for those of
 * the others: look a member up when it is called, not before.
 */
export function providePageContext(): { page: PageContext; offer: (members: Partial<PageContext>) => void } {
  const page = { ...doNothing };
  provide(pageContextKey, page);
  return { page, offer: (members) => void Object.assign(page, members) };
}
