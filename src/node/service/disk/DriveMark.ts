import { open, readFile, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { markerName } from "@/common/node/encodeFileName";
import { orNothing } from "@/common/node/orNothing";

/** What a file in the drive folder says of it. */
export type DriveMark = {
  /** Goes along when the folder moves. Empty when there is no mark. */
  readonly id: string;
  /** By company: how often what lies there has changed, as far as the program knows. */
  readonly counts: Readonly<Record<string, number>>;
};

/** Fails when it can't be read: with a new mark the folder would count as another one. */
export async function readDriveMark(root: string): Promise<DriveMark> {
  const text = (await readFile(join(root, markerName), "utf8").catch(orNothing)) ?? "";
  const [id = "", counts = ""] = text.split("\n");
  return { id, counts: readCounts(counts) };
}

/**
 * In one step, and on the disk before anybody relies on it: a power cut must not make the folder look older than it is. Fails when another
 * drive folder has come there meanwhile: with this mark it would pass for the one that is gone, and what it lacks for deleted. `check` fails
 * for one without a mark.
 */
export async function writeDriveMark(
  root: string,
  { id, counts }: DriveMark,
  check = async (): Promise<void> => {},
): Promise<void> {
  const path = join(root, markerName);
  const draft = `${path}.new`;
  const file = await open(draft, "w");
  try {
    await file.writeFile(`${id}\n${JSON.stringify(counts)}`);
    await file.sync();
  } finally {
    await file.close();
  }
  try {
    const present = await readDriveMark(root); // once the draft is there: it can be renamed only in its own folder
    if (present.id !== "" && present.id !== id) throw new Error("another drive folder has come");
    await check();
  } catch (error) {
    await rm(draft, { force: true });
    throw error;
  }
  await rename(draft, path);
  await syncFolder(root);
}

/** Windows has no such thing, and doesn't need it. */
async function syncFolder(path: string): Promise<void> {
  const folder = await open(path, "r").catch(() => undefined);
  await folder?.sync().catch(() => {});
  await folder?.close();
}

function readCounts(text: string): DriveMark["counts"] {
  try {
    return JSON.parse(text) as DriveMark["counts"];
  } catch {
    return {}; // written by an earlier version, or damaged
  }
}
