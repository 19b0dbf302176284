import { lstatSync, readdirSync, watch, type FSWatcher, type Stats } from "node:fs";
import { dirname, join, sep } from "node:path";
import { identityOf } from "@/node/service/disk/Stats";

export type Notice = { readonly path: string; readonly isChange: boolean };
type WatchNews = {
  readonly noticed: (notice: Notice) => void;
  /** Changes in the folder go unnoticed: the system has no more watches, or the folder is closed to the member. */
  readonly unwatched: (folder: string) => void;
};

/** Without names the folder could not be read. */
export type ListedFolder = { readonly path: string; readonly names?: readonly string[] };

type Watch = { readonly watcher: FSWatcher; readonly identity: string };

/** On Linux a recursive watch takes one for each file, and loses those that a new file replaces. */
const isRecursive = process.platform !== "linux";

/** Says where in a folder tree something has happened. Only a hint: notices get lost, and come in any order. */
export class FolderWatches {
  private readonly watches = new Map<string, Watch>();
  /** By the folder that they lie in: thousands go at once, and a thread that looks for each among all misses what happens meanwhile. */
  private readonly inside = new Map<string, Set<string>>();

  constructor(private readonly news: WatchNews) {}

  /** Folders are read once their watches have begun, and what is in them is told of: it may have come just before. */
  add(root: string): void {
    const waiting = [root];
    for (let folder = waiting.pop(); folder !== undefined; folder = waiting.pop()) {
      if (!this.begin(folder)) continue;
      const isWatched = this.watches.has(folder); // or else it would be told of again and again
      for (const entry of readEntries(folder) ?? []) {
        if (isWatched) this.news.noticed({ path: join(folder, entry.name), isChange: false });
        if (entry.isDirectory()) waiting.push(join(folder, entry.name));
      }
    }
  }

  /** Every folder of a tree, also those that are watched already, each before those in it. */
  *list(root: string): Generator<ListedFolder> {
    const waiting = [root];
    for (let path = waiting.pop(); path !== undefined; path = waiting.pop()) {
      this.begin(path);
      const entries = readEntries(path);
      yield { path, names: entries?.map(({ name }) => name) };
      for (const entry of entries ?? []) if (entry.isDirectory()) waiting.push(path + sep + entry.name);
    }
  }

  close(): void {
    for (const { watcher } of this.watches.values()) watcher.close();
    this.watches.clear();
    this.inside.clear();
  }

  /** The folder alone. False when it is watched already, or is none. */
  begin(folder: string): boolean {
    if (isRecursive && [...this.watches.keys()].some((watched) => folder.startsWith(watched + sep))) return false;
    const stats = this.look(folder);
    if (!stats?.isDirectory()) return false;
    const known = this.watches.get(folder);
    const identity = identityOf(stats);
    if (known?.identity === identity) return false;
    if (known) this.drop(folder);
    const parent = dirname(folder);
    const siblings = this.inside.get(parent);
    if (siblings) siblings.add(folder);
    else this.inside.set(parent, new Set([folder]));
    this.watch(folder, identity);
    return true;
  }

  private watch(folder: string, identity: string): void {
    try {
      const watcher = watch(folder, { recursive: isRecursive }, (kind, name) => this.handle(folder, kind, name));
      watcher.on("error", () => {
        this.drop(folder);
        this.news.unwatched(folder);
      });
      this.watches.set(folder, { watcher, identity });
    } catch {
      this.news.unwatched(folder);
    }
  }

  private handle(folder: string, kind: string, name: string | null): void {
    const path = name === null ? folder : join(folder, name);
    this.news.noticed({ path, isChange: kind === "change" });
    if (kind === "change" || isRecursive || name === null) return;
    if (this.look(path)?.isDirectory()) this.add(path);
    else if (this.watches.has(path)) this.drop(path);
  }

  private look(path: string): Stats | undefined {
    try {
      return lstatSync(path, { throwIfNoEntry: false });
    } catch {
      this.news.unwatched(path);
      return undefined;
    }
  }

  /** With those below it: they would go on under names that are no longer theirs. */
  private drop(folder: string): void {
    for (const path of this.inside.get(folder) ?? []) this.drop(path);
    this.inside.delete(folder);
    this.inside.get(dirname(folder))?.delete(folder);
    this.watches.get(folder)?.watcher.close();
    this.watches.delete(folder);
  }
}

function readEntries(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return undefined;
  }
}
