import { execFile } from "node:child_process";
import { promisify } from "node:util";

const run = promisify(execFile);

const FsDeviceTypeHelper = {
  /** Of the volume that holds the path. */
  async isAPFS(path: string): Promise<boolean> {
    if (process.platform !== "darwin") return false;
    const volume = (await run("df", ["-P", path])).stdout.trim().split("\n").at(-1)?.split(" ")[0] ?? "";
    return (await run("mount", [])).stdout.split("\n").some((line) => line.startsWith(`${volume} on `) && line.includes("(apfs"));
  },
};

/** Files that take no room for what is not written yet. */
export const SparseFileHelper = {
  async ensureSupportSparseFile(path: string): Promise<boolean> {
    return process.platform === "win32" || FsDeviceTypeHelper.isAPFS(path);
  },
};
