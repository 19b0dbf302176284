import { constants, type PathLike, type Stats } from "node:fs";
import { copyFile, open, rm, type FileHandle } from "node:fs/promises";
import { stateOf, type FileState } from "@/node/service/disk/Stats";

const { COPYFILE_EXCL, COPYFILE_FICLONE_FORCE } = constants;
const partBytes = 1024 ** 2;
/** Windows writes through only what may be written to. */
const flushable = process.platform === "win32" ? "r+" : "r";

/**
 * Copies a file as it is now, with its times and rights, to a path where nothing is yet. Afterwards the copy outlives a power cut. When
 * the file becomes shorter meanwhile, `copyFile` alone would never end: it keeps one of the few threads for files, and the process can't
 * end either. Answers the state of the copy. `read` gets the content, but not where the disk makes a copy without reading.
 */
export async function copyToNew(from: PathLike, to: PathLike, read = (_part: Buffer): void => {}): Promise<FileState> {
  const source = await open(from);
  try {
    const found = await source.stat();
    const isCloned = found.size > partBytes && (await canClone(from, to));
    const copy = await open(to, isCloned ? flushable : "wx", found.mode);
    try {
      const filled = isCloned ? Promise.resolve() : pour(source, copy, found.size, read);
      return await filled.then(() => finish(copy, found)).finally(() => copy.close());
    } catch (error) {
      await rm(to, { force: true }); // a full disk takes half of it
      throw error;
    }
  } finally {
    await source.close();
  }
}

/** In no time, and without taking room: few disks can. */
const canClone = (from: PathLike, to: PathLike): Promise<boolean> =>
  copyFile(from, to, COPYFILE_EXCL | COPYFILE_FICLONE_FORCE).then(
    () => true,
    () => false,
  );

async function pour(source: FileHandle, copy: FileHandle, sizeBytes: number, read: (part: Buffer) => void): Promise<void> {
  const part = Buffer.allocUnsafe(Math.min(sizeBytes, partBytes));
  for (let left = sizeBytes; left > 0;) {
    const { bytesRead } = await source.read(part, 0, Math.min(left, part.length));
    if (bytesRead === 0) return;
    await copy.writeFile(part.subarray(0, bytesRead));
    read(part.subarray(0, bytesRead));
    left -= bytesRead;
  }
}

async function finish(copy: FileHandle, { mode, atime, mtime }: Stats): Promise<FileState> {
  await copy.utimes(atime, mtime);
  const made = await copy.stat();
  if (made.mode !== mode) await copy.chmod(mode); // the system may leave out some rights of new files
  await copy.sync();
  return stateOf(made);
}
