import fs from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { sep } from "node:path";

const byPath = ["access", "appendFile", "chmod", "copyFile", "link", "lstat", "mkdir", "open", "readFile", "readdir", "realpath"];
const others = ["rename", "rm", "rmdir", "stat", "unlink", "utimes", "writeFile"];

let broken: string | undefined;

/** From now on the disk answers nothing about what lies in the folder; about nothing at all when that is the drive folder. */
export function breakDisk(folder: string): void {
  if (broken === undefined) {
    const functions = fs as unknown as Record<string, (...args: unknown[]) => Promise<unknown>>;
    for (const name of [...byPath, ...others]) {
      const real = functions[name]!;
      functions[name] = async (...args) => {
        const paths = args.slice(0, 2).filter((arg) => typeof arg === "string");
        const path = paths.find((one) => broken && one.startsWith(broken + sep));
        if (path !== undefined)
          throw Object.assign(new Error(`EIO: i/o error, ${name} '${path}'`), { code: "EIO", syscall: name, path });
        return real(...args);
      };
    }
    syncBuiltinESMExports();
  }
  broken = folder;
}

export function mendDisk(): void {
  broken &&= "";
}
