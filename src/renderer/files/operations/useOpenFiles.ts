/*
 * Opens chosen entries in two stages: checks that may stop the request, then a path for each kind.
 * Download rights thin out the list first, the virus flag of what remains may raise a warning or a
 * question, and after that local copies, missing files and online documents part ways. Running
 * checks are remembered so that repeated clicks have no effect, and pictures being downloaded are
 * remembered so that their arrival can start the preview. Call it inside an active Vue scope,
 * whose disposal begins the end of its subscription to finished transfers.
 */
import { onScopeDispose } from "vue";
import { TransformSubState } from "@/common/constants/fileItem";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { ErrorCode } from "@/common/error/errorMsgConfig";
import { VirusFlag } from "@/common/wire/files";
import { DriveResult } from "@/common/wire/results";
import { useMessages } from "@/renderer/components/overlay/overlays";
import {
  isDir,
  isLocalChange,
  isLocalUpload,
  isNormalFile,
  isOnline,
  isOutOfDate,
  isSyncing,
  isUpToDate,
} from "@/renderer/items/fileItemRules";
import { useDownloadRight } from "@/renderer/files/operations/useDownloadRight";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { useFileReports } from "@/renderer/files/folder/useFileReports";
import { usePreviewTypes } from "@/renderer/files/operations/usePreviewTypes";
import type { FilesActions, FilesView } from "@/renderer/files/filesPage";
import { useI18n } from "@/renderer/i18n/i18n";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";
import { useWaitingNote } from "@/renderer/platform/useWaitingNote";
import { nameInSentence } from "@/renderer/utils/nameInSentence";

type Files = readonly UIFileItem[];

const logger = new Logger("renderer/BaseMixinOperation");
/**
 * Array.isArray alone does not narrow a readonly array out of the union, hence the explicit type
 * guard.
 */
const isList = (target: UIFileItem | Files): target is Files => Array.isArray(target);
/**
 * An outdated copy counts as a copy too, so code that needs the newest version has to test
 * isOutOfDate as well.
 */
const hasCopy = (file: UIFileItem): boolean => isUpToDate(file) || isLocalChange(file) || isOutOfDate(file);
const isMoving = ({ transformSubState }: UIFileItem): boolean =>
  transformSubState === TransformSubState.Downloading || transformSubState === TransformSubState.Uploading;

/**
 * showPreview serves two ends: it shows pictures, and it stands in for files that may not be
 * downloaded. When reportOpenLettrio is given, it replaces the statistics that openDocument would
 * send itself.
 */
export type OpenHost = {
  readonly view: FilesView;
  /** In our own window for it. */
  readonly showPreview: (file: UIFileItem) => void;
  /** A list that counts the opening of documents by itself. */
  readonly reportOpenLettrio?: (document: UIFileItem) => void;
};

/** Opens folders, files and documents, whoever asks: a double click, a key or a menu. */
export function useOpenFiles(
  { view, showPreview, reportOpenLettrio }: OpenHost,
  { deleteMixinOperation }: Pick<FilesActions, "deleteMixinOperation">,
) {
  const { Api, EventsCenter, Logic, Transmitter } = usePlatform();
  const store = useStore();
  const messages = useMessages();
  const { translate } = useI18n();
  const { isPreviewImage } = usePreviewTypes();
  const { findForbidden, keepDownloadable } = useDownloadRight();
  const reports = useFileReports();
  const tellFailure = useFailureNote();
  const waitFor = useWaitingNote();

  // ---- first what speaks against it

  /** What the server is being asked about: whoever clicks again, since nothing happens, wants it once. */
  const asked = new Set<string>();

  async function openMixinOperation(
    target: UIFileItem | Files,
    fromRecent = false,
    previewCallback?: (file: UIFileItem) => void,
  ): Promise<void> {
    const chosen = isList(target) ? target : [target];
    // Two files give a key such as "a/1,b/2". The order counts, so the same files chosen in
    // another order are a new request.
    const key = chosen.map(({ id, fileItemId }) => `${id}/${fileItemId}`).join();
    if (asked.has(key)) return;
    asked.add(key);
    const message = translate("正在打开“{x}”", { x: nameInSentence(chosen[0]?.name ?? "") });
    // The key is released as soon as the check settles, even by an error, and before any virus
    // question is shown. Without the finally, one failed check would block these files for as long
    // as this instance lives.
    const checked = await waitFor(check(chosen), message).finally(() => asked.delete(key));
    if (checked && (await mayOpen(checked.virusFlag))) await openMixinCheckOperation(checked.files, fromRecent, previewCallback);
  }

  // Gives undefined when nothing is left to open or when the member has been told the reason
  // already; the caller then stops without a further message.
  async function check(chosen: Files): Promise<{ readonly files: Files; readonly virusFlag: number } | undefined> {
    const files = await withoutForbidden(chosen);
    const virusFlag = files.length > 0 ? await readVirusFlag(files) : undefined;
    return virusFlag === undefined ? undefined : { files, virusFlag };
  }

  /**
   * What a member may only look at never comes to this machine: there is a window to look at it. Nor does a newer version of what is here,
   * but when nobody can tell, that opens.
   */
  async function withoutForbidden(files: Files): Promise<Files> {
    // Folders, online documents and local uploads skip the question of rights, since opening them
    // downloads no file.
    const stored = files.filter((file) => !isDir(file) && !isOnline(file) && !isLocalUpload(file));
    const outdated = await findForbidden(stored.filter(isOutOfDate));
    // One preview at most comes from this method: if a forbidden outdated file is shown here, the
    // callback for missing files below stays quiet.
    if (outdated[0]) showPreview(outdated[0]);
    const missing = stored.filter((file) => !hasCopy(file));
    const allowed =
      missing.length > 0 ? await keepDownloadable(missing, ([first]) => first && !outdated[0] && showPreview(first)) : [];
    // Files are compared by identity here, so both helpers have to hand back the very objects they
    // were given. Say A is outdated and forbidden, B is missing and allowed, C is missing and
    // refused: A and C drop out, B goes on.
    const forbidden = new Set([...outdated, ...missing.filter((file) => !allowed.includes(file))]);
    return files.filter((file) => !forbidden.has(file));
  }

  /** Nothing when the member knows already why the files can't be opened. */
  async function readVirusFlag(files: Files): Promise<number | undefined> {
    // The empty array makes flatMap drop a file with an empty id, so the server is asked about
    // real ids only.
    const ids = files.flatMap((file) => (isDir(file) || isOnline(file) ? [] : file.id || []));
    // A choice of folders and online documents alone has nothing to check and costs no request.
    if (ids.length === 0) return VirusFlag.clean;
    logger.info("getFileCheckVirus fileIdList:", ids);
    return Api.getFileCheckVirus(ids).catch((error: unknown) => {
      logger.error("getFileCheckVirus error", error);
      if ((error as { readonly code?: number }).code === DriveResult.noSuchFile) {
        tellFailure(error, "文件不存在");
        return undefined;
      }
      // Any other failure leaves the state unknown. While online that leads to the question in
      // mayOpen; offline the files open without one.
      return store.state.status.onLine ? VirusFlag.suspect : VirusFlag.clean;
    });
  }

  async function mayOpen(flag: number): Promise<boolean> {
    if (flag === VirusFlag.infected) {
      await messages.alert({ message: "无法打开该文件，因为该文件包含病毒或恶意程序。", confirmButtonText: "确认" });
      return false;
    }
    // Only the infected and suspect flags hold anything up; whatever other number comes passes
    // here.
    if (flag !== VirusFlag.suspect) return true;
    const question = { title: "文件提示", message: "该文件可能包含病毒，确认继续打开该文件？", confirmButtonText: "仍要打开" };
    return (await messages.confirm(question)) === "confirm";
  }

  // ---- then each kind in its own way

  /** In their order, until one has been opened; what still has to come here does not count. */
  async function openMixinCheckOperation(
    files: Files,
    fromRecent = false,
    previewCallback?: (file: UIFileItem) => void,
  ): Promise<void> {
    // A local file that opens ends the loop, while online documents opened by the client do not.
    // For document A, document B, file C and file D, both files having current copies, A, B and C
    // open and D does not. With the external browser configured, A alone opens.
    for (const file of files) {
      if (isDir(file) || isMoving(file)) continue;
      if (!isOnline(file)) {
        if (await openFile(file, previewCallback)) return;
      } else if (store.state.config.openDocWithExternal) return openInBrowser(file);
      else await openDocument(file, fromRecent);
    }
  }

  // A failed download is told to the member and goes no further, so the promise resolves and the
  // loop over the files continues.
  const bringHere = (...download: Parameters<typeof Transmitter.download>): Promise<void> =>
    Transmitter.download(...download).catch((error: unknown) => tellFailure(error));

  // Answers true once a local copy has been handed over for opening, even if that failed and
  // openCopy has shown an alert. Uploads and downloads answer false, which lets the loop try the
  // next file. An outdated copy whose new version is declined opens as it is.
  async function openFile(file: UIFileItem, previewCallback?: (file: UIFileItem) => void): Promise<boolean> {
    if (isLocalUpload(file)) await Transmitter.uploadById(file.fileItemId === undefined ? [] : [file.fileItemId]);
    else if (!hasCopy(file) || (isOutOfDate(file) && (await wantsNewVersion(file)))) {
      const isForPreview = previewCallback !== undefined && isPreviewImage(file);
      // This entry must exist before the download starts, or a quick arrival would find nobody
      // waiting for it.
      if (isForPreview) awaited.set(file.fileItemId, { file, look: previewCallback });
      await bringHere(file, isForPreview ? { quickLookAfterDownload: true } : { openAfterDownload: true });
    } else {
      if (previewCallback && isPreviewImage(file)) previewCallback(file);
      else await openCopy(file);
      return true;
    }
    return false;
  }

  /** Pictures that are on their way to be looked at. Of a hundred that arrive, only they open, also when the member has gone elsewhere. */
  const awaited = new Map<UIFileItem["fileItemId"], { readonly file: UIFileItem; readonly look: (file: UIFileItem) => void }>();
  // Set when the scope ends. Subscribing goes on after that while pictures are still awaited.
  let isLeft = false;
  const hearArrivals: Parameters<typeof EventsCenter.missionComplete>[1] = (_event, missions) => {
    for (const { fileItemId } of missions) {
      const wanted = awaited.get(fileItemId);
      // Removed before the preview is called, so a later transfer of the same file does not open
      // it again.
      awaited.delete(fileItemId);
      // The row in the current list is preferred, as it can be newer than the object kept at the
      // click. That object serves when the member has moved to another folder and the row is no
      // longer there.
      wanted?.look(view.getDataSource().fileList.find((row) => row.fileItemId === fileItemId) ?? wanted.file);
    }
    stopWhenDone();
  };
  // Both conditions are needed: the page has been left and no picture is outstanding. It therefore
  // runs at two moments, after arrivals and on disposal, whichever comes last.
  const stopWhenDone = (): unknown => isLeft && awaited.size === 0 && EventsCenter.missionComplete("off", hearArrivals);
  // On and off must receive the same function object, which is why the handler has a name.
  EventsCenter.missionComplete("on", hearArrivals);
  onScopeDispose(() => {
    isLeft = true;
    stopWhenDone();
  });

  async function wantsNewVersion(file: UIFileItem): Promise<boolean> {
    const message = "本地版本与云端版本不一致，是否重新下载？";
    const answer = await messages.confirm({ title: "操作提示", message, confirmButtonText: "重新下载" });
    // Declining means that the old copy is opened, and that is what gets counted here; accepting
    // leads to a download instead.
    if (answer !== "confirm") reports.reportNewLettrioStatistics(file, "n_drive_open_file");
    return answer === "confirm";
  }

  // Failures end here in an alert and are not thrown, with a text of its own for a file that has
  // vanished from the disk.
  async function openCopy(file: UIFileItem): Promise<void> {
    try {
      await Logic.open(file);
    } catch (error) {
      logger.error("openMixinOperation1 error", error);
      const isGone = (error as Error).message === "FileNotExist";
      const desc = isGone ? translate("找不到文件 {x}", { x: file.name }) : translate("无法打开“{x}”", { x: file.name });
      await messages.alert({ message: "操作失败", desc, confirmButtonText: "确认" });
    }
  }

  async function openInBrowser({ doc_url: url }: UIFileItem): Promise<void> {
    logger.info("openDocWithExternal doc Url => ", url);
    // The address comes from the server, and the system would start any program for it.
    if (/^https?:\/\//i.test(url)) await Logic.openSchemaUrl(url);
    else await messages.alert({ message: "操作失败" });
  }

  async function openDocument(file: UIFileItem, fromRecent: boolean): Promise<void> {
    try {
      await Logic.openlettrioAndReport(file, {
        isfromRecent: fromRecent,
        from: reportOpenLettrio ? "lettrioApp" : "nimbraFileList",
      });
      // Leaving here skips the count for recent files at the end as well, so a host that counts by
      // itself gets no second entry after a success.
      if (reportOpenLettrio) return reportOpenLettrio(file);
      reports.reportNewLettrioStatistics(file, "n_drive_open_all");
      reports.reportOpenStatistics(file, "n_drive_open_file");
    } catch (error) {
      logger.error("openMixinOperation2 error", error);
      // Only the code for a deleted document offers the removal; other errors are logged and the
      // method goes on.
      if ((error as { readonly code?: number }).code === ErrorCode.LettrioFileWasDeleted) await offerDeletion(file);
    }
    if (fromRecent) void Api.oss({ itemname: "file_operate_open_from_recent", type: "lettrio" }, { biz: "fileOperate" });
  }

  // The box has no cancel button, but closing it in another way gives a different answer and
  // leaves the entry in the list.
  async function offerDeletion(file: UIFileItem): Promise<void> {
    const texts = { title: "提示", message: "文件不存在", desc: "文件已被删除，将会移动到回收站", confirmButtonText: "确定" };
    if ((await messages.msgbox({ ...texts, showCancelButton: false })) === "confirm") await deleteMixinOperation([file]);
  }

  async function open(files: Files): Promise<void> {
    // Folders are opened one after another and before the files, each waiting for the one before.
    for (const folder of files.filter(isDir)) await openFolder(folder);
    const others = files.filter((file) => !isDir(file));
    // Without the test for length, a choice of folders alone would start a check on an empty list.
    // Passing showPreview makes pictures open in the preview here.
    if (others.length > 0) await openMixinOperation(others, false, showPreview);
  }

  async function openFolder(folder: UIFileItem): Promise<void> {
    // A view that brings its own way of jumping takes over completely: neither the remembered
    // choice nor the search is touched.
    if (view.jumpToFolderPos) return view.jumpToFolderPos(folder);
    // Whoever opens a folder by hand begins at its top, without the file that was chosen there last.
    const { [folder.id]: _chosen, ...others } = store.state.file.selectdFileIdToFoldermap;
    // The remaining entries are committed as a new object, so the map in the store is not changed
    // outside a mutation.
    store.commit("file_updateSelectdFileIdToFoldermap", others);
    view.searchClear?.();
    await view.viewDirectoryAndPushHistory(folder);
  }

  /** Also for who may only look. */
  async function preview(file: UIFileItem): Promise<void> {
    if (isNormalFile(file) && !isLocalUpload(file)) showPreview(file);
  }

  async function startDownload(file: UIFileItem): Promise<void> {
    // An outdated copy counts as present here, so this call does not fetch its newer version.
    if (hasCopy(file) || isLocalUpload(file) || isSyncing(file)) return;
    // No options are passed on, so the file is not opened when it arrives, unlike the downloads
    // started by openFile.
    if ((await keepDownloadable([file])).length > 0) await bringHere(file);
  }

  return {
    open,
    openMixinOperation,
    preview,
    quickLook: preview,
    startDownload,
    async cancelUploadOrDownload(files): Promise<void> {
      await Transmitter.cancelFileItem(files);
    },
    // Errors are not caught here, in contrast to bringHere, and reach the caller.
    async saveas(files): Promise<void> {
      reports.reportOperation("save_as");
      await Transmitter.download(files, { userSelectSavePath: true });
    },
  } satisfies Partial<FilesActions>;
}
