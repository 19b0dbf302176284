import { basename } from "node:path";
import { foldName } from "@/common/foldName";
import { encodeFileName, markFileName } from "@/common/node/encodeFileName";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { NameRules } from "@/node/service/disk/DiskNames";

type Named = Pick<FileItem, "local_id" | "name" | "relativePath" | "diskPath">;
/** The rows that have a name in the folder already, by their keys. */
export type FindOwners = (name: string) => Promise<readonly number[]> | readonly number[];

/** Some disks take "A" for "a" and hold accents in another form than the server. */
export const nameKey = (name: string, foldsNames: boolean): string => (foldsNames ? foldName(name) : name);

/**
 * The names of entries of one folder on this machine's disk, in their order. Two never get the same, and who has one that fits
 * keeps it, with its number.
 */
export async function chooseFileNames(
  entries: readonly Named[],
  { foldsNames, platform }: NameRules,
  findOwners: FindOwners = () => [],
): Promise<readonly string[]> {
  const taken = new Set<string>();
  const names = entries.map(() => "");
  // They are given new names here, so what they had is free.
  const own = new Set(entries.map(({ local_id }) => local_id));
  const claim = async (at: number, name: string): Promise<boolean> => {
    const key = nameKey(name, foldsNames);
    if (taken.has(key)) return false;
    if ((await findOwners(name)).some((owner) => !own.has(owner))) return false;
    taken.add(key);
    names[at] = name;
    return true;
  };
  const numbered: Array<readonly [number, string]> = [];
  for (const [at, entry] of entries.entries()) {
    const { name } = entry;
    const isOnDisk = entry.diskPath !== "" && basename(entry.diskPath) === name;
    const current = isOnDisk ? name : basename(entry.relativePath);
    const encoded = encodeFileName(name, platform);
    if (!isOnDisk && (current === "" || !isNumbered(encoded, current))) continue;
    if (current !== name && encoded === name) numbered.push([at, current]);
    else await claim(at, current);
  }
  // The server has no two of one name: who had this one has left by now, or will.
  for (const [at, current] of numbered) if (!(await claim(at, entries[at]!.name))) await claim(at, current);
  for (const [at, { name }] of entries.entries()) {
    if (names[at] !== "") continue;
    const encoded = encodeFileName(name, platform);
    if (await claim(at, encoded)) continue;
    for (let index = 1; !(await claim(at, markFileName(encoded, `(${index})`)));) index++;
  }
  return names;
}

/** Whether it is that name, or the same with a number. */
function isNumbered(name: string, current: string): boolean {
  const mark = /\(\d+\)(?=(?:\.[^.]*)?$)/.exec(current)?.[0];
  return current === name || (mark !== undefined && markFileName(name, mark) === current);
}
