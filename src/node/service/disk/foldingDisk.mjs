// For the `--import` of a process: it and its threads find a disk below ".../drive/" that takes names for the same which differ in letter
// case alone, and gives them back as they were made.
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { basename, dirname, join } from "node:path";

const { readdirSync, lstatSync } = fs;
const isThere = (path) => lstatSync(path, { throwIfNoEntry: false }) !== undefined;

/** The path under the names that were given first. */
function find(path) {
  if (isThere(path) || dirname(path) === path) return path;
  const folder = find(dirname(path));
  const wanted = basename(path).toLowerCase();
  const names = isThere(folder) && lstatSync(folder).isDirectory() ? readdirSync(folder) : [];
  return join(folder, names.find((name) => name.toLowerCase() === wanted) ?? basename(path));
}

const resolve = (path) => (typeof path === "string" && path.includes("/drive/") ? find(path) : path);

function fold(owner, suffix) {
  for (const name of [
    "access",
    "exists",
    "lstat",
    "mkdir",
    "open",
    "readFile",
    "readdir",
    "rm",
    "rmdir",
    "stat",
    "unlink",
    "writeFile",
  ]) {
    const real = owner[name + suffix];
    if (real) owner[name + suffix] = (path, ...more) => real.call(owner, resolve(path), ...more);
  }
  for (const name of ["copyFile", "link", "rename"]) {
    const real = owner[name + suffix];
    owner[name + suffix] = (from, to, ...more) => {
      const [source, target] = [resolve(from), resolve(to)];
      // Only a rename gives an entry another spelling.
      const isSpelling = name === "rename" && source === target;
      return real.call(owner, source, isSpelling ? join(dirname(target), basename(to)) : target, ...more);
    };
  }
}

fold(fs, "Sync");
fold(fs.promises, "");
syncBuiltinESMExports();
