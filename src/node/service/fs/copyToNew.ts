import { constants, createReadStream, type PathLike } from "node:fs";
import { chmod, copyFile, open, rm, stat } from "node:fs/promises";
import { pipeline } from "node:stream/promises";

const { COPYFILE_EXCL, COPYFILE_FICLONE_FORCE } = constants;

/**
 * Copies a file to a path where nothing is yet. When the file becomes shorter meanwhile, `copyFile` alone would never end: it keeps one
 * of the few threads for files, and the process can't end either.
 */
export async function copyToNew(from: PathLike, to: PathLike): Promise<void> {
  const isCloned = await copyFile(from, to, COPYFILE_EXCL | COPYFILE_FICLONE_FORCE).then(
    () => true,
    () => false, // few disks can
  );
  if (isCloned) return;
  const { mode } = await stat(from);
  const highWaterMark = 1024 ** 2;
  const copy = await open(to, "wx", mode);
  try {
    await pipeline(createReadStream(from, { highWaterMark }), copy.createWriteStream({ highWaterMark }));
    await chmod(to, mode);
  } catch (error) {
    await rm(to, { force: true }); // a full disk takes half of it
    throw error;
  }
}
