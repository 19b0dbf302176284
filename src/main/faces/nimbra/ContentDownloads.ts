import type { HistoryFile } from "@/common/contract/shellModules";
import { Logger } from "@/common/logsink";
import { previewImageFile } from "@/common/node/previewImageFile";
import { storageOrigin } from "@/common/packageFacts";
import type { Download, DownloadState, Page } from "@/desktop/types";
import { previewPage } from "@/main/windows/NimbraWindowController";
import type { Shell } from "@/main/shell/index";

/** What is to happen with a download that the shell has begun. */
type Plan = {
  readonly savePath?: string;
  readonly onBegun?: (download: Download) => void;
  readonly onDone: (state: DownloadState) => void;
};

/** As the member's list of recent files knows it. */
const downloadOperation = 9;
const cookieLifeMs = 3_600_000;

/** Saves single contents of files beside the usual transfers: earlier versions, and pictures for the preview. */
export class ContentDownloads {
  private readonly log = new Logger("ContentDownloads");
  /** By address, in the order in which they were begun: two of one content are two downloads. */
  private readonly plans = new Map<string, Plan[]>();

  /** The picture that the preview waits for, or will want next: one at a time. */
  private image: { readonly storeId: string; readonly path: Promise<string>; readonly giveUp: () => void } | undefined;

  constructor(private readonly shell: Pick<Shell, "desktop" | "driveWindows" | "invoke">) {
    shell.desktop.sessions.default.onDownload((download) => this.follow(download));
  }

  /** Asks the member where to. Never fails: the window that has asked says what goes wrong. */
  async downloadHistoryFile(file: HistoryFile, source: "fileList" | "preview" = "fileList"): Promise<void> {
    const { driveWindows, invoke } = this.shell;
    const { id, name, fileId: storeId } = file;
    const preview = source === "preview" ? driveWindows.getWindowByBizId(previewPage) : undefined;
    const page = (preview ?? driveWindows.getInstanceMainWindow())?.page;
    const onDone = (state: DownloadState): void => {
      if (state === "completed") invoke("RecentFileManager.recordOperation", id, downloadOperation, storeId).catch(() => {}); // logged by the client
      if (state === "interrupted") page?.send("showErrorMessageFromMainProcess", "下载失败", name);
    };
    try {
      await this.start(file, page, { onDone });
    } catch (error) {
      this.log.error(`${name} is not downloaded:`, error);
      onDone("interrupted");
    }
  }

  /**
   * Into the folder where the preview looks for it. Answers the path as soon as the file is whole, "" when it can't be had, or when the
   * preview has asked for another one meanwhile.
   */
  downloadImage(file: HistoryFile): Promise<string> {
    const { fileId: storeId } = file;
    if (this.image?.storeId === storeId) return this.image.path;
    this.image?.giveUp();
    const leaving = new AbortController();
    const path = this.fetchImage(file, leaving.signal).finally(() => {
      if (this.image === image) this.image = undefined;
    });
    const image = (this.image = { storeId, path, giveUp: () => leaving.abort() });
    return path;
  }

  private async fetchImage(file: HistoryFile, signal: AbortSignal): Promise<string> {
    const { name, fileId: storeId } = file;
    try {
      const folder = await this.shell.invoke("PreviewManager.getLocalImagePath");
      if (!folder) throw new Error("the preview has no folder for pictures");
      const page = this.shell.driveWindows.getWindowByBizId(previewPage)?.page;
      const savePath = previewImageFile(folder, storeId, name);
      return await new Promise<string>((resolve, reject) => {
        const onBegun = (download: Download): void => {
          if (signal.aborted) download.cancel();
          else signal.addEventListener("abort", () => download.cancel());
        };
        const onDone = (state: DownloadState): void => resolve(state === "completed" ? savePath : "");
        this.start(file, page, { savePath, onBegun, onDone }, true).catch(reject);
      });
    } catch (error) {
      this.log.error(`${name} is not downloaded:`, error);
      return "";
    }
  }

  /** Where pages show the plain content, by way of the drive server: for an hour, and without a copy on the disk. */
  async getContentAddress(file: HistoryFile): Promise<string> {
    const { pathname, search } = await this.open(file, true);
    return pathname + search;
  }

  private async start(file: HistoryFile, page: Page | undefined, plan: Plan, isOnlyLook = false): Promise<void> {
    if (!page) throw new Error("the window that asked is gone");
    const { href } = await this.open(file, isOnlyLook);
    this.plans.set(href, [...(this.plans.get(href) ?? []), plan]);
    page.download(href);
  }

  /** The address of the plain content, for which the browser has the cookie then. */
  private async open(file: HistoryFile, isOnlyLook = false): Promise<URL> {
    const { invoke, desktop } = this.shell;
    const item = await invoke("windowManager.getHistoryDownloadItem", { id: file.id, fileId: file.fileId }, isOnlyLook);
    const server = await invoke("RestManager.getAdminServerConfigBashUrl");
    if (!item || !server) throw new Error("the server names no address");
    const url = addressOf(item.url, server, file);
    const cookie = { name: item.cookie_name, value: item.cookie_value, path: url.pathname };
    await desktop.sessions.default.cookies.set({ ...cookie, url: url.href, expiresMs: Date.now() + cookieLifeMs });
    return url;
  }

  /** Downloads that pages have begun by themselves are none of ours. */
  private follow(download: Download): void {
    const { href } = new URL(download.url);
    const [plan, ...others] = this.plans.get(href) ?? [];
    if (!plan) return;
    if (others.length > 0) this.plans.set(href, others);
    else this.plans.delete(href);
    if (plan.savePath) download.setSavePath(plan.savePath);
    download.on("done", (state: DownloadState) => {
      if (state !== "completed") this.log.warn(`a download has ended: ${state}`);
      plan.onDone(state);
    });
    plan.onBegun?.(download);
  }
}

/** The plain content under its name, from the company's own server. */
function addressOf(given: string, server: string, { id, name }: HistoryFile): URL {
  const url = new URL(given.startsWith(storageOrigin) ? server + given.slice(storageOrigin.length) : given);
  const added = { fname: name, decrypt: "1", filename: name, fileid: id };
  // Values are encoded here, not by `searchParams`, which writes blanks as "+".
  const kept = url.search
    .slice(1)
    .split("&")
    .filter((part) => part !== "" && !Object.hasOwn(added, part.split("=")[0] ?? ""));
  url.search = [...kept, ...Object.entries(added).map(([key, value]) => `${key}=${encodeURIComponent(value)}`)].join("&");
  return url;
}
