import { constants, createReadStream, createWriteStream } from "node:fs";
import { chmod, copyFile, stat } from "node:fs/promises";
import { pipeline } from "node:stream/promises";

const { COPYFILE_EXCL, COPYFILE_FICLONE_FORCE } = constants;

/**
 * Copies a file to a path where nothing is yet. When the file becomes shorter meanwhile, `copyFile` alone would never end: it keeps one
 * of the few threads for files, and the process can't end either.
 */
export async function copyToNew(from: string, to: string): Promise<void> {
  const isCloned = await copyFile(from, to, COPYFILE_EXCL | COPYFILE_FICLONE_FORCE).then(
    () => true,
    () => false, // few disks can
  );
  if (isCloned) return;
  const { mode } = await stat(from);
  const highWaterMark = 1024 ** 2;
  await pipeline(createReadStream(from, { highWaterMark }), createWriteStream(to, { flags: "wx", highWaterMark }));
  await chmod(to, mode);
}
