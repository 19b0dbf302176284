import { inject, provide, type InjectionKey } from "vue";
import type { FolderTarget, UIFileItem } from "@/common/contract/uiFileItem";
import type { EnterOptions } from "@/renderer/files/folder/FolderView";

type Files = readonly UIFileItem[];
type Later = Promise<void>;

/** Whose folder an upload goes to; the names are those of the request. */
export type CommonParams = Readonly<Record<"vid" | "corpid" | "father_id" | "space_id", string>>;

export type DataSource = {
  readonly roomId: string;
  /** The folder on view, or a mark for a view that is no folder. */
  readonly folderId: string;
  readonly allowOperationsInCurDirectory: readonly number[];
  readonly fileList: Files;
};

export type PasteRequest = {
  /** The server's ids. */
  readonly id: readonly string[];
  /** Their records, for the question about taken names. */
  readonly file?: Files;
  readonly dest_id: string;
  readonly spaceId: string;
};

/** "all": files and folders in one dialog, which only a Mac has. */
export type OpenDialogKind = "file" | "directory" | "all";

/** What a page that shows files offers to all that it holds. */
export type PageContext = {
  readonly getCommonParams: () => CommonParams;
  readonly getDataSource: () => DataSource;
  readonly getFileListContentEl: () => HTMLElement | null;
  readonly getFileListContentBoundingRect: () => DOMRect | undefined;

  // ---- going elsewhere
  readonly viewDirectory: (target: FolderTarget, options?: EnterOptions) => Later;
  readonly viewDirectoryAndPushHistory: (target: FolderTarget, options?: EnterOptions) => Later;
  /** The member is about to open it. */
  readonly expectDirectory: (target: FolderTarget) => void;
  readonly jumpToFilePos: (file: Pick<UIFileItem, "id" | "parentId" | "topId">) => void;
  /** From the results of a search. */
  readonly jumpToFolderPos: (folder: UIFileItem) => void;
  /** The page ends its search; the second one leaves the page of results. */
  readonly searchClear: () => void;
  readonly globalSearchClear: () => void;
  /** Reads the folder again, after the server; the file is brought into view. */
  readonly reloadFilelist: (fileId?: string) => Later;

  // ---- selection
  readonly selectSingleFile: (file: UIFileItem) => void;
  readonly selectFilesSimple: (files: Files) => void;
  /** With `shift` all from the last one that was chosen. */
  readonly toggleSelect: (file: UIFileItem, options?: { readonly shift?: boolean; readonly isGrid?: boolean }) => void;
  readonly toggleSelectAll: () => Later;
  readonly resetSelectdFileList: () => void;
  /** They are dealt with. What the member has chosen meanwhile stays chosen. */
  readonly deselect: (files: Files) => void;
  /** The member has deleted the file where the keyboard stood: it goes on with the one that has come there. */
  readonly standOnSuccessor: () => void;
  readonly checkFileIsSelected: (file: UIFileItem) => boolean;
  readonly checkHasFileSelected: () => boolean;
  readonly checkHasFileAllSelected: () => boolean;
  /** In the order in which they were chosen. */
  readonly getSelectedFileList: () => Files;
  /** The server's ids: files on their way up have none yet. */
  readonly getSelectedFileIds: () => readonly string[];

  // ---- what the member asks for
  /** Any operation by its key, as menus name it. */
  readonly fileOperationClick: (key: string, files: Files) => void;
  readonly showRightContextMenu: (at: Pick<MouseEvent, "clientX" | "clientY">, file: UIFileItem) => void;
  readonly hideRightContextMenu: () => void;
  readonly sort: (sortKey: string) => Later;
  readonly open: (files: Files) => Later;
  readonly preview: (file: UIFileItem) => Later;
  readonly quickLook: (file: UIFileItem) => Later;
  readonly saveas: (files: Files) => Later;
  readonly showRenameInput: (file: UIFileItem) => void;
  readonly showCreateFolderInput: () => void;
  /** Answers the server's id of the new folder. */
  readonly createDirectory: (folder: Readonly<Record<"name" | "spaceId" | "directoryId", string>>) => Promise<string>;
  readonly star: (change: { readonly id: string; readonly star: boolean }) => Later;
  readonly link: (change: { readonly id: string; readonly flag: boolean }) => void;
  readonly copy: () => Later;
  readonly paste: () => Later;
  /** Answers whether anything was copied or moved. */
  readonly pasteOrMoveFile: (request: PasteRequest, isCopy?: boolean, skipConflictDialog?: boolean) => Promise<boolean>;
  readonly openMixinOperation: (files: Files, fromRecent?: boolean, previewCallback?: () => void) => Later;
  readonly copyMixinOperation: (files: Files) => Later;
  readonly cutMixinOperation: (files: Files) => Later;
  /** Also in another program: what a paste would bring. */
  readonly hasCopiedFiles: () => Promise<boolean>;
  readonly pasteMixinOperation: (skipConflictDialog?: boolean) => Later;
  readonly modifyMixinOperation: (change: Readonly<Record<"id" | "new_name", string>>) => Later;
  /** Answers whether they are gone; what keeps them, the member has been told, unless it fails. */
  readonly deleteMixinOperation: (files: Files, sync?: boolean) => Promise<boolean>;
  readonly copyLinkMixinOperation: (
    file: UIFileItem,
    kind: "normalFile" | "newLettrio" | "oldLettrio" | "pollaro",
    /** Offers to change what the link allows. */
    allowChange?: boolean,
    source?: string,
  ) => Later;
  readonly forwardHalyxMixinOperation: (files: Files, source?: string) => Later;
  // For developers: they try what Halyx does.
  readonly debugForwardDialogMixinOperation: () => Later;
  readonly debugMentionMixinOperation: () => Later;
  /** Another program holds one of them: the member has been told. */
  readonly checkFileLockedMixinOperation: (ids: string | readonly string[]) => Promise<boolean>;
  readonly closeFileAuthDialog: () => void;
  readonly deleteRecentRecord: (ids: readonly string[]) => Later;

  // ---- transfers
  readonly startDownload: (file: UIFileItem) => Later;
  readonly cancelUploadOrDownload: (files: UIFileItem | Files) => Later;
  /** The member chooses files, or a folder, of this machine. */
  readonly handleShowOpenDialog: (kind?: OpenDialogKind) => Promise<readonly string[]>;
  readonly handleFileUpload: (paths: readonly string[], params?: Partial<CommonParams>) => Later;

  // ---- drags
  readonly setDragFromInside: (isFromInside: boolean) => void;
  readonly isDragFromInside: () => boolean;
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
