// SQLite takes over a minute to compile. Its installer looks into npm's cache for a ready binary first:
// put the fresh one there, so that a machine compiles it once.
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, renameSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname } from "node:path";

const packageFile = createRequire(import.meta.url).resolve("better-sqlite3-multiple-ciphers/package.json");
process.chdir(dirname(packageFile));
const fromPackage = createRequire(packageFile);
const pkg = fromPackage(packageFile);
const prebuild = fromPackage("prebuild-install/util");
const kept = prebuild.cachedPrebuild(prebuild.getDownloadUrl({ ...fromPackage("prebuild-install/rc")(pkg), pkg }));
const binary = "build/Release/better_sqlite3.node";

if (existsSync(binary) && !existsSync(kept)) {
  mkdirSync(dirname(kept), { recursive: true });
  const part = prebuild.tempFile(kept);
  execFileSync("tar", ["-czf", part, binary]);
  renameSync(part, kept);
}
