import { lstatSync, readdirSync, type Stats } from "node:fs";
import { dirname, sep } from "node:path";
import { markerName } from "@/common/node/encodeFileName";
import {
  readFacts,
  unpackCopies,
  type CopyFacts,
  type KnownCopy,
  type PackedCopies,
} from "@/node/model/db_model/user_domain_model/knownCopy";
import { DriveFileFilter } from "@/node/service/fs/DriveFileFilter";
import type { FolderWatches } from "@/node/service/drive/FolderWatches";
import { hasIdentity, identityOf, type FileState } from "@/node/service/fs/Stats";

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
  /** What is known of the entries, and perhaps of others. */
  readonly known: readonly PackedCopies[];
  /** Files that are told of even if they are as they were. */
  readonly suspects: ReadonlySet<string>;
};

export type FolderMatches = {
  /** Nothing is known of them, and they may go to the server. A folder comes before what is in it. */
  readonly fresh: readonly FoundEntry[];
  readonly changed: readonly FoundEntry[];
  /** Their places below the space's folder. */
  readonly gone: readonly string[];
  /** Entries whose names are no text: nobody can open them by it, and the server has no name for them. */
  readonly nameless?: readonly string[];
};

const folderType = 1;
export const isFolderRow = ({ file_type }: Pick<KnownCopy | CopyFacts, "file_type">): boolean => Number(file_type) === folderType;

/**
 * Holds what lies in folders against what is known, by the places alone: a new file under an old name is still the same entry. Links and
 * the like count as absent. The calls wait for the disk, which takes a fraction of the time: a thread of its own makes them. Nothing is
 * kept of an unchanged entry, for that would take longer than reading it. With `watches` each folder is watched before it is read.
 */
export function matchFolders(
  { top, folders, isDeep, known, suspects }: FoldersToMatch,
  watches?: Pick<FolderWatches, "add" | "begin">,
): FolderMatches {
  const copies = unpackCopies(known);
  const fresh: FoundEntry[] = [];
  const changed: FoundEntry[] = [];
  const nameless: string[] = [];
  /** They are there and can't be read: nobody knows what has become of what was in them. */
  const closed = new Set<string>();
  const waiting = [...folders];
  for (let folder = waiting.pop(); folder !== undefined; folder = waiting.pop()) {
    watches?.begin(folder);
    const names = tryToRead(folder, (path) => readdirSync(path), closed) ?? [];
    for (const name of names) {
      if (name === markerName) continue;
      const path = folder + sep + name;
      const stats = tryToRead(path, (entry) => lstatSync(entry, { throwIfNoEntry: false }), closed);
      if (!stats && name.includes("\uFFFD")) nameless.push(path);
      const isFolder = stats?.isDirectory() ?? false;
      if (!stats || (!isFolder && !stats.isFile())) continue;
      const diskPath = path.slice(top.length + 1);
      const noted = copies.get(diskPath);
      const facts = noted === undefined ? undefined : readFacts(noted);
      if (facts && isFolderRow(facts) === isFolder) {
        copies.delete(diskPath);
        if (suspects.has(path) || !isAsNoted(facts, stats)) changed.push(describe(path, stats));
      } else if (DriveFileFilter.filterAmong({ name, isFolder, siblings: names })) fresh.push(describe(path, stats));
      else {
        if (isFolder) watches?.add(path); // what is in a folder that is not synced is none of ours, until it has another name
        continue;
      }
      if (isDeep && isFolder) waiting.push(path);
    }
  }
  const asked = new Set(folders);
  const gone = [...copies.keys()].filter((diskPath) => {
    const path = top + sep + diskPath;
    return (isDeep || asked.has(dirname(path))) && !closed.has(path) && !isInside(path, closed);
  });
  return { fresh, changed, gone, ...(nameless.length > 0 && { nameless }) };
}

/** Whether one of the folders above the path is in the set. */
export function isInside(path: string, folders: ReadonlySet<string>): boolean {
  if (folders.size === 0) return false;
  for (let end = path.lastIndexOf(sep); end > 0; end = path.lastIndexOf(sep, end - 1))
    if (folders.has(path.slice(0, end))) return true;
  return false;
}

const describe = (path: string, stats: Stats): FoundEntry => ({
  path,
  isFolder: stats.isDirectory(),
  size: stats.size,
  mtimeMs: stats.mtimeMs,
  statIno: identityOf(stats),
});

function isAsNoted({ statIno, baseSize, localBaseMTime }: CopyFacts, stats: Stats): boolean {
  if (!hasIdentity(stats, statIno)) return false;
  if (stats.isDirectory()) return true;
  return baseSize !== "" && Number(baseSize) === stats.size && Number(localBaseMTime) === stats.mtimeMs;
}

/** Undefined when there is nothing, or when it is closed to the member. */
function tryToRead<Found>(path: string, read: (path: string) => Found, closed: Set<string>): Found | undefined {
  try {
    return read(path);
  } catch (error) {
    if (!["ENOENT", "ENOTDIR"].includes((error as NodeJS.ErrnoException).code ?? "")) closed.add(path);
    return undefined;
  }
}
