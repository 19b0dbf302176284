import { Logger } from "@/common/logsink";
import { isSame } from "@/node/service/copies/CopyBases";
import type { FileUtils, TempCopy } from "@/node/service/disk/FileUtils";
import type { FileState } from "@/node/service/disk/Stats";

/** Smaller files are copied in a moment. */
const leastBytes = 1024 ** 2;

type EarlyCopy = { readonly state: FileState; readonly copy: Promise<TempCopy> };

/** Copies for the drive folder that are made while their files go up, by the paths of those. */
export class EarlyCopies {
  private readonly log = new Logger("node/service/EarlyCopies");
  private readonly copies = new Map<string, EarlyCopy>();
  /** One at a time: each takes a thread that others need for their files. */
  private last: Promise<unknown> = Promise.resolve();

  constructor(private readonly disk: Pick<FileUtils, "copyToTemp" | "remove">) {}

  /** `state` was read before the copy begins. */
  begin(file: string, state: FileState): void {
    this.drop(file);
    if (state.size < leastBytes) return;
    const copy = this.last.then(() => this.disk.copyToTemp(file));
    this.last = copy.catch((error: unknown) => this.log.warn("no copy while it goes up:", file, error));
    this.copies.set(file, { state, copy });
  }

  /** Of the file in that state, if there is one. Whoever takes it looks whether the file still is as it was. */
  async take(file: string, state: FileState): Promise<TempCopy | undefined> {
    const early = this.copies.get(file);
    const isOfState = early && isSame(early.state, state) && early.state.ctimeMs === state.ctimeMs;
    if (!isOfState) this.drop(file);
    this.copies.delete(file);
    return isOfState ? early.copy.catch(() => undefined) : undefined;
  }

  /** Nobody takes them any more. Waits for those that are being made. */
  async dropAll(): Promise<void> {
    const left = [...this.copies.values()];
    this.copies.clear();
    await Promise.all(left.map(({ copy }) => copy.then(({ path }) => this.disk.remove(path)).catch(() => {})));
  }

  /** The file does not go up after all. */
  drop(file: string): void {
    const early = this.copies.get(file);
    this.copies.delete(file);
    early?.copy.then(({ path }) => this.disk.remove(path)).catch(() => {}); // the next start removes what is left
  }
}
