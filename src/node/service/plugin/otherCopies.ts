import { execFile } from "node:child_process";
import { readdir } from "node:fs/promises";
import { promisify } from "node:util";
import { Logger } from "@/common/logsink";
import type { InvokeShell } from "@/node/lib/invoke";

// Other copies of the program on a Mac get in the way of its Finder extension.

const log = new Logger("node/service/otherCopies");
const tooManyVersions = "检测到本地安装多个版本Nimbra，会影响盘符功能正常运行，建议删除以下版本";

const macOS = {
  isHere: process.platform === "darwin",
  run: promisify(execFile) as (tool: string, args: readonly string[]) => Promise<{ readonly stdout: string }>,
  end: (pid: number): unknown => process.kill(pid, "SIGKILL"),
  listApplications: (): Promise<readonly string[]> => readdir("/Applications"),
};

/** Ends a copy that listens on the port, and nothing else that does. */
export async function killSamePortApp(port: number, system = macOS): Promise<void> {
  if (!system.isHere) return;
  const listening = ["-nP", `-iTCP:${port}`, "-sTCP:LISTEN", "-Fpc"];
  const { stdout } = await system.run("lsof", listening).catch(() => ({ stdout: "" })); // it fails when there is none
  for (const [, pid, command] of stdout.matchAll(/^p(\d+)\nc(.*)$/gm)) {
    if (!command?.startsWith("Nimbra") || Number(pid) === process.pid) continue;
    log.info("killCommand: ", pid, command);
    system.end(Number(pid));
  }
}

/** Tells the member which other versions are installed. */
export async function findOldVersion(invokeShell: InvokeShell, system = macOS): Promise<void> {
  if (!system.isHere) return;
  const isOther = (name: string): boolean => /^(?:vaultry|HalyxNimbra|Nimbra).*\.app$/.test(name) && name !== "Nimbra.app";
  const others = (await system.listApplications()).filter(isOther);
  if (others.length === 0) return;
  log.info("hasOldVersion ", others);
  await invokeShell("dialog.showErrorBox", [tooManyVersions, others.map((name) => `\n${name}`).join("")]);
}
