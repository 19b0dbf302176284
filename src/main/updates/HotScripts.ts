import { execFile } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, readFileSync, realpathSync, rmSync } from "node:fs";
import { mkdir, mkdtemp, rename, rm, symlink } from "node:fs/promises";
import { basename, join } from "node:path";
import { promisify } from "node:util";
import { replaceFile } from "@/common/node/replaceFile";

/**
 * `accepted`: the next start tries them. `trying`: a start has begun to; until its main page is there nobody knows whether they
 * work. `good`: they do.
 */
type Stage = "accepted" | "trying" | "good";
type State = {
  readonly version: string;
  /** The installed version that they fit. */
  readonly base: string;
  readonly stage: Stage;
};

/** Newer scripts than the installed ones: they lie in the profile and run in their place. */
export class HotScripts {
  private readonly folder: string;
  private readonly stateFile: string;

  constructor(userData: string) {
    this.folder = join(userData, "scripts");
    this.stateFile = join(this.folder, "state.json");
  }

  /** The program to start with, for the installed one that was started; nothing when that is the one to go on with. */
  takeProgram(installedVersion: string): string | undefined {
    const state = this.read();
    if (!state || state.base !== installedVersion || state.stage === "trying") return undefined;
    const program = join(this.folderOf(state.version), "dist/node/program.js");
    if (!existsSync(program)) return undefined;
    if (state.stage === "accepted") this.write({ ...state, stage: "trying" });
    return program;
  }

  /** For the one process that holds the profile. Scripts that did not work, or are older than the installation, are forgotten. */
  settle(appPath: string): void {
    const state = this.read();
    if (!state) return;
    const kept = this.isRunning(appPath, state) ? new Set([state.version, basename(this.stateFile)]) : new Set();
    for (const name of readdirSync(this.folder))
      if (!kept.has(name)) rmSync(join(this.folder, name), { recursive: true, force: true });
  }

  /** The main page is there. */
  confirm(appPath: string): void {
    const state = this.read();
    if (state?.stage === "trying" && this.isRunning(appPath, state)) this.write({ ...state, stage: "good" });
  }

  /** The installed version, whichever scripts run. */
  installedVersion(appPath: string, runningVersion: string): string {
    const state = this.read();
    return state && this.isRunning(appPath, state) ? state.base : runningVersion;
  }

  /** Unpacks the archive beside what runs. The packages that the scripts need are those of the installation. */
  async unpack(archive: string, version: string, appPath: string): Promise<void> {
    await mkdir(this.folder, { recursive: true, mode: 0o700 });
    const draft = await mkdtemp(join(this.folder, "draft-"));
    try {
      await promisify(execFile)("tar", ["-xzf", archive, "-C", draft]);
      await symlink(realpathSync(join(appPath, "node_modules")), join(draft, "node_modules"));
      await rm(this.folderOf(version), { recursive: true, force: true });
      await rename(draft, this.folderOf(version));
    } finally {
      await rm(draft, { recursive: true, force: true });
    }
  }

  /** The next start runs them. */
  accept(version: string, base: string): void {
    this.write({ version, base, stage: "accepted" });
  }

  private isRunning(appPath: string, { version }: State): boolean {
    const folder = this.folderOf(version);
    return existsSync(folder) && realpathSync(folder) === realpathSync(appPath);
  }

  private folderOf(version: string): string {
    return join(this.folder, version);
  }

  private read(): State | undefined {
    try {
      return JSON.parse(readFileSync(this.stateFile, "utf8")) as State;
    } catch {
      return undefined; // there are none, or nobody can say which
    }
  }

  private write(state: State): void {
    mkdirSync(this.folder, { recursive: true, mode: 0o700 });
    replaceFile(this.stateFile, JSON.stringify(state));
  }
}
