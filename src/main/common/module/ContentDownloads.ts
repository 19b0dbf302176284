import type { HistoryFile } from "@/common/contract/shellModules";
import { Logger } from "@/common/logsink";
import { previewImageFile } from "@/common/node/previewImageFile";
import { storageOrigin } from "@/common/packageFacts";
import type { Download, DownloadState, Page } from "@/desktop/types";
import { previewPage } from "@/main/nimbra/controller/NimbraWindowController";
import type { Shell } from "@/main/shell";

/** What is to happen to a download that the shell has begun. */
type Plan = { readonly savePath?: string; readonly onCompleted?: () => void };

/** As the member's list of recent files knows it. */
const downloadOperation = 9;
const cookieLifeMs = 3_600_000;

/** Saves single contents of files beside the usual transfers: earlier versions, and pictures for the preview. */
export class ContentDownloads {
  private readonly log = new Logger("main/common/module/ContentDownloads");
  /** By address, in the order in which they were begun: two of one content are two downloads. */
  private readonly plans = new Map<string, Plan[]>();

  constructor(private readonly shell: Pick<Shell, "desktop" | "driveWindows" | "invoke">) {
    shell.desktop.sessions.default.onDownload((download) => this.follow(download));
  }

  /** Asks the member where to. Never fails: what goes wrong stands in the log. */
  async downloadHistoryFile(file: HistoryFile, source: "fileList" | "preview" = "fileList"): Promise<void> {
    const { driveWindows, invoke } = this.shell;
    const { id, fileId: storeId } = file;
    const preview = source === "preview" ? driveWindows.getWindowByBizId(previewPage) : undefined;
    const onCompleted = (): void => {
      invoke("RecentFileManager.recordOperation", id, downloadOperation, storeId).catch(() => {}); // logged by the client
    };
    await this.start(file, (preview ?? driveWindows.getInstanceMainWindow())?.page, async () => ({ onCompleted }));
  }

  /** Into the folder where the preview looks for it. */
  async downloadImage({ id, name }: Pick<HistoryFile, "id" | "name">): Promise<void> {
    const file = { id, name, fileId: "" };
    await this.start(file, this.shell.driveWindows.getWindowByBizId(previewPage)?.page, async () => {
      const folder = await this.shell.invoke("PreviewManager.getLocalImagePath");
      if (!folder) throw new Error("the preview has no folder for pictures");
      return { savePath: previewImageFile(folder, id, name) };
    });
  }

  private async start(file: HistoryFile, page: Page | undefined, plan: () => Promise<Plan>): Promise<void> {
    try {
      if (!page) throw new Error("the window that asked is gone");
      const { invoke, desktop } = this.shell;
      const item = await invoke("windowManager.getHistoryDownloadItem", { id: file.id, fileId: file.fileId });
      const server = await invoke("RestManager.getAdminServerConfigBashUrl");
      if (!item || !server) throw new Error("the server names no address");
      const url = addressOf(item.url, server, file);
      const planned = await plan();
      const cookie = { name: item.cookie_name, value: item.cookie_value, path: url.pathname };
      await desktop.sessions.default.cookies.set({ ...cookie, url: url.href, expiresMs: Date.now() + cookieLifeMs });
      this.plans.set(url.href, [...(this.plans.get(url.href) ?? []), planned]);
      page.download(url.href);
    } catch (error) {
      this.log.error(`${file.name} is not downloaded:`, error);
    }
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
      if (state === "completed") plan.onCompleted?.();
      else this.log.warn(`a download has ended: ${state}`);
    });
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
