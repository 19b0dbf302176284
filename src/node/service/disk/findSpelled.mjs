import fs from "node:fs";
import { basename, dirname, join } from "node:path";

const { readdirSync, lstatSync } = fs; // as they are before anybody lets them fold names
const isThere = (path) => lstatSync(path, { throwIfNoEntry: false }) !== undefined;

/** The path under the names that were given first, as a disk finds it that takes no account of letter case. */
export function findSpelled(path) {
  if (isThere(path) || dirname(path) === path) return path;
  const folder = findSpelled(dirname(path));
  const wanted = basename(path).toLowerCase();
  const names = isThere(folder) && lstatSync(folder).isDirectory() ? readdirSync(folder) : [];
  return join(folder, names.find((name) => name.toLowerCase() === wanted) ?? basename(path));
}
