import type { KnownCopy } from "@/node/model/db_model/user_domain_model/knownCopy";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { FoundEntry } from "@/node/service/sync/matchFolders";

type Copy = Pick<KnownCopy, "statIno" | "baseSize" | "localBaseMTime"> & Pick<FileItem, "baseMD5">;

type Matches<Row> = {
  readonly moved: ReadonlyMap<Row, FoundEntry>;
  /** Until the new files are read. */
  readonly unclear: { readonly copies: readonly Row[]; readonly entries: readonly FoundEntry[] };
};

/** Size and time: what tells at no cost that a file is another one. */
export const looksOf = (size: number | string, mtimeMs: number | string): string => `${size} ${mtimeMs}`;

/**
 * Which new files are copies that have left their places, where the disk tells no times of birth. Some of these disks number their files
 * anew each time they are mounted, so only the content tells apart what was unpacked together. `digestOf` gives nothing as long as a
 * file is not read.
 */
export function matchContents<Row extends Copy>(
  copies: readonly Row[],
  entries: readonly FoundEntry[],
  digestOf: (entry: FoundEntry) => string | undefined,
): Matches<Row> {
  const moved = new Map<Row, FoundEntry>();
  const unclear: { copies: Row[]; entries: FoundEntry[] } = { copies: [], entries: [] };
  const entriesByLooks = groupBy(entries, ({ size, mtimeMs }) => looksOf(size, mtimeMs));
  for (const [looks, lost] of groupBy(copies, ({ baseSize, localBaseMTime }) => looksOf(baseSize, localBaseMTime))) {
    const found = entriesByLooks.get(looks) ?? [];
    const isAlone = lost.length === 1 && found.length === 1;
    if (found.length === 0) continue;
    if (isAlone && lost[0]!.statIno === found[0]!.statIno) {
      moved.set(lost[0]!, found[0]!);
      continue;
    }
    const digests = new Map(found.map((entry) => [entry, digestOf(entry)]));
    if ([...digests.values()].includes(undefined)) {
      unclear.copies.push(...lost);
      unclear.entries.push(...found);
      continue;
    }
    const foundByDigest = groupBy(found, (entry) => digests.get(entry)!);
    for (const [digest, same] of groupBy(lost, ({ baseMD5 }) => baseMD5)) {
      const candidates = foundByDigest.get(digest) ?? [];
      const byNumber = new Map(candidates.map((entry) => [entry.statIno, entry]));
      const isSingle = same.length === 1 && candidates.length === 1 && candidates[0]!.size > 0;
      for (const copy of same) {
        const entry = byNumber.get(copy.statIno) ?? (isSingle ? candidates[0] : undefined);
        if (entry) moved.set(copy, entry);
        byNumber.delete(copy.statIno);
      }
    }
  }
  return { moved, unclear };
}

function groupBy<Item>(items: Iterable<Item>, keyOf: (item: Item) => string): Map<string, Item[]> {
  const groups = new Map<string, Item[]>();
  for (const item of items) {
    const group = groups.get(keyOf(item));
    if (group) group.push(item);
    else groups.set(keyOf(item), [item]);
  }
  return groups;
}
