import { readdir, readFile, readlink, realpath } from "node:fs/promises";
import { join, relative, sep } from "node:path";

/** What programs have open or mapped below a folder, by the places there. Undefined where the system doesn't tell. */
export async function findOpenFiles(folder: string): Promise<ReadonlySet<string> | undefined> {
  if (process.platform !== "linux") return undefined;
  const top = (await realpath(folder)) + sep;
  const open = new Set<string>();
  for (const pid of await readdir("/proc")) {
    if (!/^\d+$/.test(pid)) continue;
    const handles = join("/proc", pid, "fd");
    // It may have ended meanwhile, or be another user's: then it has no business here.
    const names = await readdir(handles).catch((): string[] => []);
    const links = await Promise.all(names.map((name) => readlink(join(handles, name)).catch(() => "")));
    const mapped = names.length > 0 ? await readFile(join("/proc", pid, "maps"), "utf8").catch(() => "") : "";
    for (const text of [...links, ...mapped.split("\n")]) {
      const at = text.indexOf(top);
      if (at >= 0) open.add(relative(top, text.slice(at)));
    }
  }
  return open;
}
