import { createHash } from "node:crypto";
import { mkdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { FileLock } from "@/common/node/FileLock";
import { readDriveMark } from "@/node/service/disk/DriveMark";
import type { FileUtils } from "@/node/service/disk/FileUtils";

/** Claims the drive folder for this process, until that ends. Undefined while another start of the program has it. */
export async function claimDrive(disk: FileUtils): Promise<FileLock | undefined> {
  const lock = new FileLock(await findLockPath(disk));
  return lock.take() ? lock : undefined;
}

/** An open file on a removable disk would keep the member from ejecting it. Watches don't. */
async function findLockPath(disk: FileUtils): Promise<string> {
  const folder = await disk.ensureDownloadTempDir();
  const [drive, home] = await Promise.all([stat(folder), stat(homedir())]);
  if (drive.dev === home.dev) return join(folder, ".lock");
  const locks = join(homedir(), ".local", "share", "Nimbra", "drives");
  await mkdir(locks, { recursive: true });
  const { id } = await readDriveMark(disk.getDriveRoot());
  return join(locks, createHash("md5").update(id).digest("hex"));
}
