/*
 * Turns a key into an operation on files. fileOperationClick looks the key up in one map and runs
 * the entry on the files it is given or, without them, on the selection. The entries hand the work
 * on to the page's actions, the dialogs, the transfer service or the list itself, and a page can
 * replace or add entries through ownOperations. Errors from an entry come back to
 * fileOperationClick, which logs them with the key and tells the user. Two bus events lead to the
 * same operations from elsewhere.
 */
import { TransformSubState } from "@/common/constants/fileItem";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { Vorlix_AdminLogType } from "@/common/wire/account";
import { useBus } from "@/renderer/bus/bus";
import { useDialogs } from "@/renderer/components/overlay/overlays";
import { OperationCodes } from "@/renderer/items/DriveConstants";
import { isDir, isNormalFile } from "@/renderer/items/fileItemRules";
import { fileDialogs } from "@/renderer/files/operations/fileDialogs";
import { linkKindOf } from "@/renderer/files/operations/shareLinks";
import { useAskedOperations } from "@/renderer/files/operations/useAskedOperations";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { useFileReports } from "@/renderer/files/folder/useFileReports";
import { useNewDocuments } from "@/renderer/files/operations/useNewDocuments";
import { useRefusal } from "@/renderer/files/operations/useRefusal";
import type { FilesCommands, FilesPage, OpenDialogKind } from "@/renderer/files/filesPage";
import { useFileHub } from "@/renderer/files/folder/useFileHub";
import { useFileAuth } from "@/renderer/permissions/useFileAuth";
import { useFileAuthDialog } from "@/renderer/permissions/useFileAuthDialog";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";

type Files = readonly UIFileItem[];
type Operation = (files: Files) => unknown;
/** By the keys that menus and the keyboard name them. */
export type FileOperations = Readonly<Record<string, Operation>>;

const { DownloadFail, UploadFail } = TransformSubState;

/**
 * Adapts an operation on one file to a list; an empty list does nothing.
 */
const onFirst =
  (operate: (file: UIFileItem) => unknown): Operation =>
  ([first]) =>
    first && operate(first);
/**
 * Of a, b and c it takes c. slice(-1) of an empty list is empty, so nothing happens then.
 */
const onLast =
  (operate: (file: UIFileItem) => unknown): Operation =>
  (files) =>
    onFirst(operate)(files.slice(-1));

type CommandsHost = Omit<FilesPage, "commands"> & {
  /** What the list and its menu do themselves. */
  readonly hand: Omit<FilesCommands, "fileOperationClick" | "closeFileAuthDialog">;
  /** What is done otherwise on this page, or only there. */
  readonly ownOperations?: FileOperations;
};

/** Does with files what a key stands for: menus, buttons, the mouse and the keyboard all name it. */
export function useFileCommands({ hand, ownOperations, ...page }: CommandsHost): FilesCommands {
  const { view, folder, selection, actions } = page;
  const { Api, Logic, Transmitter } = usePlatform();
  const bus = useBus();
  const { openDialog } = useDialogs();
  const { mxAuth_hasFileAuthToActionByFileList } = useFileAuth();
  const { mayMove } = useFileHub();
  const { showFileAuthDialog, createShareContact, closeFileAuthDialog } = useFileAuthDialog();
  const { rename, remove } = useAskedOperations(actions, hand);
  const { reportOperation } = useFileReports();
  const tellFailure = useFailureNote();
  const refuse = useRefusal();
  // The place is given as a function, so that it is read when asked for and not when the page is
  // set up.
  const { openLettrioTmlStore } = useNewDocuments(() => {
    const { roomId: spaceId, folderId } = view.getDataSource();
    // With no folder id, the space's own id stands for its top level.
    return { spaceId, folderId: folderId || spaceId };
  });
  const logger = new Logger("renderer/components/file/FileOperation");

  const inDialog =
    (name: keyof typeof fileDialogs): Operation =>
    (files) => {
      const dialog = fileDialogs[name];
      // commands is declared further down. That works because this runs only on a later call, when
      // the setup is complete; calling it during setup would throw.
      if (dialog) openDialog(dialog, { files, page: { ...page, commands } });
    };
  // Does nothing unless exactly one file is given, as these dialogs deal with a single file.
  const inDialogOfOne = (name: keyof typeof fileDialogs): Operation => {
    const open = inDialog(name);
    return (files) => files.length === 1 && open(files);
  };
  // Both questions come before the dialog, so nobody picks a target for files that can't be moved.
  // A missing right is explained by the first file's id.
  const choose = async (files: Files): Promise<void> => {
    if (!(await mxAuth_hasFileAuthToActionByFileList(OperationCodes.kOperation_SpaceObjMove, files))) return refuse(files[0]?.id);
    if (await mayMove(files)) inDialog("move")(files);
  };

  // Calling upload with a kind only prepares the operation; the file dialog opens when the
  // returned function runs.
  const upload = (kind?: OpenDialogKind) => async (): Promise<void> => {
    const params = folder?.getCommonParams(); // the folder on view may be another one by the time they have chosen
    await actions.handleFileUpload(await actions.handleShowOpenDialog(kind), params);
  };

  function download(files: Files): Promise<void> {
    reportOperation("download/btn");
    return Transmitter.download(files);
  }

  // Sorts the files by how they failed: of five, with two failed uploads and one failed download,
  // two ids are uploaded again, then one file is downloaded, and the other two are left out. If
  // the upload call throws, the downloads are not started.
  async function restart(files: Files): Promise<void> {
    const failedAt = (step: number): Files => files.filter(({ transformSubState }) => transformSubState === step);
    await Transmitter.uploadById(failedAt(UploadFail).flatMap(({ fileItemId }) => fileItemId ?? []));
    await Transmitter.download(failedAt(DownloadFail));
  }

  /** Takes their copies off this machine, but for those that hold edits the server lacks: the service tells which have gone. */
  async function stopSync(files: Files): Promise<void> {
    // The check shows its own alert, so a file in use ends this without another message.
    if (await actions.checkFileLockedMixinOperation(files.map(({ id }) => id))) return;
    await Transmitter.stopSyncFileItem(files);
    selection.deselect(files);
  }

  async function copyLink(file: UIFileItem): Promise<void> {
    await actions.copyLinkMixinOperation(file, linkKindOf(file));
    const { corpid: CropID, vid: Vid } = Logic.getCorpInfo();
    const record = { logType: Vorlix_AdminLogType.kAdminLogCopyLink, fileId: file.id, docId: file.doc_id };
    // Neither this report nor the one below is awaited, so they don't hold up the operation.
    Api.reportAdminLog(record).catch(() => {}); // logged by the client
    reportOperation("share_link_get");
    const type = isDir(file) ? "folder" : isNormalFile(file) ? "file" : "lettrio";
    void Api.oss({ itemname: "file_operate_share_link_get", CropID, Vid, type }, { biz: "fileOperate" });
  }

  // Shared by the menu's key and the bus event. The button to change rights in the note about a
  // copied link sends that event with its file.
  const manageRights = onFirst(showFileAuthDialog);
  bus.on("fileOperation_showFileAuthDialog", manageRights);

  // The files are deselected only after the operation has succeeded; if it throws, the selection
  // stays, ready for another try.
  const andForgetSelection =
    (operate: (files: Files) => Promise<unknown>): Operation =>
    async (files) => {
      await operate(files);
      selection.deselect(files);
    };

  // In a Map an unknown key finds nothing, even one like "toString" that a plain object would
  // inherit. ownOperations is spread last, so its entries win over those with the same key.
  const operations: ReadonlyMap<string, Operation> = new Map(
    Object.entries<Operation>({
      // ---- looking at them
      open: (files) => actions.open(files),
      downloadAndOpen: onLast((file) => actions.open([file])),
      // The preview asks for it: of pictures, too, it wants no other preview.
      openWithProgram: onLast((file) => actions.openMixinOperation([file])),
      downloadAndQuickLook: onLast((file) => actions.quickLook(file)),
      preview: onLast((file) => actions.preview(file)),
      viewInDisk: onFirst((file) => view.jumpToFilePos(file)),
      viewInFinder: onFirst((file) => Logic.showItemInFolder(file)),
      // Does nothing on a page without a folder.
      viewCurrentFolderInFinder: () => folder && Logic.showItemInFolder({ id: folder.getCommonParams().father_id }),
      viewDetail: inDialogOfOne("viewDetail"),
      showHistory: inDialogOfOne("showHistory"),
      // ---- giving them to others
      forwardHalyx: (files) => actions.forwardHalyxMixinOperation(files),
      link: onFirst(copyLink),
      share: onFirst(createShareContact),
      fileAuthManager: manageRights,
      // ---- changing what is there
      new: () => hand.showCreateFolderInput(),
      newWord: () => openLettrioTmlStore("doc"),
      newExcel: () => openLettrioTmlStore("xls"),
      newForm: () => openLettrioTmlStore("form"),
      rename,
      delete: remove,
      copy: (files) => actions.copyMixinOperation(files),
      paste: () => actions.pasteMixinOperation(),
      move: choose,
      star: andForgetSelection(async ([first]) => first && actions.star({ id: first.id, star: !first.star })),
      fileHub: inDialog("fileHub"),
      // Optional: where the list offers no deleteRecentRecord, the key does nothing.
      deleteRecord: (files) => hand.deleteRecentRecord?.(files.map(({ id }) => id)),
      // ---- transfers
      upload: upload(),
      uploadFolder: upload("directory"),
      download,
      saveas: (files) => actions.saveas(files),
      restart,
      cancel: andForgetSelection((files) => actions.cancelUploadOrDownload(files)),
      deleteSync: andForgetSelection((files) => Transmitter.deleteSyncFileItem(files)),
      stopSync,
      // ---- for developers
      debugCopy: (files) => Logic.copy(JSON.stringify(files, null, 2)),
      // The same transfer as download, but with the cargonDownload flag and a report of its own.
      debugCARGONDownload(files) {
        reportOperation("download_cargon/btn");
        return Transmitter.download(files, { cargonDownload: true });
      },
      debugForwardDialog: () => actions.debugForwardDialogMixinOperation(),
      debugLettrioAt: () => actions.debugMentionMixinOperation(),
      "debugLettrio@Search": () => actions.debugMentionMixinOperation(),
      ...ownOperations,
    }),
  );

  async function fileOperationItemClick(key: string, given?: Files): Promise<void> {
    // Announced before the operation starts, and only for files passed in directly: opening the
    // selection sends no event. Folders are skipped, so of a folder and two files, two events go
    // out.
    if ((key === "open" || key === "preview") && given) for (const file of given) if (!isDir(file)) bus.emit("openAnimal", file);
    // A key without an entry ends quietly here. An empty list that was passed in stays empty; only
    // a missing one falls back to the selection.
    await operations.get(key)?.(given ?? selection.getSelectedFileList());
  }
  // Looks for the file among the rows on view. If it is not there, the filtered list is empty and
  // no dialog opens.
  bus.on("fileOperation_createShareLink", (fileId) =>
    inDialogOfOne("createShareLink")(view.getDataSource().fileList.filter(({ id }) => id === fileId)),
  );

  const commands: FilesCommands = {
    ...hand,
    closeFileAuthDialog,
    // Returns at once, as callers don't wait for the result. This catch is therefore the last stop
    // for errors; without it they would end as unhandled rejections.
    fileOperationClick: (key, files) =>
      void fileOperationItemClick(key, files).catch((error: unknown) => {
        logger.error(`${key} err:`, error);
        tellFailure(error);
      }),
  };
  return commands;
}
