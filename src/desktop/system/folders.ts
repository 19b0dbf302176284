import { readFileSync } from "node:fs";
import { access, constants, lstat, mkdir, readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { isNothingThere, orNothing } from "@/common/node/orNothing";
import type { FolderContent, FolderEntry } from "@/common/contract/systemDialog";

const patienceMs = 300;

/** Folders first. Hidden files, and links that lead nowhere, are left out. */
export async function listFolder(path: string): Promise<FolderContent> {
  const folder = resolve(path);
  const names = new Intl.Collator("zh-CN", { numeric: true });
  const found = await Promise.all(
    (await readdir(folder)).filter((name) => !name.startsWith(".")).map((name) => describeEntry(folder, name)),
  );
  const entries = found
    .filter((entry) => entry !== undefined)
    .sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || names.compare(a.name, b.name));
  const canWrite = await access(folder, constants.W_OK).then(
    () => true,
    () => false,
  );
  return { path: folder, parent: dirname(folder) === folder ? "" : dirname(folder), canWrite, entries };
}

async function describeEntry(folder: string, name: string): Promise<FolderEntry | undefined> {
  const facts = await stat(join(folder, name)).catch(() => undefined);
  return facts && { name, isFolder: facts.isDirectory(), sizeBytes: facts.size, changedAtMs: facts.mtimeMs };
}

/** By the disk's own rule: some take no account of letter case, and a link that leads nowhere would be replaced as well. */
export const isThere = async (path: string): Promise<boolean> => (await lstat(path).catch(orNothing)) !== undefined;

/** The places that this machine has. One whose disk doesn't answer may be there: nobody waits for it. */
export async function withoutMissing<Place extends { readonly path: string }>(
  places: readonly Place[],
): Promise<readonly Place[]> {
  const isMissing = ({ path }: Place): Promise<boolean> => stat(path).then(() => false, isNothingThere);
  const missing = await Promise.all(places.map((place) => Promise.race([isMissing(place), wait(patienceMs, false)])));
  return places.filter((_place, at) => !missing[at]);
}

export async function createFolder(parent: string, name: string): Promise<string> {
  if (name === "" || name === "." || name === ".." || name !== basename(name)) throw new Error(`"${name}" can't name a folder`);
  const path = join(parent, name);
  await mkdir(path);
  return path;
}

/** The user's own folders, whose names follow his language. */
export function userFolders(home = homedir()): Readonly<Record<"documents" | "downloads" | "desktop", string>> {
  const config = process.env.XDG_CONFIG_HOME || join(home, ".config");
  let text = "";
  try {
    text = readFileSync(join(config, "user-dirs.dirs"), "utf8");
  } catch {} // many systems have none
  const folder = (key: string, usual: string): string => {
    const value = new RegExp(`^XDG_${key}_DIR="(.+)"$`, "m").exec(text)?.[1];
    return value?.replace(/^\$HOME/, home) ?? join(home, usual);
  };
  return {
    documents: folder("DOCUMENTS", "Documents"),
    downloads: folder("DOWNLOAD", "Downloads"),
    desktop: folder("DESKTOP", "Desktop"),
  };
}
