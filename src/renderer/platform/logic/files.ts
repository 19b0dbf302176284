import { pageChannels } from "@/common/constants/pageChannels";
import type { PageBridge } from "@/common/contract/pageBridge";
import type { ReportOptions, UsageRecord } from "@/common/contract/reports";
import type { HistoryFile } from "@/common/contract/shellModules";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import type { InvokeClient } from "@/common/invoke";
import { isWordDocType } from "@/renderer/items/entryTypes";
import type { GetGlobal } from "@/renderer/platform/getGlobal";
import { Logger } from "@/renderer/platform/Logger";

type Identified = Pick<UIFileItem, "id">;
type OnlineDocument = Identified & Partial<Pick<UIFileItem, "type" | "name" | "doc_id" | "doc_url">> & { readonly url?: string };
type From = { readonly from?: string; readonly isfromRecent?: boolean };

const logger = new Logger("renderer/platform/shell/Logic");

/** Opens and shows files, with the programs and folders of the system, and speaks with its clipboard. */
export function createFileLogic(bridge: PageBridge, getGlobal: GetGlobal, invoke: InvokeClient) {
  const shell = () => getGlobal("mainProcessModule");
  /** Nobody waits for a report. */
  const report = (record: UsageRecord, options: ReportOptions): void =>
    void invoke("ReportManager.oss", record, options).catch(() => {}); // logged by the client

  const getLocalPath = (fileId: string) => invoke("FileManager.getLocalPathByFileRemoteId", fileId);
  async function pathOf({ id }: Identified): Promise<string> {
    const path = await getLocalPath(id);
    if (!path) throw new Error("the file has no copy on this machine"); // an empty path would open any folder
    return path;
  }

  async function openlettrio(file: OnlineDocument, { from = "" }: From = {}): Promise<void> {
    const { id, url = "", name } = file;
    const { corpId } = shell().loginAccount;
    if (file.type) {
      const kind = isWordDocType(file.type) ? "doc" : "sheet";
      const itemname = `lettrio_ops_open_${kind}/drive_lettrio`;
      report({ itemname, CropID: corpId, DocID: file.id }, { biz: "lettrio" });
    }
    try {
      await shell().LettrioSchemaProtocolController.openlettrio({ id, url, name }, { from });
    } catch (error) {
      logger.error("openlettrio1 err:", error);
      throw error;
    }
  }

  return {
    getLocalPath,
    /** With the system's program for it. */
    open: async (file: Identified): Promise<void> => {
      await shell().mainService.openFileInSystem(await pathOf(file));
      invoke("RecentFileManager.recordFileOpenOpToRecent", file.id).catch(() => {}); // logged by the client
      report({ itemname: "file_operate_open/double_click_client" }, { biz: "file" });
      report({ itemname: "file_operate_open" }, { biz: "file" });
    },
    openFileInSystem: (path: string) => shell().mainService.openFileInSystem(path),
    showItemInFolder: async (file: Identified) => shell().systemShell.showInFolder(await pathOf(file)),
    showFileInFolder: (path: string) => shell().systemShell.showInFolder(path),
    previewFile: async (file: Identified) => shell().mainService.quickLookWithLocalPath(await pathOf(file)),
    downloadHistoryFile: (file: HistoryFile, source?: "fileList" | "preview") =>
      shell().HistoryFileDownloader.downloadHistoryFile(file, source),
    downloadImage: (file: HistoryFile, source?: "preview") => shell().PreviewImageDownloader.downloadImage(file, source),
    /** The content by way of the drive server, without a copy on the disk. It holds for an hour. */
    getContentAddress: async (file: HistoryFile): Promise<string> =>
      getGlobal("serverBase") + (await shell().PreviewImageDownloader.getContentAddress(file)),
    getHistoryFiles: (fileId: string) => invoke("FileManager.getHistoryFiles", fileId),
    getLocalImageTmpPath: (storeId: string, fileName: string) => invoke("PreviewManager.getDownloadImagePath", storeId, fileName),

    openlettrio,
    /** Files that stand for an online document lead to that. */
    openlettrioAndReport: (file: OnlineDocument, from?: From) =>
      openlettrio(file.doc_id ? { ...file, id: file.doc_id, url: file.doc_url } : { ...file }, from),
    /** With a text alone it is the channel that the member has come by. */
    openLettrioTmlStore: async (options: { readonly query?: Readonly<Record<string, unknown>> } | string = {}, channel = "") => {
      const isChannel = typeof options === "string";
      const { corpId } = shell().loginAccount;
      report({ itemname: "n_template_view", corpid: corpId, channel1: isChannel ? options : channel }, { biz: "new_report" });
      return shell().LettrioWindowController.openLettrioTmlStore(isChannel ? {} : options);
    },

    copy: (text: string) => shell().clipboard.writeText(text),
    writeClipboad: (text: string, format: string) => shell().clipboard.writeFormat(text, format),
    readClipboard: (kind: "text" | "html" = "text"): string =>
      kind === "html" ? shell().clipboard.readHtml() : shell().clipboard.readText(),
    getClipborad: () => shell().clipboard,
    /** Files that another program, or this one, has copied. */
    readFileListFromClipBoard: () => shell().mainService.readFileListFromClipBoard(),

    /** Gives the files to whatever the member drops them on. */
    startDrag: (fileIds: string | readonly string[]): void => bridge.send(pageChannels.ondragstart, fileIds),
    /** Tells all windows what is being dragged or was cut. */
    boardcastDragMoveFileInfos: (files: unknown) =>
      shell().mainService.broadcast("nimbra_updateDragMoveFileInfos", JSON.stringify(files)),
  };
}
