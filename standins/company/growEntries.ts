/*
 * Fills a space with a made-up tree of folders and files. growEntries keeps a pool of places and
 * picks one for each entry; a new folder joins the pool, so later entries can land in it. growMany
 * calls it twice, each time below a new top folder, and growFile makes up names and sizes. The
 * same seed gives the same tree only while the number and order of draws stay as they are.
 */
import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import { entryId, factsOf, storeIdOf } from "./entryFacts";
import { freeName, splitName } from "./names";
import type { Random } from "./random";
import type { Place, Space } from "./space";
import { awkwardFileNames, fileKinds, folderNames, lastDayS } from "./words";

const longNameLength = 200;
const largestBytes = 5 * 1024 ** 3;
/**
 * Counted from `top`, which has depth 0. A folder at depth 5 takes files but no further folders.
 */
const deepestFolder = 5;

/** Folders within folders and files in all of them. */
export function growEntries(
  random: Random,
  space: Space,
  users: readonly bigint[],
  count: number,
  { top = space as Place, folderShare = 0.14 } = {},
): void {
  const folders: Array<{ place: Place; depth: number }> = [{ place: top, depth: 0 }];
  // Never empty, as `top` stays in it, so a new folder finds a place even when the others are too
  // deep.
  const openFolders = [...folders]; // that may have further ones in them
  // Knows the names of this call alone, so it relies on a `top` that has no children yet.
  const takenNames = new Set<string>();
  for (let grown = 0; grown < count; grown++) {
    const isFolder = random.chance(folderShare);
    const { place, depth } = random.pick(isFolder ? openFolders : folders);
    const kind = isFolder ? EntryType.kEntryDir : EntryType.kEntryFile;
    const id = entryId(space, kind, random.id());
    const createdAtS = random.between(space.createdAtS, lastDayS);
    const { stem, ending, sizeBytes } = isFolder
      ? { stem: random.pick(folderNames), ending: "", sizeBytes: 0 }
      : growFile(random, createdAtS);
    const name = freeName((taken) => takenNames.has(`${place.id}/${taken}`), { stem, ending }, longNameLength);
    takenNames.add(`${place.id}/${name.toLowerCase()}`);
    const entry = space.add(id, place, {
      kind,
      name,
      sizeBytes,
      createdAtS,
      changedAtS: random.chance(0.5) ? createdAtS : random.between(createdAtS, lastDayS),
      creator: random.pick(users),
      editor: random.pick(users),
      storeId: isFolder ? "" : storeIdOf(id),
      docId: "",
    });
    if (!isFolder) continue;
    const folder = { place: entry, depth: depth + 1 };
    folders.push(folder);
    if (folder.depth < deepestFolder) openFolders.push(folder);
  }
}

/** Many more for a benchmark: a tenth of them in one folder, the rest in a tree. */
export function growMany(random: Random, space: Space, users: readonly bigint[], count: number): void {
  const grow = (name: string, files: number, folderShare: number): void => {
    const facts = factsOf(name, EntryType.kEntryDir, space.creator, space.createdAtS);
    const top = space.add(entryId(space, EntryType.kEntryDir, random.id()), space, facts);
    growEntries(random, space, users, files, { top, folderShare });
  };
  // For a count of 1,005 this is 100, which leaves 905 for the tree; the two top folders are not
  // part of the count.
  const inOneFolder = Math.floor(count / 10);
  // A share of 0 makes no folders, since chance(0) is never true.
  grow(`${inOneFolder} 个文件`, inOneFolder, 0);
  grow(`${count - inOneFolder} 个文件和文件夹`, count - inOneFolder, 0.14);
}

function growFile(random: Random, createdAtS: number): { stem: string; ending: string; sizeBytes: number } {
  const { subjects, endings, sizes } = random.pick(fileKinds);
  // The bounds are powers of ten: between 3 and 6, a draw of 0.5 gives 10^4.5, so 31,622 bytes.
  const usualBytes = Math.floor(10 ** (sizes[0] + random.next() * (sizes[1] - sizes[0])));
  const sizeBytes = random.chance(0.02) ? 0 : random.chance(0.002) ? largestBytes : usualBytes;
  if (random.chance(0.05)) return { ...splitName(random.pick(awkwardFileNames)), sizeBytes };
  const subject = random.pick(subjects);
  const ending = random.pick(endings);
  const stem = `${subject} ${new Date(createdAtS * 1000).toISOString().slice(0, 10)}`;
  if (!random.chance(0.01)) return { stem, ending, sizeBytes };
  // In Chinese such a name is longer in bytes than most disks take.
  return { stem: `${stem}，${subject}`.padEnd(longNameLength - ending.length, `，${subject}`), ending, sizeBytes };
}
