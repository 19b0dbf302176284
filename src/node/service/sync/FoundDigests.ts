import type { FoundEntry } from "@/node/service/sync/matchFolders";
import { isSame } from "@/node/service/copies/CopyBases";
import type { FileUtils } from "@/node/service/disk/FileUtils";
import { Stats } from "@/node/service/disk/Stats";

type Read = { readonly entry: FoundEntry; readonly digest: string; usedAt: number };

const filesAtOnce = 8;
const keptMs = 600_000;

/**
 * Digests of files that have perhaps moved. Comparisons ask for them while all others wait for the drive folder, and large files take
 * long: so they go without at first, and look again when the files are read.
 */
export class FoundDigests {
  private readonly read = new Map<string, Read>();
  private readonly wanted = new Map<string, FoundEntry>();
  private isReading = false;

  constructor(
    private readonly disk: Pick<FileUtils, "checksum">,
    private readonly tell: () => void,
  ) {}

  /** Undefined as long as the file, as it is now, is not read. */
  find(entry: FoundEntry): string | undefined {
    const known = this.read.get(entry.path);
    if (known && isSame(known.entry, entry)) {
      known.usedAt = performance.now();
      return known.digest;
    }
    this.wanted.set(entry.path, entry);
    if (!this.isReading) void this.readWanted();
    return undefined;
  }

  /** What can't be read waits for a later comparison. */
  private async readWanted(): Promise<void> {
    this.isReading = true;
    let isAnyRead = false;
    while (this.wanted.size > 0) {
      const some = [...this.wanted.values()].slice(0, filesAtOnce);
      const ends = await Promise.allSettled(some.map((entry) => this.readOne(entry)));
      isAnyRead ||= ends.some((end) => end.status === "fulfilled" && end.value);
      for (const entry of some) if (this.wanted.get(entry.path) === entry) this.wanted.delete(entry.path);
    }
    this.isReading = false;
    for (const [path, { usedAt }] of this.read) if (performance.now() - usedAt > keptMs) this.read.delete(path);
    if (isAnyRead) this.tell();
  }

  private async readOne(entry: FoundEntry): Promise<boolean> {
    const found = await this.disk.checksum.md5(entry.path);
    if (!found.success || !isSame(await Stats.state(entry.path), entry)) return false;
    this.read.set(entry.path, { entry, digest: found.checksum.toLowerCase(), usedAt: performance.now() });
    return true;
  }
}
