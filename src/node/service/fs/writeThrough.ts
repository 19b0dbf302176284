import type { PathLike } from "node:fs";
import { open } from "node:fs/promises";

/** Without this a power cut leaves an empty file under a new name. */
export async function writeThrough(path: PathLike): Promise<void> {
  const file = await open(path, process.platform === "win32" ? "r+" : "r");
  await file.sync().finally(() => file.close());
}
