import { isFolder } from "@/node/service/disk/isFolder";

/** What can't be read is none. */
export async function getFolderPaths(paths: readonly string[]): Promise<readonly string[]> {
  const areFolders = await Promise.all(paths.map(isFolder));
  return paths.filter((_path, index) => areFolders[index]);
}
