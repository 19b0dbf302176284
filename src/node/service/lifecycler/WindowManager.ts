import type { ServiceOf } from "@/common/contract/calls";
import type { FileVersion, WindowGeometry } from "@/common/contract/windowManager";
import { Logger } from "@/common/logsink";
import { Vorlix_DownloadFunc, Vorlix_ReturnType } from "@/common/wire/files";
import { disk, Vorlix_DownloadReq, type Vorlix_DownloadItem } from "@/node/model/logic_model/disk";
import type { SignIn } from "@/node/service/login/SignIn";

/** What the shell asks when it opens the main window or saves an older content of a file. */
export class WindowManager implements ServiceOf<"windowManager"> {
  private readonly log = new Logger("node/service/WindowManager");

  constructor(
    private readonly signIn: SignIn,
    private readonly userSettings: { fetchMainWindowSizeAndPosition(): Promise<Partial<WindowGeometry>> },
  ) {}

  async getMainWindowSizeAndPosition(): Promise<WindowGeometry> {
    const stored = await this.userSettings.fetchMainWindowSizeAndPosition().catch((error: unknown) => {
      this.log.error("getMainWindowSizeAndPosition fail", error);
      return {} as Partial<WindowGeometry>;
    });
    const { width, height, x, y } = stored;
    return { width: width || 1200, height: height || 640, x, y };
  }

  async getHistoryDownloadItem(version: FileVersion, isOnlyLook = false): Promise<Vorlix_DownloadItem> {
    this.log.info("getHistoryDownloadItem ", version);
    const { rest, vid, corpId: corpid } = this.signIn;
    const request = new Vorlix_DownloadReq({
      vid,
      corpid,
      store_id: version.fileId,
      file_id: version.id,
      return_type: Vorlix_ReturnType.kReturnJson,
      func: Vorlix_DownloadFunc.kNewDownload,
      no_add_record: isOnlyLook,
    });
    return (await disk.download(rest, request)).item;
  }
}
