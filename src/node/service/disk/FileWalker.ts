import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { identityOf, listNames, look } from "@/node/service/disk/Stats";

type Found = { readonly path: string; readonly stats: NonNullable<Awaited<ReturnType<typeof look>>> };

/** The folder or file itself and all below it, a folder before what is in it. Links are not followed; what goes meanwhile is left out. */
async function* walk(root: string): AsyncGenerator<Found> {
  const stats = await look(root);
  if (!stats) return;
  yield { path: root, stats };
  if (!stats.isDirectory()) return;
  for (const name of await listNames(root)) yield* walk(join(root, name));
}

/** What lies anywhere below a folder of this machine. */
export const FileWalker = {
  async searchFileByInode(root: string, statIno: string): Promise<string | null> {
    for await (const { path, stats } of walk(root)) if (identityOf(stats) === statIno) return path;
    return null;
  },

  /** The folder's own entries, those first that have not changed for the longest time. */
  async listFileByCtimeAsc(folder: string): Promise<readonly string[]> {
    const paths = (await readdir(folder)).map((name) => join(folder, name));
    const found = await Promise.all(paths.map(async (path) => ({ path, ctimeMs: (await look(path))?.ctimeMs ?? 0 })));
    return found.sort((one, other) => one.ctimeMs - other.ctimeMs).map(({ path }) => path);
  },

  async flatListFile(root: string, kind: "all" | "folders" | "files" = "all"): Promise<readonly string[]> {
    const paths: string[] = [];
    for await (const { path, stats } of walk(root))
      if (kind === "all" || stats.isDirectory() === (kind === "folders")) paths.push(path);
    return paths;
  },

  /** When it or an entry below it was changed last, be it only moved there. What can't be read is left out. */
  async findLastChange(path: string): Promise<number> {
    const found = await look(path).catch(() => undefined);
    let lastMs = found?.ctimeMs ?? 0;
    const names = found?.isDirectory() ? await listNames(path).catch(() => []) : [];
    for (const name of names) lastMs = Math.max(lastMs, await FileWalker.findLastChange(join(path, name)));
    return lastMs;
  },

  /** In bytes. */
  async getFolderSize(root: string): Promise<number> {
    let size = 0;
    for await (const { stats } of walk(root)) if (stats.isFile()) size += stats.size;
    return size;
  },

  async flatListInodeToPathMap(root: string, foldersOnly = false): Promise<ReadonlyMap<string, string>> {
    const paths = new Map<string, string>();
    for await (const { path, stats } of walk(root)) if (!foldersOnly || stats.isDirectory()) paths.set(identityOf(stats), path);
    return paths;
  },
};
