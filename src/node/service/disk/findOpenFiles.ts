import { constants } from "node:fs";
import { readdir, readFile, readlink, realpath } from "node:fs/promises";
import { join, relative, sep } from "node:path";

/** What programs have open or mapped below a folder, by the places there. Undefined where the system doesn't tell. */
export async function findOpenFiles(folder: string): Promise<ReadonlySet<string> | undefined> {
  const open = await listOpenFiles(folder);
  return open && new Set(open.keys());
}

/** The same, and whether any of the programs can write to them. */
export async function listOpenFiles(folder: string): Promise<ReadonlyMap<string, boolean> | undefined> {
  if (process.platform !== "linux") return undefined;
  const top = (await realpath(folder)) + sep;
  const open = new Map<string, boolean>();
  const note = (text: string, isWritable: boolean): void => {
    const at = text.indexOf(top);
    const place = at < 0 ? "" : relative(top, text.slice(at));
    if (place !== "") open.set(place, isWritable || open.get(place) === true);
  };
  for (const pid of await readdir("/proc")) {
    if (!/^\d+$/.test(pid)) continue;
    const handles = join("/proc", pid, "fd");
    // It may have ended meanwhile, or be another user's: then it has no business here.
    const names = await readdir(handles).catch((): string[] => []);
    const links = await Promise.all(names.map((name) => readlink(join(handles, name)).catch(() => "")));
    for (const [at, link] of links.entries())
      if (link.startsWith(top)) note(link, await isWritable(join("/proc", pid, "fdinfo", names[at]!)));
    const mapped = names.length > 0 ? await readFile(join("/proc", pid, "maps"), "utf8").catch(() => "") : "";
    if (mapped.includes(top)) for (const line of mapped.split("\n")) note(line, / .w.s /.test(line));
  }
  return open;
}

/** By the flags with which it was opened. */
async function isWritable(handleInfo: string): Promise<boolean> {
  const info = await readFile(handleInfo, "utf8").catch(() => "");
  const flags = Number.parseInt(/^flags:\s*([0-7]+)/m.exec(info)?.[1] ?? "0", 8);
  return (flags & (constants.O_WRONLY | constants.O_RDWR)) !== 0;
}
