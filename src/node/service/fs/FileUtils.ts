import { access, mkdir, readdir, rename, rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import PQueue from "p-queue";
import { FaultlogHelper } from "@/common/node/FaultlogHelper";
import { liesBelow } from "@/common/node/liesBelow";
import { Logger } from "@/common/logsink";
import { lumiq } from "@/common/lumiq";
import type { ShellManager } from "@/node/service/shell/ShellManager";
import type { DriveWhiteList } from "@/node/service/unbuilt";

/** Lies hidden in every folder that the program makes, and is never synced. */
export const markerName = ".Nimbra";
const copyAttempts = 3;

/**
 * The one door to what lies in the member's drive folder. It tells the watcher which changes are the program's own. What can't
 * be done because of what is or isn't on the disk is logged and left: callers look at the disk afterwards.
 */
export class FileUtils {
  /** Spaces' folders change one after the other, and not while the whole drive folder moves. */
  readonly folderTurns = new PQueue({ concurrency: 1 });
  private readonly log = new Logger("FileUtils");

  constructor(
    readonly getDriveRoot: () => string,
    private readonly shell: Pick<ShellManager, "hideFile">,
    readonly whiteList: DriveWhiteList,
  ) {}

  /** Where a company, a space or a file lies; empty while its place is not known, or nobody is signed in. */
  localPath({ drivePath }: { readonly drivePath: string }): string {
    const root = this.getDriveRoot();
    return root === "" || drivePath === "" ? "" : join(root, drivePath);
  }

  exists(path: string): Promise<boolean> {
    return access(path).then(
      () => true,
      () => false,
    );
  }

  /** Also on a disk that takes "A.txt" and "a.txt" for the same. */
  async existsCaseSensitive(path: string): Promise<boolean> {
    const siblings = await readdir(dirname(path)).catch((): string[] => []);
    return siblings.includes(basename(path));
  }

  /** Never overwrites. */
  async rename(from: string, to: string): Promise<void> {
    this.log.info(`rename from ${from} to ${to}`);
    if (from === to) return;
    if (!(await this.existsCaseSensitive(from)))
      return this.log.error(`quit rename operation! caused by prewLocalPath not exist ${from}`);
    if (await this.existsCaseSensitive(to)) return this.log.error(`quit rename operation! caused by nextLocalPath exist ${to}`);
    await this.change("rename", from, to, async () => {
      if (await this.isSameFile(from, to)) return rename(from, to); // another spelling of the same name
      const { move } = await import("fs-extra/esm");
      return move(from, to);
    });
  }

  /** A folder with all that is in it. */
  async copy(from: string, to: string): Promise<void> {
    if (!(await this.exists(from))) return this.log.error(`quit copy operation! caused by prewLocalPath not exist ${from}`);
    await this.change("copy", from, to, () => this.copyPatiently(from, to));
  }

  /** A file or a whole folder, but nothing outside the drive folder, and not that folder itself. */
  async remove(path: string): Promise<void> {
    if (!(await this.exists(path))) return this.log.warn("remove file is not exist", path);
    if (!(await liesBelow(this.getDriveRoot(), path)))
      return this.log.error(`Dangerous action!!!! you try to delete a illegal folder ${path}`);
    await rm(path, { recursive: true, maxRetries: 3 });
  }

  /** With the folders above it. */
  async mkdir(path: string): Promise<void> {
    if (await this.exists(path)) return this.log.info("the folder exists already", path);
    await mkdir(path, { recursive: true });
    const marker = join(path, markerName);
    await writeFile(marker, path);
    this.shell.hideFile(marker);
  }

  private async change(name: "rename" | "copy", from: string, to: string, act: () => Promise<void>): Promise<void> {
    const touched = name === "copy" ? [to] : [from, to];
    this.whiteList.addFileToWhiteList(...touched);
    try {
      await act();
    } catch (error) {
      this.whiteList.deleteWhiteList(...touched);
      const { code, message } = error as NodeJS.ErrnoException;
      FaultlogHelper.captureMessage(`fs.${name} exception code = ${code} message = ${message} from ${from} to ${to}`);
      throw error;
    }
  }

  /** Other programs hold files for a moment. */
  private async copyPatiently(from: string, to: string): Promise<void> {
    const { copy } = await import("fs-extra/esm");
    let errorCode = "";
    for (let attempt = 1; ; attempt++) {
      try {
        await copy(from, to);
        if (errorCode) lumiq.onEvent("fs_fail_copy_retry_success", { errorCode });
        return;
      } catch (error) {
        errorCode = String((error as NodeJS.ErrnoException).code);
        if (attempt === copyAttempts) {
          lumiq.onEvent("fs_fail_copy", { errorCode });
          throw error;
        }
        await delay(100);
      }
    }
  }

  private async isSameFile(one: string, other: string): Promise<boolean> {
    if (!(await this.exists(other))) return false;
    const [{ ino, dev }, second] = await Promise.all([stat(one), stat(other)]);
    return ino === second.ino && dev === second.dev;
  }
}
