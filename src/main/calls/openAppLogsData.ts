import { createWriteStream } from "node:fs";
import { readdir, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { ZipFile } from "yazl";
import { getLogFolder } from "@/common/node/logFolder";
import type { Desktop } from "@/desktop/types";

/** Packs the log into one file that a member can pass on, and shows it. */
export async function openAppLogsData({ app, system }: Pick<Desktop, "app" | "system">): Promise<void> {
  const userData = app.path("userData");
  const folder = getLogFolder(userData);
  const archive = join(userData, "Logs.zip");
  const zip = new ZipFile();
  // The log goes on meanwhile: a file may be gone when its turn comes.
  zip.on("error", (error: Error) => zip.outputStream.emit("error", error));
  for (const entry of await readdir(folder, { withFileTypes: true }))
    if (entry.isFile()) zip.addFile(join(folder, entry.name), entry.name);
  zip.end();
  const part = `${archive}.part`;
  try {
    await pipeline(zip.outputStream, createWriteStream(part, { mode: 0o600 }));
    await rename(part, archive);
  } finally {
    await rm(part, { force: true });
  }
  await system.showInFolder(archive);
}
