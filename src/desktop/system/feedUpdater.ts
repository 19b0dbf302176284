import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import type { Undo } from "@/common/cleanup";
import { Events } from "@/common/events";
import { isNewer } from "@/common/isNewer";
import type { SignedPackages } from "@/common/node/SignedPackages";
import type { App, Updater, UpdaterEvents } from "@/desktop/types";

type Package = { readonly file: string; readonly sha256: string };

/** Fetches the newest version and hands its package to a program of the system when the user says so. */
export class FeedUpdater implements Updater {
  private readonly events = new Events<UpdaterEvents>();
  private feed: string | undefined;
  private downloaded: Package | undefined;

  constructor(
    private readonly app: Pick<App, "version" | "on" | "quit" | "relaunch">,
    private readonly packages: Pick<SignedPackages, "find" | "download">,
    /** Gets the package's path and SHA-256 as its last arguments. */
    private readonly installCommand: readonly string[],
    private readonly reportFault: (error: unknown) => void,
  ) {}

  on<E extends keyof UpdaterEvents>(name: E, handler: UpdaterEvents[E]): Undo {
    return this.events.on(name, handler);
  }

  setFeed(address: string): void {
    this.feed = new URL(address).href;
  }

  async check(): Promise<void> {
    try {
      this.events.emit("checking-for-update");
      if (this.feed === undefined) throw new Error("no feed address is set");
      const update = await this.packages.find(this.feed, "full");
      if (!update || !isNewer(update.version, this.app.version)) {
        this.events.emit("update-not-available", update ?? {});
        return;
      }
      this.events.emit("update-available", update);
      this.downloaded = { file: await this.packages.download(update, this.progress()), sha256: update.sha256 };
      this.events.emit("update-downloaded", update);
    } catch (error) {
      this.events.emit("error", error as Error);
    }
  }

  /** Nothing ends before somebody is there to install it. */
  installAndQuit(): void {
    const { downloaded, installCommand } = this;
    if (downloaded === undefined) return;
    if (installCommand.length === 0) {
      this.events.emit("error", new Error(`no program is set that installs updates; the package lies at ${downloaded.file}`));
      return;
    }
    this.downloaded = undefined;
    this.app.on("willQuit", () => this.install(downloaded));
    this.app.relaunch();
    this.app.quit();
  }

  /** One event a percent: it goes to every window. */
  private progress(): (bytes: number, total: number) => void {
    let transferred = 0;
    let told = -1;
    return (bytes, total) => {
      transferred += bytes;
      const percent = total > 0 ? Math.min(100, Math.floor((100 * transferred) / total)) : 0;
      if (percent === told) return;
      told = percent;
      this.events.emit("download-progress", { percent, total, transferred });
    };
  }

  /** Before the next start, which `relaunch` has asked for. */
  private install({ file, sha256 }: Package): void {
    // It may have lain there for days, where every program of the user writes.
    if (createHash("sha256").update(readFileSync(file)).digest("hex") !== sha256)
      throw new Error("the package has changed since it was downloaded: it is not installed");
    const [program = "", ...args] = this.installCommand;
    const { error, status } = spawnSync(program, [...args, file, sha256], { stdio: "ignore" });
    if (error ?? status !== 0) this.reportFault(error ?? new Error(`${program} ended with code ${status}`));
  }
}
