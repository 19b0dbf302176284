import { existsSync } from "node:fs";
import { dirname, parse, sep } from "node:path";
import { Logger } from "@/common/logsink";
import { look } from "@/node/service/disk/Stats";

/** What those need of it who change something in the drive folder for the program. */
export type DriveWhiteList = Pick<
  DriveWhiteListManager,
  "addFileToWhiteList" | "deleteWhiteList" | "addFileToWhiteListRecursively" | "noteMarked"
>;

type Entry = {
  /** Undefined as long as nothing was noticed there. */
  lastHitAt?: number;
  /** Of what was dropped since the last look. */
  firstDroppedAt?: number;
  /** Whether something has happened to what is in them, by the paths. */
  readonly dropped: Map<string, boolean>;
  /** The file's `ctime` when the program had written its marks. Another one is the member's doing. */
  markedMs?: number;
};

type Dropped = Pick<Entry, "markedMs"> & { readonly path: string; readonly isChange: boolean };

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
  private telling = 0;

  constructor(
    private readonly quietMs: number,
    /** Has these paths looked at. The member has written to the files in `saved`. */
    private readonly doubt: (paths: readonly string[], saved: readonly string[]) => void,
  ) {}

  /** Whether nothing was dropped that has still to be looked at. */
  get isIdle(): boolean {
    return !this.sweeper && this.telling === 0;
  }

  /** Entries stay until some time after their last hit. Those of folders cover what is in them. */
  hitWhiteList(path: string, coversInsides = true, isChange = false): boolean {
    const hit = this.find(path, coversInsides);
    const entry = hit === undefined ? undefined : this.entries.get(hit);
    if (hit === undefined || !entry) return false;
    entry.dropped.set(path, isChange || (entry.dropped.get(path) ?? false));
    entry.lastHitAt = performance.now();
    entry.firstDroppedAt ??= entry.lastHitAt;
    this.sweeper ??= setInterval(() => this.sweep(), this.quietMs / 4).unref();
    return true;
  }

  addFileToWhiteList(...paths: string[]): void {
    for (const path of paths) {
      const { dropped = new Map<string, boolean>(), firstDroppedAt, markedMs } = this.entries.get(path) ?? {};
      this.entries.set(path, { dropped, firstDroppedAt, markedMs });
    }
  }

  noteMarked(path: string, ctimeMs: number): void {
    const entry = this.entries.get(path);
    if (entry) entry.markedMs = ctimeMs;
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
    this.release([...this.entries.keys()]);
  }

  /** Those that are quiet go together: each look compares whole folders, in which files go on coming. */
  private sweep(): void {
    const quietSince = performance.now() - this.quietMs;
    this.release([...this.entries].filter(([, { lastHitAt = Infinity }]) => lastHitAt <= quietSince).map(([path]) => path));
    const waitingSince = performance.now() - mostQuietTimes * this.quietMs;
    const left = [...this.entries.values()];
    this.tellOf(left.filter(({ firstDroppedAt = Infinity }) => firstDroppedAt <= waitingSince));
    if (left.some(({ lastHitAt, firstDroppedAt }) => lastHitAt !== undefined || firstDroppedAt !== undefined)) return;
    clearInterval(this.sweeper);
    this.sweeper = undefined;
  }

  private release(paths: readonly string[]): void {
    const ended = paths.flatMap((path) => this.entries.get(path) ?? []);
    for (const path of paths) this.entries.delete(path);
    this.tellOf(ended);
  }

  private tellOf(entries: readonly Entry[]): void {
    const dropped = entries.flatMap((entry) =>
      Array.from(entry.dropped, ([path, isChange]) => ({ path, isChange, markedMs: entry.markedMs })),
    );
    for (const entry of entries) {
      entry.dropped.clear();
      entry.firstDroppedAt = undefined;
    }
    if (dropped.length === 0) return;
    this.telling++;
    void this.compare(dropped).finally(() => this.telling--);
  }

  private async compare(dropped: readonly Dropped[]): Promise<void> {
    const [saved, others]: [string[], string[]] = [[], []];
    for (const { path, isChange, markedMs } of dropped) {
      const found = isChange ? await look(path).catch(() => null) : undefined;
      const isSaved = found === null || (found?.isFile() && found.ctimeMs !== markedMs); // perhaps, while nobody can tell
      (isSaved ? saved : others).push(path);
    }
    this.doubt(others, saved);
  }

  private find(path: string, coversInsides: boolean): string | undefined {
    if (this.entries.has(path) || !coversInsides) return this.entries.has(path) ? path : undefined;
    for (let end = path.lastIndexOf(sep); end > 0; end = path.lastIndexOf(sep, end - 1))
      if (this.entries.has(path.slice(0, end))) return path.slice(0, end);
    return undefined;
  }
}
