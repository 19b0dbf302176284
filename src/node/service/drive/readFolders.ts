import { lstatSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { markerName } from "@/node/lib/encodeFileName";
import { DriveFileFilter } from "@/node/service/drive/DriveFileFilter";
import { identityOf, type FileState } from "@/node/service/fs/Stats";

export type FoundEntry = Pick<FileState, "size" | "mtimeMs" | "statIno"> & {
  readonly path: string;
  readonly isFolder: boolean;
  /** Whether it may go to the server, should it be new. */
  readonly isSynced: boolean;
};
export type FolderToRead = { readonly path: string; readonly isDeep: boolean };

/**
 * What lies in the folders, a folder before what is in it. Links and the like count as absent. The calls wait for the disk, which
 * takes a fraction of the time: a thread of its own makes them.
 */
export function readFolders(folders: readonly FolderToRead[]): FoundEntry[] {
  const found: FoundEntry[] = [];
  const waiting = [...folders];
  for (let folder = waiting.pop(); folder; folder = waiting.pop()) {
    for (const entry of readFolder(folder.path)) {
      found.push(entry);
      if (folder.isDeep && entry.isFolder) waiting.push({ path: entry.path, isDeep: true });
    }
  }
  return found;
}

function* readFolder(folder: string): Generator<FoundEntry> {
  let siblings: readonly string[];
  try {
    siblings = readdirSync(folder);
  } catch {
    return; // gone meanwhile, or closed to the member
  }
  for (const name of siblings) {
    if (name === markerName) continue;
    const path = join(folder, name);
    const stats = lstatSync(path, { throwIfNoEntry: false });
    if (!stats) continue;
    const isFolder = stats.isDirectory();
    if (!isFolder && !stats.isFile()) continue;
    const isSynced = DriveFileFilter.filterAmong({ name, isFolder, siblings });
    yield { path, isFolder, isSynced, size: stats.size, mtimeMs: stats.mtimeMs, statIno: identityOf(stats) };
  }
}
