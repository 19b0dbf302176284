import { existsSync } from "node:fs";
import { dirname, parse, sep } from "node:path";
import { Logger } from "@/common/logsink";

/** What those need of it who change something in the drive folder for the program. */
export type DriveWhiteList = Pick<
  DriveWhiteListManager,
  "addFileToWhiteList" | "deleteWhiteList" | "addFileToWhiteListRecursively"
>;

type Entry = { timer?: NodeJS.Timeout; readonly dropped: Set<string> };

/**
 * Paths that the program itself is changing: what is noticed there is none of the member's doing. They may be at work there all the same,
 * so whatever was ignored is looked at once the program is done.
 */
export class DriveWhiteListManager {
  private readonly log = new Logger("DriveWhiteListManager");
  private readonly entries = new Map<string, Entry>();

  constructor(
    private readonly quietMs: number,
    private readonly lookAt: (paths: readonly string[]) => void,
  ) {}

  /** Entries stay until some time after their last hit. Those of folders cover what is in them. */
  hitWhiteList(path: string, coversInsides = true): boolean {
    const hit = this.find(path, coversInsides);
    const entry = hit === undefined ? undefined : this.entries.get(hit);
    if (hit === undefined || !entry) return false;
    entry.dropped.add(path);
    clearTimeout(entry.timer);
    entry.timer = setTimeout(() => this.deleteWhiteList(hit), this.quietMs).unref();
    return true;
  }

  addFileToWhiteList(...paths: string[]): void {
    for (const path of paths) {
      const entry = this.entries.get(path);
      clearTimeout(entry?.timer);
      this.entries.set(path, { dropped: entry?.dropped ?? new Set() });
    }
  }

  deleteWhiteList(...paths: string[]): void {
    for (const path of paths) {
      const entry = this.entries.get(path);
      if (!entry) continue;
      clearTimeout(entry.timer);
      this.entries.delete(path);
      if (entry.dropped.size > 0) this.lookAt([...entry.dropped]);
    }
  }

  addFileToWhiteListRecursively(path: string): void {
    this.addFileToWhiteList(path);
    for (let above = dirname(path); above !== parse(above).root && !existsSync(above); above = dirname(above))
      this.addFileToWhiteList(above);
  }

  dumpWhiteList(): void {
    this.log.info("whitelist", [...this.entries.keys()]);
  }

  clear(): void {
    for (const { timer } of this.entries.values()) clearTimeout(timer);
    this.entries.clear();
  }

  private find(path: string, coversInsides: boolean): string | undefined {
    if (this.entries.has(path) || !coversInsides) return this.entries.has(path) ? path : undefined;
    for (let end = path.lastIndexOf(sep); end > 0; end = path.lastIndexOf(sep, end - 1))
      if (this.entries.has(path.slice(0, end))) return path.slice(0, end);
    return undefined;
  }
}
