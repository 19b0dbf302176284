import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { expect, test } from "vitest";

const source = fileURLToPath(new URL(".", import.meta.url));

/** The room of a module: the folder that it is in, or the file itself where it stands beside the folders. */
const roomOf = (path: string): string => path.split("/")[0]!.replace(/\.ts$/, "") || "index";

/** For each room, those that it needs, if only for a type, with one of the modules that do. */
function readNeeds(tree: string): Map<string, Map<string, string>> {
  const needs = new Map<string, Map<string, string>>();
  for (const path of readdirSync(join(source, tree), { recursive: true, encoding: "utf8" })) {
    if (!/\.(?:ts|vue)$/.test(path) || /\.(?:test|fixture)\.ts$/.test(path)) continue;
    const room = roomOf(path);
    const needed = needs.get(room) ?? new Map<string, string>();
    needs.set(room, needed);
    for (const [, address = ""] of readFileSync(join(source, tree, path), "utf8").matchAll(
      /(?:from |import |import\()"@\/(.+?)"/g,
    )) {
      if (address !== tree && !address.startsWith(`${tree}/`)) continue;
      const other = roomOf(address.slice(tree.length + 1));
      if (other !== room) needed.set(other, path);
    }
  }
  return needs;
}

/** The shortest way from a room back to itself. */
function findCircle(needs: ReadonlyMap<string, ReadonlyMap<string, string>>): readonly string[] {
  const circles: string[][] = [];
  for (const start of needs.keys()) {
    const ways = new Map<string, string[]>([[start, []]]);
    for (const [room, way] of ways) {
      for (const [other, path] of needs.get(room) ?? []) {
        const next = [...way, `${path} needs ${other}`];
        if (other === start) circles.push(next);
        else if (!ways.has(other)) ways.set(other, next);
      }
    }
  }
  return circles.sort((one, other) => one.length - other.length)[0] ?? [];
}

// Ask downwards, tell upwards. A new room finds its place by what it imports.
test.each(["node/service", "main", "renderer", "renderer/files", "renderer/pages/blackboard"])(
  "the rooms of src/%s stand on one another, and never in a circle",
  (tree) => {
    expect(findCircle(readNeeds(tree))).toEqual([]);
  },
);
