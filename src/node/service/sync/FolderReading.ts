import { lstatSync, readdirSync, type Stats } from "node:fs";
import { sep } from "node:path";
import type { FileState } from "@/node/service/disk/Stats";

/** Numbers in one list: records of 100,000 files would take longer to keep than the disk takes to be read. */
type ReadFolder = { readonly path: string; readonly names: readonly string[]; readonly numbers: readonly number[] };

const kinds = ["folder", "file", "other", "missing"] as const;
type Kind = (typeof kinds)[number];

export type ReadEntry = Pick<FileState, "size" | "mtimeMs"> & {
  readonly name: string;
  /** Links and the like are neither files nor folders. */
  readonly kind: Kind;
  readonly ino: number;
  readonly birthtimeMs: number;
};

/** What lies in folders. The calls wait for the disk, which takes a fraction of the time: a thread of its own makes them. */
export class FolderReading {
  /** Each before those in it. */
  readonly folders: ReadFolder[] = [];
  /** They are there and can't be read: nobody knows what has become of what was in them. */
  readonly closed = new Set<string>();

  /** Gives the folders in it. */
  read(path: string, listed?: readonly string[]): readonly string[] {
    const names = listed ?? this.tryTo(() => readdirSync(path), path) ?? [];
    const numbers: number[] = [];
    const inside: string[] = [];
    for (const name of names) {
      const place = path + sep + name;
      const stats = this.look(place);
      const kind = kindOf(stats);
      numbers.push(kinds.indexOf(kind), stats?.size ?? 0, stats?.mtimeMs ?? 0, stats?.ino ?? 0, stats?.birthtimeMs ?? 0);
      if (kind === "folder") inside.push(place);
    }
    this.folders.push({ path, names, numbers });
    return inside;
  }

  readAll(paths: readonly string[], isDeep: boolean): this {
    const waiting = [...paths];
    for (let path = waiting.pop(); path !== undefined; path = waiting.pop()) {
      const inside = this.read(path);
      if (isDeep) for (const one of inside) waiting.push(one);
    }
    return this;
  }

  /** What is there by now. */
  findKind(path: string): Kind {
    return kindOf(this.look(path));
  }

  private look(path: string): Stats | undefined {
    return this.tryTo(() => lstatSync(path, { throwIfNoEntry: false }), path);
  }

  /** Undefined when there is nothing, or when it is closed to the member. */
  private tryTo<Found>(read: () => Found, path: string): Found | undefined {
    try {
      return read();
    } catch (error) {
      if (!["ENOENT", "ENOTDIR"].includes((error as NodeJS.ErrnoException).code ?? "")) this.closed.add(path);
      return undefined;
    }
  }
}

function kindOf(stats: Stats | undefined): Kind {
  if (!stats) return "missing";
  if (stats.isDirectory()) return "folder";
  return stats.isFile() ? "file" : "other";
}

export function* entriesOf({ names, numbers }: ReadFolder): Generator<ReadEntry> {
  let at = 0;
  for (const name of names) {
    const [kind = 0, size = 0, mtimeMs = 0, ino = 0, birthtimeMs = 0] = numbers.slice(at, (at += 5));
    yield { name, kind: kinds[kind]!, size, mtimeMs, ino, birthtimeMs };
  }
}
