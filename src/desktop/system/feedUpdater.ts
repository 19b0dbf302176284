import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { createWriteStream } from "node:fs";
import { mkdir, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { Transform } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { Undo } from "@/common/cleanup";
import { Events } from "@/common/events";
import type { UpdateFeed } from "@/common/wire/updateFeed";
import type { App, Session, SessionResponse, Updater, UpdaterEvents } from "@/desktop/types";

/** Fetches the newest version and hands its package to a program of the system when the user says so. */
export class FeedUpdater implements Updater {
  private readonly events = new Events<UpdaterEvents>();
  private feed: string | undefined;
  private downloaded: string | undefined;

  constructor(
    private readonly app: Pick<App, "version" | "on" | "quit" | "relaunch">,
    private readonly folder: string,
    private readonly request: Session["request"],
    /** Gets the package's path as its last argument. Nothing: the package only stays where it is. */
    private readonly installCommand: readonly string[] | undefined,
    private readonly reportFault: (error: unknown) => void,
  ) {}

  on<E extends keyof UpdaterEvents>(name: E, handler: UpdaterEvents[E]): Undo {
    return this.events.on(name, handler);
  }

  /** The digest in the feed is worth as much as the road on which it came. */
  setFeed(address: string): void {
    const { protocol, hostname } = new URL(address);
    if (protocol !== "https:" && hostname !== "127.0.0.1") throw new Error(`updates don't come from ${address}: it is not https`);
    this.feed = address;
  }

  async check(): Promise<void> {
    try {
      this.events.emit("checking-for-update");
      const update = await this.readFeed();
      if (!isNewer(update.version, this.app.version)) {
        this.events.emit("update-not-available", update);
        return;
      }
      this.events.emit("update-available", update);
      this.downloaded = await this.download(update);
      this.events.emit("update-downloaded", update);
    } catch (error) {
      this.events.emit("error", error as Error);
    }
  }

  installAndQuit(): void {
    const file = this.downloaded;
    if (file === undefined) return;
    this.app.on("willQuit", () => this.install(file));
    this.app.relaunch();
    this.app.quit();
  }

  private async readFeed(): Promise<UpdateFeed> {
    if (this.feed === undefined) throw new Error("no feed address is set");
    const { body } = await this.fetch(this.feed);
    const parts: Uint8Array[] = [];
    for await (const part of body) parts.push(part);
    const { version, url, sha256 } = JSON.parse(Buffer.concat(parts).toString("utf8")) as Partial<UpdateFeed>;
    if (!version || !url || !sha256) throw new Error("the update feed is incomplete");
    return { version, url: new URL(url, this.feed).href, sha256: sha256.toLowerCase() };
  }

  /** The package keeps its final name only once it is known to be the one that the feed means. */
  private async download({ url, sha256 }: UpdateFeed): Promise<string> {
    const [part, file] = [join(this.folder, "package.part"), join(this.folder, "package")];
    await mkdir(this.folder, { recursive: true, mode: 0o700 });
    try {
      const { headers, body } = await this.fetch(url);
      const hash = createHash("sha256");
      const count = this.progress(Number(headers["content-length"] ?? 0));
      const pass = new Transform({
        transform(chunk: Buffer, _encoding, done) {
          hash.update(chunk);
          count(chunk.length);
          done(null, chunk);
        },
      });
      await pipeline(body, pass, createWriteStream(part, { mode: 0o600 }));
      if (hash.digest("hex") !== sha256) throw new Error("the downloaded package is not the one that the feed names");
      await rename(part, file);
      return file;
    } finally {
      await rm(part, { force: true });
    }
  }

  private async fetch(url: string): Promise<SessionResponse> {
    const answer = await this.request({ url });
    if (answer.statusCode !== 200) throw new Error(`${url} was answered with status ${answer.statusCode}`);
    return answer;
  }

  /** One event a percent: it goes to every window. */
  private progress(total: number): (bytes: number) => void {
    let transferred = 0;
    let told = -1;
    return (bytes) => {
      transferred += bytes;
      const percent = total > 0 ? Math.min(100, (100 * transferred) / total) : 0;
      if (Math.floor(percent) === told) return;
      told = Math.floor(percent);
      this.events.emit("download-progress", { percent, total, transferred });
    };
  }

  /** Before the next start, which `relaunch` has asked for. */
  private install(file: string): void {
    const [program, ...args] = this.installCommand ?? [];
    if (program === undefined) {
      this.reportFault(new Error(`no program is set that installs updates; the package lies at ${file}`));
      return;
    }
    const { error, status } = spawnSync(program, [...args, file], { stdio: "ignore" });
    if (error ?? status !== 0) this.reportFault(error ?? new Error(`${program} ended with code ${status}`));
  }
}

const isNewer = (version: string, than: string): boolean => version.localeCompare(than, "en", { numeric: true }) > 0;
