import { basename, dirname } from "node:path";
import type { KnownCopy } from "@/node/model/db_model/user_domain_model/knownCopy";
import { isFolderRow, type FoundEntry } from "@/node/service/sync/matchFolders";
import { isStillCopy } from "@/node/service/copies/CopyBases";
import { isSureIdentity } from "@/node/service/disk/Stats";

type Copy = Pick<KnownCopy, "diskPath" | "file_type" | "statIno" | "baseSize" | "localBaseMTime">;

/**
 * Finds copies again that have left their places. On a disk that tells no times of birth a new entry may have the number of a deleted one:
 * there only a file as it was has moved, and a folder that holds one.
 */
export function traceCopies<Row extends Copy>(
  copies: readonly Row[],
  entries: Iterable<FoundEntry>,
): ReadonlyMap<Row, FoundEntry> {
  const byIdentity = new Map(Array.from(entries, (entry) => [entry.statIno, entry]));
  const found = new Map<Row, FoundEntry>();
  const holders = new Set<string>();
  for (const copy of copies) {
    const entry = byIdentity.get(copy.statIno);
    if (!entry || isFolderRow(copy) !== entry.isFolder) continue;
    if (isSureIdentity(copy.statIno)) found.set(copy, entry);
    else if (!entry.isFolder && isStillCopy(copy, entry)) {
      found.set(copy, entry);
      noteHolders(holders, copy.diskPath, entry.path);
    }
  }
  for (const copy of copies) {
    const entry = byIdentity.get(copy.statIno);
    if (entry?.isFolder && isFolderRow(copy) && holders.has(pairOf(copy.diskPath, entry.path))) found.set(copy, entry);
  }
  return found;
}

const pairOf = (from: string, to: string): string => `${from}\0${to}`;

/** The folders that have perhaps taken the file along, as they were and as they are. */
function noteHolders(holders: Set<string>, from: string, to: string): void {
  let [old, now] = [from, to];
  do {
    [old, now] = [dirname(old), dirname(now)];
    if (old === "." || holders.has(pairOf(old, now))) return;
    holders.add(pairOf(old, now));
  } while (basename(old) === basename(now));
}
