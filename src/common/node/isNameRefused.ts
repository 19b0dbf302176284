import { basename, dirname, join } from "node:path";
import { encodeFileName } from "@/common/node/encodeFileName";

const codes = new Set(["EINVAL", "EILSEQ", "ENAMETOOLONG"]);

/** The disk takes no file or folder of that name: there are some for Windows that take no ":" or "?", on any system. */
export const isNameRefused = (error: unknown): boolean => codes.has(String((error as NodeJS.ErrnoException).code));

/** The same place under a name that disks for Windows take; undefined when it was not the name that the disk has refused. */
export function findFittingPath(path: string, error: unknown): string | undefined {
  const fitting = join(dirname(path), encodeFileName(basename(path), "win32"));
  return isNameRefused(error) && fitting !== path ? fitting : undefined;
}
