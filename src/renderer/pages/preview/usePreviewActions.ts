/*
 * Lets the file operations made for a list page work in a window that shows a single file. It
 * hands them a view and a selection built around the file on view, and adds the header's own
 * actions, which report themselves or toggle a panel. Saving, opening and jumping to a folder are
 * sent as messages to the main window. Failures caught here are logged and told to the member.
 */
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useBus } from "@/renderer/bus/bus";
import type { FilesPage } from "@/renderer/files/filesPage";
import { useFileOperations } from "@/renderer/files/operations/useFileOperations";
import type { PreviewHeaderAction } from "@/renderer/items/DriveConstants";
import { isUpToDate } from "@/renderer/items/fileItemRules";
import { useFileAuthDialog } from "@/renderer/permissions/useFileAuthDialog";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { useStore } from "@/renderer/platform/useStore";

/**
 * The file and the list are functions, so an action sees what is on view when it runs, not what
 * was there at setup.
 */
type Host = {
  readonly file: () => UIFileItem | undefined;
  readonly files: () => readonly UIFileItem[];
  readonly show: (file: UIFileItem) => void;
  readonly readAgain: () => Promise<void>;
  readonly report: (item: string) => void;
  readonly toggle: (panel: "fileHistory" | "fileInfo") => void;
};

/** What the header does with the file on view. The main window opens and saves files: it goes to their folder first. */
export function usePreviewActions({ file, files, show, readAgain, report, toggle }: Host) {
  const { Logic } = usePlatform();
  const store = useStore();
  const bus = useBus();
  const { showFileAuthDialog } = useFileAuthDialog();
  const logger = new Logger("renderer/preview/usePreviewActions");
  const tellFailure = useFailureNote();
  const fail = (error: unknown): void => {
    logger.error("what the member wants can't be done", error);
    tellFailure(error);
  };

  // Stands in for the list page. Without a file the ids are "", and there is no list element to
  // measure, hence null and undefined below.
  const view: FilesPage["view"] = {
    getDataSource: () => ({
      roomId: file()?.topId ?? "",
      folderId: file()?.parentId ?? "",
      allowOperationsInCurDirectory: [],
      fileList: files(),
    }),
    getFileListContentEl: () => null,
    getFileListContentBoundingRect: () => undefined,
    reloadFilelist: readAgain,
    viewDirectoryAndPushHistory: (folder) => Logic.sendMessageToMainWindow("jumpToFilePosByOtherWindow", folder),
    // Unlike the call above, which hands its promise to the caller, this one deals with a failure
    // itself and returns nothing.
    jumpToFilePos: (place) => void Logic.sendMessageToMainWindow("jumpToFilePosByOtherWindow", place).catch(fail),
  };
  // flatMap drops a missing file, so the result is an empty list and not one that holds undefined.
  const onView = (): readonly UIFileItem[] => [file()].flatMap((one) => one ?? []);
  const nothing = (): void => {};
  /** The file on view is the chosen one, and nothing else can be. */
  const selection: FilesPage["selection"] = {
    selectSingleFile: nothing,
    selectFilesSimple: nothing,
    toggleSelect: nothing,
    toggleSelectAll: async () => {},
    whenComplete: async () => {},
    resetSelectdFileList: nothing,
    deselect: nothing,
    checkFileIsSelected: ({ id }) => id === file()?.id,
    checkHasFileSelected: () => file() !== undefined,
    // At most one file is chosen, so all are chosen only when the list has exactly one.
    checkHasFileAllSelected: () => files().length === 1,
    getSelectedFileList: onView,
    getSelectedFileIds: () => onView().map(({ id }) => id),
  };
  const { actions } = useFileOperations({ view, folder: undefined, selection, changeRows: nothing, showPreview: show });

  const manageRights = (one: UIFileItem): void => {
    // The space has to be in the store before the dialog is asked to open, as the file may belong
    // to another space than the one set last.
    store.commit("folder_setCurSpaceId", { curSpaceId: one.topId });
    showFileAuthDialog(one, "preview");
  };
  // The event brings a list, of which only the first file counts; an empty one is ignored.
  bus.on("fileOperation_showFileAuthDialog", ([one]) => one && manageRights(one));

  // Makes a handler without arguments from an action on a file. The file is read at the click, and
  // without one nothing happens.
  const onFile = (act: (one: UIFileItem) => unknown) => (): void => {
    const one = file();
    if (one) act(one);
  };
  // The satisfies below makes the type check fail when a key of PreviewHeaderAction has no handler
  // here, or a handler has no key there.
  const headerActions = {
    saveAs: onFile((one) => {
      report("file_operate_preview_save_as");
      Logic.sendMessageToMainWindow("jumpToSpaceOrFileFromPreview", one, "previewSaveAsAction").catch(fail);
    }),
    fileAuth: onFile(manageRights),
    getLink: onFile((one) => {
      report("file_operate_preview_share_link_get");
      void actions.copyLinkMixinOperation(one, "normalFile", true, "Preview");
    }),
    fileHistory: onFile(() => toggle("fileHistory")),
    fileInfo: onFile(() => toggle("fileInfo")),
  } satisfies Record<keyof typeof PreviewHeaderAction, () => void>;

  return {
    headerActions,
    /** With the system's program, by way of the main window. */
    open: onFile((one) => {
      report("file_operate_preview_open");
      // An up-to-date file is opened straight away through the call that needs no focus; any other
      // is sent with the action that downloads first. Both promises end in the same failure
      // handling.
      const asked = isUpToDate(one)
        ? Logic.sendMessageToMainWindowAndNotNeedFocus("jumpToSpaceOrFileFromPreview", one, "previewOpenActionByDefault")
        : Logic.sendMessageToMainWindow("jumpToSpaceOrFileFromPreview", one, "previewDownloadAndOpenAction");
      asked.catch(fail);
    }),
    forward: onFile((one) => {
      report("file_operate_preview_send_to_halyx");
      void actions.forwardHalyxMixinOperation([one]).catch(fail);
    }),
    /** Without leaving this window. */
    openHere: (one: UIFileItem) => actions.openMixinOperation([one]),
    jumpTo: view.jumpToFilePos,
  };
}
