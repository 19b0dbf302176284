import { randomUUID } from "node:crypto";
import { createWriteStream } from "node:fs";
import { copyFile, mkdir, rename, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { pipeline } from "node:stream/promises";
import type { Undo } from "@/common/cleanup";
import { Events } from "@/common/events";
import { giveUp } from "@/common/node/exchange";
import type { Target } from "@/desktop/chromium/devTools";
import { DownloadRights } from "@/desktop/chromium/userActs";
import type { Download, DownloadState, FileFilter, SessionRequest, SessionResponse } from "@/desktop/types";

/** Where a file goes for which the shell has set no path. Nothing: the user wants it no longer. */
export type AskSavePath = (fileName: string, filters: readonly FileFilter[]) => Promise<string | undefined>;

const mostRedirects = 20;

/** A file on its way into the session's own folder; it moves to its place once it is whole. */
class RunningDownload implements Download {
  savePath: Promise<string | undefined> | undefined;
  filters: readonly FileFilter[] = [];
  isCancelled = false;
  private readonly events = new Events<Record<"interrupted" | "done", (state: DownloadState) => void>>();

  constructor(
    readonly url: string,
    readonly fileName: string,
    private readonly stop: () => void,
  ) {}

  setSavePath(path: string): void {
    this.savePath = Promise.resolve(path);
  }

  setSaveFilters(filters: readonly FileFilter[]): void {
    this.filters = filters;
  }

  cancel(): void {
    this.isCancelled = true;
    this.stop();
  }

  on(name: "interrupted" | "done", handler: (state: DownloadState) => void): Undo {
    return this.events.on(name, handler);
  }

  end(state: DownloadState): void {
    if (state === "interrupted") this.events.emit("interrupted", state);
    this.events.emit("done", state);
  }
}

/** The downloads of one session: those that its pages begin, and those that the shell asks for. */
export class Downloads {
  /** Of the pages. */
  readonly rights = new DownloadRights();
  private readonly events = new Events<{ begun: (download: Download) => void }>();
  private cleaned: Promise<void> | undefined;

  constructor(
    private readonly folder: string,
    private readonly request: (request: SessionRequest) => Promise<SessionResponse>,
    private readonly askSavePath: AskSavePath,
    private readonly reportFault: (error: unknown) => void,
  ) {}

  onBegun(handler: (download: Download) => void): Undo {
    return this.events.on("begun", handler);
  }

  async follow(browser: Target): Promise<void> {
    const running = new Map<string, RunningDownload>();
    browser.on("Browser.downloadWillBegin", ({ guid, url, suggestedFilename, frameId }) => {
      const stop = (): void => void browser.send("Browser.cancelDownload", { guid }).catch(this.reportFault);
      if (!this.rights.take(frameId)) return stop();
      const download = new RunningDownload(url, basename(suggestedFilename), stop);
      running.set(guid, download);
      this.begin(download);
    });
    browser.on("Browser.downloadProgress", ({ guid, state }) => {
      const download = running.get(guid);
      if (!download || state === "inProgress") return;
      running.delete(guid);
      void this.finish(download, join(this.folder, guid), state === "completed");
    });
    browser.onDetached(() => {
      for (const download of running.values()) download.end("interrupted");
    });
    await (this.cleaned ??= rm(this.folder, { recursive: true, force: true })); // what an earlier run has left half done
    const behaviour = { behavior: "allowAndName", downloadPath: this.folder, eventsEnabled: true } as const;
    await browser.send("Browser.setDownloadBehavior", behaviour);
  }

  /** Saves what the address answers, be it a page or a picture, which a browser would show instead. */
  async start(url: string): Promise<void> {
    const stopping = new AbortController();
    const file = join(this.folder, randomUUID());
    const answer = await this.fetch(url, stopping.signal).catch(this.reportFault);
    const download = new RunningDownload(url, answer ? nameOf(answer, url) : "", () => stopping.abort());
    if (answer) {
      this.begin(download);
      await this.finish(download, file, await this.write(answer, file, stopping.signal));
    } else {
      this.events.emit("begun", download);
      download.end("interrupted");
    }
  }

  private async fetch(url: string, signal: AbortSignal, redirects = 0): Promise<SessionResponse> {
    const answer = await this.request({ url, signal });
    if (answer.statusCode === 200) return answer;
    void giveUp(answer.body);
    const { location } = answer.headers;
    const isRedirect = answer.statusCode >= 300 && answer.statusCode < 400 && typeof location === "string";
    if (!isRedirect || redirects === mostRedirects) throw new Error(`the download was answered with status ${answer.statusCode}`);
    return this.fetch(new URL(location, url).href, signal, redirects + 1);
  }

  private async write({ body }: SessionResponse, file: string, signal: AbortSignal): Promise<boolean> {
    try {
      await mkdir(this.folder, { recursive: true });
      await pipeline(body, createWriteStream(file), { signal });
      return true;
    } catch (error) {
      if (!signal.aborted) this.reportFault(error);
      return false;
    }
  }

  private begin(download: RunningDownload): void {
    this.events.emit("begun", download);
    if (download.savePath) return;
    download.savePath = this.askSavePath(download.fileName, download.filters);
    download.savePath.then(
      (path) => path ?? download.cancel(),
      () => download.cancel(),
    );
  }

  private async finish(download: RunningDownload, file: string, isWhole: boolean): Promise<void> {
    try {
      const path = isWhole ? await download.savePath : undefined;
      if (path) await move(file, path);
      else await rm(file, { force: true });
      download.end(path ? "completed" : download.isCancelled ? "cancelled" : "interrupted");
    } catch (error) {
      this.reportFault(error);
      download.end("interrupted");
    }
  }
}

/** Whole or not at all, also from one disk to another. */
async function move(from: string, to: string): Promise<void> {
  try {
    await rename(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error;
    const part = `${to}.${basename(from)}`;
    try {
      await copyFile(from, part);
      await rename(part, to);
      await rm(from);
    } finally {
      await rm(part, { force: true });
    }
  }
}

/** The server's name for the file, else the last part of the address; never a path. */
function nameOf({ headers }: SessionResponse, url: string): string {
  const disposition = Buffer.from(String(headers["content-disposition"] ?? ""), "latin1").toString("utf8");
  const encoded = /filename\*=utf-8''([^;]+)/i.exec(disposition)?.[1];
  const plain = /filename="?([^";]+)/i.exec(disposition)?.[1];
  const name = encoded ? decoded(encoded) : (plain ?? decoded(new URL(url).pathname));
  return basename(name.replaceAll("\\", "/")) || "download";
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text; // a lone "%" is part of the name
  }
}
