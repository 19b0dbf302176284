import { dirname, sep } from "node:path";
import { markerName } from "@/common/node/encodeFileName";
import {
  readFacts,
  unpackCopies,
  type CopyFacts,
  type KnownCopy,
  type PackedCopies,
} from "@/node/model/db_model/user_domain_model/knownCopy";
import { DriveFileFilter } from "@/node/service/disk/DriveFileFilter";
import { entriesOf, type FolderReading, type ReadEntry } from "@/node/service/sync/FolderReading";
import { hasIdentity, identityOf, type FileState } from "@/node/service/disk/Stats";

export type FoundEntry = Pick<FileState, "size" | "mtimeMs" | "statIno"> & {
  readonly path: string;
  readonly isFolder: boolean;
};

export type FoldersToRead = {
  readonly folders: readonly string[];
  /** With all that is below them. */
  readonly isDeep: boolean;
};

export type CopiesToMatch = {
  /** The space's folder. */
  readonly top: string;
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
  /** What can't be read or looked at now: nobody knows what has become of it. */
  readonly closed?: readonly string[];
  /**
   * Entries that can't go up as they are called. Of some the name is no text: nobody can open them by it, and the server has none for them.
   */
  readonly nameless?: readonly string[];
};

const folderType = 1;
export const isFolderRow = ({ file_type }: Pick<KnownCopy | CopyFacts, "file_type">): boolean => Number(file_type) === folderType;

/** Holds what lies in folders against what is known, by the places alone: a new file under an old name is still the same entry. */
export function matchFolders(
  reading: FolderReading,
  { folders, isDeep, top, known, suspects }: FoldersToRead & CopiesToMatch,
): FolderMatches {
  const copies = unpackCopies(known);
  const fresh: FoundEntry[] = [];
  const changed: FoundEntry[] = [];
  const nameless: string[] = [];
  const synced = new Set(folders); // what is in a folder that is not synced is none of ours either
  for (const folder of reading.folders) {
    if (!synced.has(folder.path)) continue;
    for (const entry of entriesOf(folder)) {
      const { name, kind, mtimeMs } = entry;
      if (name === markerName) continue;
      const path = folder.path + sep + name;
      if (kind === "missing" && name.includes("\uFFFD")) nameless.push(path);
      if (kind !== "file" && kind !== "folder") continue;
      const isFolder = kind === "folder";
      const diskPath = path.slice(top.length + 1);
      const noted = copies.get(diskPath);
      const facts = noted === undefined ? undefined : readFacts(noted);
      if (facts && isFolderRow(facts) === isFolder) {
        copies.delete(diskPath);
        if (suspects.has(path) || !isAsNoted(facts, entry)) changed.push(describe(path, entry));
      } else if (DriveFileFilter.filterAmong({ name, isFolder, siblings: folder.names, mtimeMs }))
        fresh.push(describe(path, entry));
      else {
        if (DriveFileFilter.isNamedOddly(name)) nameless.push(path);
        continue;
      }
      if (isFolder) synced.add(path);
    }
  }
  const asked = new Set(folders);
  const { closed } = reading;
  // It may have come, and been noted, since its folder was read.
  const isBack = (diskPath: string): boolean =>
    reading.findKind(top + sep + diskPath) === (isFolderRow(readFacts(copies.get(diskPath)!)) ? "folder" : "file");
  const gone = [...copies.keys()].filter((diskPath) => {
    const path = top + sep + diskPath;
    return (isDeep || asked.has(dirname(path))) && !isBack(diskPath) && !closed.has(path) && !isInside(path, closed);
  });
  return { fresh, changed, gone, ...(closed.size > 0 && { closed: [...closed] }), ...(nameless.length > 0 && { nameless }) };
}

/** From the nearest one up. */
export function* foldersAbove(path: string): Generator<string> {
  for (let end = path.lastIndexOf(sep); end > 0; end = path.lastIndexOf(sep, end - 1)) yield path.slice(0, end);
}

/** Whether one of the folders above the path is in the set. */
export function isInside(path: string, folders: ReadonlySet<string>): boolean {
  if (folders.size === 0) return false;
  for (const folder of foldersAbove(path)) if (folders.has(folder)) return true;
  return false;
}

const describe = (path: string, entry: ReadEntry): FoundEntry => ({
  path,
  isFolder: entry.kind === "folder",
  size: entry.size,
  mtimeMs: entry.mtimeMs,
  statIno: identityOf(entry),
});

function isAsNoted({ statIno, baseSize, localBaseMTime }: CopyFacts, entry: ReadEntry): boolean {
  if (!hasIdentity(entry, statIno)) return false;
  if (entry.kind === "folder") return true;
  return baseSize !== "" && Number(baseSize) === entry.size && Number(localBaseMTime) === entry.mtimeMs;
}
