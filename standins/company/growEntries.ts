import type { Entry } from "./company";
import type { Random } from "./random";
import { awkwardFileNames, fileKinds, folderNames, lastDayS } from "./words";

const longNameLength = 200;
const largestBytes = 5 * 1024 ** 3;

/** Folders within folders and files in all of them. Ids of folders hold "_d", those of files "_f". */
export function growEntries(
  random: Random,
  space: { readonly id: string; readonly createdAtS: number },
  users: readonly bigint[],
  count: number,
): Entry[] {
  const folders = [{ id: space.id, depth: 0 }];
  const takenNames = new Set<string>();
  return Array.from({ length: count }, () => {
    const isFolder = random.chance(0.14);
    const parent = random.pick(folders.filter(({ depth }) => !isFolder || depth < 5));
    const id = `${space.id}_${isFolder ? "d" : "f"}${random.id()}`;
    if (isFolder) folders.push({ id, depth: parent.depth + 1 });
    const createdAtS = random.between(space.createdAtS, lastDayS);
    const { stem, ending, sizeBytes } = isFolder
      ? { stem: random.pick(folderNames), ending: "", sizeBytes: 0 }
      : growFile(random, createdAtS);
    return {
      id,
      parentId: parent.id,
      name: freeName(takenNames, parent.id, stem, ending),
      isFolder,
      sizeBytes,
      createdAtS,
      changedAtS: random.chance(0.5) ? createdAtS : random.between(createdAtS, lastDayS),
      creator: random.pick(users),
      editor: random.pick(users),
    };
  });
}

function growFile(random: Random, createdAtS: number): { stem: string; ending: string; sizeBytes: number } {
  const { subjects, endings, sizes } = random.pick(fileKinds);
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

function splitName(name: string): { stem: string; ending: string } {
  const dot = name.lastIndexOf(".");
  return dot > 0 ? { stem: name.slice(0, dot), ending: name.slice(dot) } : { stem: name, ending: "" };
}

/** Two in one folder never have the same name, letter case aside. */
function freeName(taken: Set<string>, parentId: string, stem: string, ending: string): string {
  for (let copy = 1; ; copy++) {
    const mark = copy === 1 ? "" : ` (${copy})`;
    const name = stem.slice(0, longNameLength - ending.length - mark.length) + mark + ending;
    const key = `${parentId}/${name.toLowerCase()}`;
    if (taken.has(key)) continue;
    taken.add(key);
    return name;
  }
}
