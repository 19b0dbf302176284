import { readFileSync } from "node:fs";
import { SourceMap } from "node:module";
import { fileURLToPath } from "node:url";

const builtPlace = /(file:\/\/[^\s()]+\.js):(\d+):(\d+)/;

/**
 * Lets stack traces name the lines that somebody has written. Node's own switch for it reads every map while the program starts,
 * long before anything fails.
 */
export function mapStacks(): void {
  const maps = new Map<string, SourceMap | undefined>();
  const written = (built: string, file: string, line: string, column: string): string => {
    if (!maps.has(file)) maps.set(file, readMap(file));
    const entry = maps.get(file)?.findEntry(Number(line) - 1, Number(column) - 1);
    if (!entry || !("originalSource" in entry)) return built;
    return `${fileURLToPath(new URL(entry.originalSource, file))}:${entry.originalLine + 1}:${entry.originalColumn + 1}`;
  };
  Error.prepareStackTrace = (error, frames) => {
    const places = frames.map(String).map((place) => `    at ${place.replace(builtPlace, written)}`);
    return [Error.prototype.toString.call(error), ...places].join("\n");
  };
}

function readMap(file: string): SourceMap | undefined {
  try {
    return new SourceMap(JSON.parse(readFileSync(fileURLToPath(`${file}.map`), "utf8")));
  } catch {
    return undefined; // of a library, or not installed
  }
}
