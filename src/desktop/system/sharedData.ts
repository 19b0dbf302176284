import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";

/** Where desktops keep what all programs use, the user's own first. */
export function dataFolders(): readonly string[] {
  const { XDG_DATA_HOME: own, XDG_DATA_DIRS: shared } = process.env;
  return [own || join(homedir(), ".local", "share"), ...(shared || "/usr/local/share:/usr/share").split(":")];
}

/** By the system's table of file names: lines of "weight:type:pattern", the heaviest first. */
export async function mimeType(extension: string): Promise<string | undefined> {
  const table = await readFile("/usr/share/mime/globs2", "utf8").catch(() => "");
  const line = table.split("\n").find((entry) => entry.split(":")[2] === `*${extension.toLowerCase()}`);
  return line?.split(":")[1];
}

/** The type, and what such files are as well, the nearest first: a log is a text. But for XML, which browsers open. */
export async function typesAbove(type: string): Promise<readonly string[]> {
  const table = await readFile("/usr/share/mime/subclasses", "utf8").catch(() => "");
  const pairs = table.split("\n").map((line) => line.split(" "));
  const types = [type];
  for (const one of types)
    // which grows meanwhile
    for (const [below, above = ""] of pairs)
      if (below === one && above !== "application/xml" && !types.includes(above)) types.push(above);
  return types;
}
