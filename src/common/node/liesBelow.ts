import { realpath } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, relative, sep } from "node:path";
import { isNothingThere } from "@/common/node/orNothing";

/**
 * By whole names, and where links on the way really lead. The path itself may be missing, and if it is a link, it counts where
 * it lies. What is on no disk lies nowhere. Fails when the disk can't tell.
 */
export async function liesBelow(folder: string, path: string): Promise<boolean> {
  try {
    const [top, parent] = await Promise.all([realpath(folder), realpath(dirname(path))]);
    const way = relative(top, join(parent, basename(path)));
    return way !== "" && way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
  } catch (error) {
    if (!isNothingThere(error)) throw error;
    return false;
  }
}
