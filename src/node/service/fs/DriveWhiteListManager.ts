import { existsSync } from "node:fs";
import { dirname, parse, sep } from "node:path";
import { Logger } from "@/common/logsink";

/** What those need of it who change something in the drive folder for the program. */
export type DriveWhiteList = Pick<
  DriveWhiteListManager,
  "addFileToWhiteList" | "deleteWhiteList" | "addFileToWhiteListRecursively"
>;

type Entry = {
  /** Undefined as long as nothing was noticed there. */
  lastHitAt?: number;
  /** Of what was dropped since the last look. */
  firstDroppedAt?: number;
  readonly dropped: Set<string>;
};

/** Some program may write there all the time. What the member saves beside does not wait for its end. */
const mostQuietTimes = 5;

/**
 * Paths that the program itself is changing: what is noticed there is none of the member's doing. They may be at work there all the same,
 * so whatever was ignored is looked at once the program is done.
 */
export class DriveWhiteListManager {
  private readonly log = new Logger("DriveWhiteListManager");
  private readonly entries = new Map<string, Entry>();
  private sweeper?: NodeJS.Timeout;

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
    entry.lastHitAt = performance.now();
    entry.firstDroppedAt ??= entry.lastHitAt;
    this.sweeper ??= setInterval(() => this.sweep(), this.quietMs / 4).unref();
    return true;
  }

  addFileToWhiteList(...paths: string[]): void {
    for (const path of paths) {
      const { dropped = new Set<string>(), firstDroppedAt } = this.entries.get(path) ?? {};
      this.entries.set(path, { dropped, firstDroppedAt });
    }
  }

  deleteWhiteList(...paths: string[]): void {
    this.release(paths);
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
    this.entries.clear();
  }

  /** Those that are quiet go together: each look compares whole folders, in which files go on coming. */
  private sweep(): void {
    const hit = [...this.entries].filter(([, { lastHitAt }]) => lastHitAt !== undefined);
    const quietSince = performance.now() - this.quietMs;
    const quiet = hit.filter(([, { lastHitAt = 0 }]) => lastHitAt <= quietSince).map(([path]) => path);
    if (hit.length === quiet.length) {
      clearInterval(this.sweeper);
      this.sweeper = undefined;
    }
    this.release(quiet);
    const waitingSince = performance.now() - mostQuietTimes * this.quietMs;
    for (const entry of this.entries.values()) {
      if ((entry.firstDroppedAt ?? Infinity) > waitingSince) continue;
      this.lookAt([...entry.dropped]);
      entry.dropped.clear();
      entry.firstDroppedAt = undefined;
    }
  }

  private release(paths: readonly string[]): void {
    const dropped = paths.flatMap((path) => [...(this.entries.get(path)?.dropped ?? [])]);
    for (const path of paths) this.entries.delete(path);
    if (dropped.length > 0) this.lookAt(dropped);
  }

  private find(path: string, coversInsides: boolean): string | undefined {
    if (this.entries.has(path) || !coversInsides) return this.entries.has(path) ? path : undefined;
    for (let end = path.lastIndexOf(sep); end > 0; end = path.lastIndexOf(sep, end - 1))
      if (this.entries.has(path.slice(0, end))) return path.slice(0, end);
    return undefined;
  }
}
