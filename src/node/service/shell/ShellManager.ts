import { exec, execFile, execSync } from "node:child_process";
import { Logger } from "@/common/logsink";

type Done = (error: Error | null, stdout: string, stderr: string) => void;
type RunTool = (tool: string, args: readonly string[], done: Done) => unknown;

const openers: Partial<Record<NodeJS.Platform, readonly [string, ...string[]]>> = {
  darwin: ["open"],
  win32: ["rundll32", "url.dll,FileProtocolHandler"],
};

/** Commands of the operating system. A failure is logged and nobody's fault. */
export class ShellManager {
  private readonly log = new Logger("ShellManager");
  private readonly hidden = new Set<string>();

  constructor(
    private readonly platform: NodeJS.Platform = process.platform,
    private readonly runTool: RunTool = execFile,
  ) {}

  /** `command` is a whole command line: never put a name from outside into it. */
  execShell(command: string): void {
    this.log.info(`execShell: ${command}`);
    exec(command, this.report(command));
  }

  execShellSync(command: string): string | undefined {
    this.log.info(`execShellAsync ${command}`);
    try {
      return execSync(command, { encoding: "utf8" }).trim();
    } catch (error) {
      this.log.error(`execShellSync fail ${command}`, error);
      return undefined;
    }
  }

  /** With the program that the system has for it. The path is an argument of its own, whatever signs it holds. */
  openFile(path: string): void {
    const [tool, ...args] = openers[this.platform] ?? ["xdg-open"];
    this.run(tool, [...args, path]);
  }

  lockFile(path: string): void {
    this.log.info("lockFile ", path);
    if (this.platform === "darwin") this.run("chflags", ["uchg", path]);
  }

  unlockFile(path: string): void {
    this.log.info("unlockFile ", path);
    if (this.platform === "darwin") this.run("chflags", ["nouchg", path]);
  }

  /** Elsewhere than on Windows the point before a name does it. */
  hideFile(path: string): void {
    if (this.hidden.has(path)) return;
    this.hidden.add(path);
    if (this.platform === "win32") this.run("attrib", ["+h", path]);
  }

  /** Arguments are handed over one by one, whatever signs they hold. */
  run(tool: string, args: readonly string[]): void {
    this.runTool(tool, args, this.report([tool, ...args].join(" ")));
  }

  private report(command: string): Done {
    return (error, stdout, stderr) => {
      if (error) return this.log.error("execShell fail ", command, error);
      if (stderr) this.log.warn("execShell stderr ", stderr);
      if (stdout) this.log.info("execShell stdout ", stdout);
    };
  }
}
