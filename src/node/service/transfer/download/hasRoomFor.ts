import { statfs } from "node:fs/promises";
import { dirname } from "node:path";

/** With less the program warns its members. */
const reserveBytes = 52_428_800;

/**
 * Whether so much more can come to the file. A download that fills the disk before it fails leaves no program any room to save what
 * its user is writing. Disks that don't tell how large they are have none free, either: only the writing shows.
 */
export async function hasRoomFor(path: string, moreBytes: number): Promise<boolean> {
  const disk = await statfs(dirname(path)).catch(() => undefined);
  return !disk || disk.blocks === 0 || disk.bavail * disk.bsize >= moreBytes + reserveBytes;
}
