// For the `--import` of a process: it and its threads find a disk below ".../drive/" that takes names for the same which differ in letter
// case alone, and gives them back as they were made.
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { basename, dirname, join } from "node:path";
import { findSpelled } from "./findSpelled.mjs";

const resolve = (path) => (typeof path === "string" && path.includes("/drive/") ? findSpelled(path) : path);

function fold(owner, suffix) {
  for (const name of [
    "access",
    "chmod",
    "exists",
    "lstat",
    "mkdir",
    "open",
    "opendir",
    "readFile",
    "readdir",
    "realpath",
    "rm",
    "rmdir",
    "stat",
    "truncate",
    "unlink",
    "utimes",
    "writeFile",
  ]) {
    const real = owner[name + suffix];
    if (real) owner[name + suffix] = Object.assign((path, ...more) => real.call(owner, resolve(path), ...more), real);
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
