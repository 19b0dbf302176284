import { execFileSync } from "node:child_process";

/**
 * Lets files of a process grow to that size and no further, which it meets as it meets a full disk: what still fits is
 * written, then comes the refusal.
 */
export function limitFileSize(bytes: number | "unlimited", pid = process.pid): void {
  execFileSync("prlimit", ["--pid", String(pid), `--fsize=${bytes}:`]);
}
