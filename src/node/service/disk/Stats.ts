import type { PathLike, Stats as StatsRecord } from "node:fs";
import { lstat, readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { orNothing } from "@/common/node/orNothing";

/** What tells whether a file is still the one that was looked at. It is kept as JSON text, too. */
export type FileState = {
  readonly size: number;
  /** With the fraction of the millisecond. */
  readonly mtimeMs: number;
  readonly ctimeMs: number;
  readonly statIno: string;
};

/** The next new file gets the inode number of a deleted one: only with its time of birth does the number tell files apart. */
export const identityOf = ({ ino, birthtimeMs }: Pick<StatsRecord, "ino" | "birthtimeMs">): string =>
  birthtimeMs > 0 ? `${ino}-${birthtimeMs}` : String(ino);

/** Where the disk tells no time of birth, the number alone may be that of a deleted file. */
export const isSureIdentity = (statIno: string): boolean => statIno.includes("-");

/** As above, without writing the numbers out: for 100,000 files that takes longer than reading them. */
export function hasIdentity({ ino, birthtimeMs }: Pick<StatsRecord, "ino" | "birthtimeMs">, statIno: string): boolean {
  const end = statIno.indexOf("-");
  if (end < 0 || !(birthtimeMs > 0)) return statIno === identityOf({ ino, birthtimeMs });
  return Number(statIno.slice(0, end)) === ino && Number(statIno.slice(end + 1)) === birthtimeMs;
}

/** Whether the folder that stands there is another one than that of the number, wherever the disk gives sure ones. */
export const isOtherFolder = (found: Pick<StatsRecord, "ino" | "birthtimeMs">, statIno: string): boolean =>
  isSureIdentity(statIno) && found.birthtimeMs > 0 && !hasIdentity(found, statIno);

export const stateOf = (stats: StatsRecord): FileState => ({
  size: stats.size,
  mtimeMs: stats.mtimeMs,
  ctimeMs: stats.ctimeMs,
  statIno: identityOf(stats),
});

/** Single questions about a path. They fail when there is nothing. */
export const Stats = {
  isDirectory: async (path: string): Promise<boolean> => (await stat(path)).isDirectory(),
  isFile: async (path: string): Promise<boolean> => (await stat(path)).isFile(),
  size: async (path: string): Promise<number> => (await stat(path)).size,
  /** The identity that rows keep as `statIno`. A link is no copy of anything, so it is not followed. */
  inode: async (path: string): Promise<string> => identityOf(await lstat(path)),
  state: async (path: string): Promise<FileState> => stateOf(await lstat(path)),
};

/** Members put folders in the place of files, and links in that of both. */
export const isOfKind = (found: StatsRecord | undefined, isFolder: boolean): found is StatsRecord =>
  found !== undefined && (isFolder ? found.isDirectory() : found.isFile());

/** Undefined only when there is nothing: fails when nobody can tell. Links are not followed. */
export const look = (path: PathLike): Promise<StatsRecord | undefined> => lstat(path).catch(orNothing);

/** Names in a folder, none when it is not there. Fails when it can't be read. */
export const listNames = async (folder: string): Promise<readonly string[]> => (await readdir(folder).catch(orNothing)) ?? [];

/**
 * The name of the entry that is meant, if it lies in the folder. One that can't be looked at keeps nobody from finding another; only
 * when none is found it could be that one, and so this fails.
 */
export async function findName(
  folder: string,
  isMeant: (found: StatsRecord, name: string) => boolean,
): Promise<string | undefined> {
  const failures: unknown[] = [];
  for (const name of await listNames(folder)) {
    try {
      const found = await look(join(folder, name));
      if (found && isMeant(found, name)) return name;
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw failures[0];
  return undefined;
}
