import { lstatSync, readdirSync } from "node:fs";
import { dirname, sep } from "node:path";
import { markerName } from "@/common/node/encodeFileName";
import { unpackCopies, type KnownCopy } from "@/node/model/db_model/user_domain_model/knownCopy";
import { DriveFileFilter } from "@/node/service/drive/DriveFileFilter";
import { identityOf, type FileState } from "@/node/service/fs/Stats";

export type FoundEntry = Pick<FileState, "size" | "mtimeMs" | "statIno"> & {
  readonly path: string;
  readonly isFolder: boolean;
};

export type FoldersToMatch = {
  /** The space's folder. */
  readonly top: string;
  readonly folders: readonly string[];
  /** With all that is below them. */
  readonly isDeep: boolean;
  /** What is known of the entries, packed. */
  readonly known: readonly string[];
  /** Files that are told of even if they are as they were. */
  readonly suspects: ReadonlySet<string>;
};

export type FolderMatches = {
  /** Nothing is known of them, and they may go to the server. A folder comes before what is in it. */
  readonly fresh: readonly FoundEntry[];
  readonly changed: ReadonlyArray<{ readonly row: KnownCopy; readonly entry: FoundEntry }>;
  readonly gone: readonly KnownCopy[];
};

const folderType = 1;
export const isFolderRow = ({ file_type }: Pick<KnownCopy, "file_type">): boolean => file_type === folderType;

/**
 * Holds what lies in folders against what is known of it, by the places alone: a new file under an old name is still the same entry.
 * Links and the like count as absent. The calls wait for the disk, which takes a fraction of the time: a thread of its own makes them.
 */
export function matchFolders({ top, folders, isDeep, known, suspects }: FoldersToMatch): FolderMatches {
  const rows = new Map<string, KnownCopy>();
  const asked = new Set(folders);
  for (const row of known.flatMap(unpackCopies)) {
    const path = top + sep + row.diskPath;
    if (isDeep || asked.has(dirname(path))) rows.set(path, row);
  }
  const fresh: FoundEntry[] = [];
  const changed: Array<FolderMatches["changed"][number]> = [];
  const waiting = [...folders];
  for (let folder = waiting.pop(); folder !== undefined; folder = waiting.pop()) {
    const siblings = readNames(folder);
    for (const name of siblings) {
      if (name === markerName) continue;
      const path = folder + sep + name;
      const stats = lstatSync(path, { throwIfNoEntry: false });
      const isFolder = stats?.isDirectory() ?? false;
      if (!stats || (!isFolder && !stats.isFile())) continue;
      const entry = { path, isFolder, size: stats.size, mtimeMs: stats.mtimeMs, statIno: identityOf(stats) };
      const row = rows.get(path);
      if (row && isFolderRow(row) === isFolder) {
        rows.delete(path);
        if (suspects.has(path) || !isAsNoted(row, entry)) changed.push({ row, entry });
      } else if (DriveFileFilter.filterAmong({ name, isFolder, siblings })) fresh.push(entry);
      else continue;
      if (isDeep && isFolder) waiting.push(path);
    }
  }
  return { fresh, changed, gone: [...rows.values()] };
}

const isAsNoted = (row: KnownCopy, { isFolder, size, mtimeMs, statIno }: FoundEntry): boolean =>
  row.statIno === statIno && (isFolder || (row.baseSize === String(size) && row.localBaseMTime === String(mtimeMs)));

function readNames(folder: string): readonly string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // gone meanwhile, or closed to the member
  }
}
