import { stat } from "node:fs/promises";

/** What can't be read is none. */
export async function getFolderPaths(paths: readonly string[]): Promise<readonly string[]> {
  const areFolders = await Promise.all(
    paths.map((path) =>
      stat(path).then(
        (entry) => entry.isDirectory(),
        () => false,
      ),
    ),
  );
  return paths.filter((_path, index) => areFolders[index]);
}
