import { inject, provide, type InjectionKey } from "vue";
import type { FolderTarget, UIFileItem } from "@/common/contract/uiFileItem";
import type { EnterOptions } from "@/renderer/files/folder/FolderView";

type Files = readonly UIFileItem[];
type Later = Promise<void>;

/** Whose folder an upload goes to; the names are those of the request. */
export type CommonParams = Readonly<Record<"vid" | "corpid" | "father_id" | "space_id", string>>;

type DataSource = {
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

/** Any list of files, and the ways from it to other places. */
export type FilesView = {
  readonly getDataSource: () => DataSource;
  readonly getFileListContentEl: () => HTMLElement | null;
  readonly getFileListContentBoundingRect: () => DOMRect | undefined;
  /** Reads the list again, after the server; the file is brought into view. */
  readonly reloadFilelist: (fileId?: string) => Later;
  readonly viewDirectoryAndPushHistory: (target: FolderTarget, options?: EnterOptions) => Later;
  readonly jumpToFilePos: (file: Pick<UIFileItem, "id" | "parentId" | "topId">) => void;
  /** Where folders of many spaces stand side by side: each is shown at its place. */
  readonly jumpToFolderPos?: (folder: UIFileItem) => void;
  /** Ends a search within the page. */
  readonly searchClear?: () => void;
  /** Leaves a page of results. */
  readonly globalSearchClear?: () => void;
};

/** For a list that is the contents of one folder: files can be put there, and it has an order. */
export type FilesFolder = {
  readonly getCommonParams: () => CommonParams;
  readonly viewDirectory: (target: FolderTarget, options?: EnterOptions) => Later;
  /** The member is about to open it. */
  readonly expectDirectory: (target: FolderTarget) => void;
  readonly sort: (sortKey: string) => Later;
};

export type FilesSelection = {
  readonly selectSingleFile: (file: UIFileItem) => void;
  readonly selectFilesSimple: (files: Files) => void;
  /** With `shift` all from the last one that was chosen. */
  readonly toggleSelect: (file: UIFileItem, options?: { readonly shift?: boolean; readonly isGrid?: boolean }) => void;
  readonly toggleSelectAll: () => Later;
  /** After "select all" the rest of a long list is still being read: whoever acts on all files waits for it. */
  readonly whenComplete: () => Later;
  readonly resetSelectdFileList: () => void;
  /** They are dealt with. What the member has chosen meanwhile stays chosen. */
  readonly deselect: (files: Files) => void;
  readonly checkFileIsSelected: (file: UIFileItem) => boolean;
  readonly checkHasFileSelected: () => boolean;
  readonly checkHasFileAllSelected: () => boolean;
  /** In the order in which they were chosen. */
  readonly getSelectedFileList: () => Files;
  /** The server's ids: files on their way up have none yet. */
  readonly getSelectedFileIds: () => readonly string[];
};

export type NewName = Readonly<Record<"id" | "new_name", string>> & { readonly old_name?: string };

/** What is done to files. */
export type FilesActions = {
  readonly open: (files: Files) => Later;
  readonly preview: (file: UIFileItem) => Later;
  readonly quickLook: (file: UIFileItem) => Later;
  readonly saveas: (files: Files) => Later;
  /** Answers the server's id of the new folder. */
  readonly createDirectory: (folder: Readonly<Record<"name" | "spaceId" | "directoryId", string>>) => Promise<string>;
  readonly star: (change: { readonly id: string; readonly star: boolean }) => Later;
  readonly link: (change: { readonly id: string; readonly flag: boolean }) => void;
  readonly copy: () => Later;
  readonly paste: () => Later;
  /** Answers whether anything was copied or moved. */
  readonly pasteOrMoveFile: (request: PasteRequest, isCopy?: boolean, skipConflictDialog?: boolean) => Promise<boolean>;
  readonly openMixinOperation: (files: Files, fromRecent?: boolean, previewCallback?: (file: UIFileItem) => void) => Later;
  readonly copyMixinOperation: (files: Files) => Later;
  readonly cutMixinOperation: (files: Files) => Later;
  /** Also in another program: what a paste would bring. */
  readonly hasCopiedFiles: () => Promise<boolean>;
  readonly pasteMixinOperation: (skipConflictDialog?: boolean) => Later;
  /** With its old name where the list shows the new one already. */
  readonly modifyMixinOperation: (change: NewName) => Later;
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
  readonly startDownload: (file: UIFileItem) => Later;
  readonly cancelUploadOrDownload: (files: UIFileItem | Files) => Later;
  /** The member chooses files, or a folder, of this machine. */
  readonly handleShowOpenDialog: (kind?: OpenDialogKind) => Promise<readonly string[]>;
  /** Without a place into the folder on view. */
  readonly handleFileUpload: (paths: readonly string[], place?: CommonParams) => Later;
};

/** What the member's hand reaches: menus, keys, boxes for names and drags. */
export type FilesCommands = {
  /** Any operation by its key, as menus name it. */
  readonly fileOperationClick: (key: string, files: Files) => void;
  readonly showRightContextMenu: (at: Pick<MouseEvent, "clientX" | "clientY">, file: UIFileItem) => void;
  readonly hideRightContextMenu: () => void;
  // The box opens at once: what is typed before the server has told the member's right would act on the list.
  readonly showRenameInput: (file: UIFileItem, mayRename?: Promise<boolean>) => void;
  readonly showCreateFolderInput: (mayCreate?: Promise<boolean>) => void;
  readonly setDragFromInside: (isFromInside: boolean) => void;
  readonly isDragFromInside: () => boolean;
  readonly closeFileAuthDialog: () => void;
  /** Where the list is what the member has opened. */
  readonly deleteRecentRecord?: (ids: readonly string[]) => Later;
};

/** What a page that shows files offers to all that it holds. Each part is whole, and made from those before it. */
export type FilesPage = {
  readonly view: FilesView;
  /** `undefined` where the files come from many folders: nothing can be put there. */
  readonly folder: FilesFolder | undefined;
  readonly selection: FilesSelection;
  readonly actions: FilesActions;
  readonly commands: FilesCommands;
};

/** What the dialog of an operation is given. It emits "close". */
export type FileDialogProps = {
  /** Those that it was called with, whatever is chosen since. */
  readonly files: Files;
  readonly page: FilesPage;
};

const keys: { readonly [Part in keyof FilesPage]: InjectionKey<FilesPage[Part]> } = {
  view: Symbol("view"),
  folder: Symbol("folder"),
  selection: Symbol("selection"),
  actions: Symbol("actions"),
  commands: Symbol("commands"),
};

export function provideFilesPage(parts: Partial<FilesPage>): void {
  for (const part of Object.keys(parts) as Array<keyof FilesPage>) provide<unknown>(keys[part], parts[part]);
}

/** For a component of such a page. It fails where the page has no such part: a click without effect would tell nobody. */
export function useFilesPage<Part extends keyof FilesPage>(...parts: readonly Part[]): Pick<FilesPage, Part> {
  const missing = Symbol();
  const offered = parts.map((part) => {
    const value = inject<unknown>(keys[part], missing);
    if (value === missing) throw new Error(`the page offers no "${part}"`);
    return [part, value];
  });
  return Object.fromEntries(offered) as Pick<FilesPage, Part>;
}
