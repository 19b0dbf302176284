import { lstatSync, readdirSync, type Stats } from "node:fs";
import { readdir } from "node:fs/promises";
import { dirname, sep } from "node:path";
import { markerName } from "@/common/node/encodeFileName";
import { unpackCopies, type KnownCopy } from "@/node/model/db_model/user_domain_model/knownCopy";
import { DriveFileFilter } from "@/node/service/drive/DriveFileFilter";
import { hasIdentity, identityOf, type FileState } from "@/node/service/fs/Stats";

export type FoundEntry = Pick<FileState, "size" | "mtimeMs" | "statIno"> & {
  readonly path: string;
  readonly isFolder: boolean;
};

export type FoldersToRead = {
  readonly folders: readonly string[];
  /** With all that is below them. */
  readonly isDeep: boolean;
  /** What is below these is somebody else's. */
  readonly except?: readonly string[];
};

export type KnownCopies = {
  /** The space's folder. */
  readonly top: string;
  /** What is known of the entries, and perhaps of others, packed. */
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

type ReadFolder = {
  readonly path: string;
  readonly names: readonly string[];
  readonly entries: ReadonlyArray<{ readonly name: string; readonly stats: Stats }>;
};
export type ReadFolders = FoldersToRead & {
  readonly found: readonly ReadFolder[];
  /** They are there and can't be read: nobody knows what has become of what was in them. */
  readonly closed: ReadonlySet<string>;
};

/**
 * What lies in folders, each before those in it. Links and the like count as absent. The calls wait for the disk, which takes a fraction
 * of the time: a thread of its own makes them.
 */
export function readFolders(asked: FoldersToRead): ReadFolders {
  const found: ReadFolder[] = [];
  const closed = new Set<string>();
  const except = new Set(asked.except);
  const waiting = [...asked.folders];
  for (let path = waiting.pop(); path !== undefined; path = waiting.pop()) {
    const names = tryToRead(path, (folder) => readdirSync(folder), closed) ?? [];
    const entries: Array<ReadFolder["entries"][number]> = [];
    for (const name of names) {
      if (name === markerName) continue;
      const place = path + sep + name;
      const stats = tryToRead(place, (entry) => lstatSync(entry), closed);
      const isFolder = stats?.isDirectory() ?? false;
      if (!stats || (!isFolder && !stats.isFile())) continue;
      entries.push({ name, stats });
      if (asked.isDeep && isFolder && !except.has(place)) waiting.push(place);
    }
    found.push({ path, names, entries });
  }
  return { ...asked, found, closed };
}

/** Holds it against what is known, by the places alone: a new file under an old name is still the same entry. */
export function matchFolders(read: ReadFolders, { top, known, suspects }: KnownCopies): FolderMatches {
  const rows = new Map<string, KnownCopy>();
  const isAsked = createScope(read);
  for (const row of known.flatMap(unpackCopies)) {
    const path = top + sep + row.diskPath;
    if (isAsked(path)) rows.set(path, row);
  }
  const fresh: FoundEntry[] = [];
  const changed: Array<FolderMatches["changed"][number]> = [];
  const open = new Set(read.folders); // what is in a folder that is not synced is none of ours either
  for (const { path: folder, names, entries } of read.found) {
    if (!open.has(folder)) continue;
    for (const { name, stats } of entries) {
      const path = folder + sep + name;
      const isFolder = stats.isDirectory();
      const row = rows.get(path);
      if (row && isFolderRow(row) === isFolder) {
        rows.delete(path);
        if (suspects.has(path) || !isAsNoted(row, stats)) changed.push({ row, entry: describe(path, stats) });
      } else if (DriveFileFilter.filterAmong({ name, isFolder, siblings: names })) fresh.push(describe(path, stats));
      else continue;
      if (isFolder) open.add(path);
    }
  }
  for (const path of rows.keys()) if (read.closed.has(path) || isInside(path, read.closed)) rows.delete(path);
  return { fresh, changed, gone: [...rows.values()] };
}

/** Whether one of the folders above the path is in the set. */
export function isInside(path: string, folders: ReadonlySet<string>): boolean {
  if (folders.size === 0) return false;
  for (let end = path.lastIndexOf(sep); end > 0; end = path.lastIndexOf(sep, end - 1))
    if (folders.has(path.slice(0, end))) return true;
  return false;
}

/** Whether a place is looked at, be there something or not. */
function createScope({ folders, isDeep, except = [] }: FoldersToRead): (path: string) => boolean {
  const [asked, others] = [new Set(folders), new Set(except)];
  if (!isDeep) return (path) => asked.has(dirname(path));
  return (path) => {
    for (let end = path.lastIndexOf(sep); end > 0; end = path.lastIndexOf(sep, end - 1)) {
      const folder = path.slice(0, end);
      if (others.has(folder)) return false;
      if (asked.has(folder)) return true;
    }
    return false;
  };
}

const describe = (path: string, stats: Stats): FoundEntry => ({
  path,
  isFolder: stats.isDirectory(),
  size: stats.size,
  mtimeMs: stats.mtimeMs,
  statIno: identityOf(stats),
});

function isAsNoted({ statIno, baseSize, localBaseMTime }: KnownCopy, stats: Stats): boolean {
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

const enoughFolders = 16;
const mostLevels = 4;

/** Folders that hold about half of what is below one, for a second thread. */
export async function chooseHalf(top: string): Promise<readonly string[]> {
  let folders: readonly string[] = [top];
  for (let level = 0; level < mostLevels && folders.length < enoughFolders; level++) {
    const below = (await Promise.all(folders.map(listFolders))).flat();
    if (below.length < folders.length) break;
    folders = below;
  }
  return folders.filter((folder, at) => folder !== top && at % 2 === 1);
}

async function listFolders(folder: string): Promise<readonly string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const siblings = entries.map(({ name }) => name);
  return entries
    .filter((entry) => entry.isDirectory() && DriveFileFilter.filterAmong({ name: entry.name, isFolder: true, siblings }))
    .map(({ name }) => folder + sep + name);
}
