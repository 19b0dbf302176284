import { fileURLToPath } from "node:url";
import { Worker } from "node:worker_threads";
import { entryFile } from "@/common/entryFile";
import { Logger } from "@/common/logsink";
import type { DriveReply, DriveTask } from "@/node/service/drive/driveWorker";
import type { Notice } from "@/node/service/drive/FolderWatches";
import { chooseHalf, type FolderMatches, type FoldersToRead, type KnownCopies } from "@/node/service/drive/matchFolders";

export type DriveNews = {
  readonly noticed: (notices: readonly Notice[]) => void;
  readonly unwatched: (folders: readonly string[]) => void;
  /** From now on nothing is noticed. */
  readonly lost: () => void;
};

export type FoldersToMatch = Omit<FoldersToRead, "except"> &
  Omit<KnownCopies, "known"> & {
    /** Asked while the folders are read. */
    readonly getKnown: () => Promise<KnownCopies["known"]>;
  };

type Waiting = { readonly done: (matches: FolderMatches) => void; readonly fail: (error: Error) => void };

/** The threads that watch and read the drive folder. */
export class DriveThreads {
  private readonly log = new Logger("NodeFsWatcher");
  private readonly waiting = new Map<number, Waiting>();
  private watcher?: Worker;
  private readonly readers: Array<Worker | undefined> = [];
  private count = 0;

  /** Completes when all of the tree is watched. */
  async watch(root: string, news: DriveNews): Promise<void> {
    await this.unwatch();
    const thread = this.begin();
    this.watcher = thread;
    this.openReader(0); // a thread takes a while to begin
    this.openReader(1);
    await new Promise<void>((done, fail) => {
      thread.on("message", (reply: DriveReply) => {
        if (this.watcher !== thread) return;
        if ("watched" in reply) done();
        if (!("notices" in reply)) return;
        if (reply.notices.length > 0) news.noticed(reply.notices);
        if (reply.unwatched.length > 0) news.unwatched(reply.unwatched);
      });
      thread.on("error", fail);
      thread.on("exit", () => {
        fail(new Error("the drive folder is not watched any more"));
        if (this.watcher !== thread) return;
        this.watcher = undefined;
        news.lost();
      });
      thread.postMessage({ watch: root } satisfies DriveTask);
    });
  }

  /** Folders that could not be watched, with those below them. Others are told of again. */
  watchAgain(folders: readonly string[]): void {
    for (const folder of folders) this.watcher?.postMessage({ watch: folder } satisfies DriveTask);
  }

  /** One after the other. Two threads share what is below the space's folder. */
  async match({ top, folders, isDeep, getKnown, suspects }: FoldersToMatch): Promise<FolderMatches> {
    const half = isDeep && folders.includes(top) ? await chooseHalf(top) : [];
    const parts: FoldersToRead[] = [{ folders, isDeep, except: half }];
    if (half.length > 0) parts.push({ folders: half, isDeep });
    const readers = parts.map((part, at) => {
      const reader = this.openReader(at);
      reader.postMessage({ read: part } satisfies DriveTask);
      return reader;
    });
    const copies = { top, known: await getKnown(), suspects };
    const matches = await Promise.all(readers.map((reader) => this.ask(reader, copies)));
    return {
      fresh: matches.flatMap(({ fresh }) => fresh),
      changed: matches.flatMap(({ changed }) => changed),
      gone: matches.flatMap(({ gone }) => gone),
    };
  }

  private ask(reader: Worker, match: KnownCopies): Promise<FolderMatches> {
    const id = ++this.count;
    return new Promise((done, fail) => {
      if (!this.readers.includes(reader)) return fail(new Error("the drive folder can't be read"));
      this.waiting.set(id, { done, fail });
      reader.postMessage({ match, id } satisfies DriveTask);
    });
  }

  async stop(): Promise<void> {
    await Promise.all([this.unwatch(), ...this.readers.map((reader) => reader?.terminate())]);
  }

  private async unwatch(): Promise<void> {
    const { watcher } = this;
    this.watcher = undefined;
    await watcher?.terminate();
  }

  private openReader(at: number): Worker {
    return (this.readers[at] ??= this.beginReader(at));
  }

  private beginReader(at: number): Worker {
    const thread = this.begin();
    thread.on("message", (reply: DriveReply) => {
      if (!("matches" in reply)) return;
      this.waiting.get(reply.id)?.done(reply.matches);
      this.waiting.delete(reply.id);
    });
    thread.on("exit", () => {
      if (this.readers[at] === thread) this.readers[at] = undefined;
      for (const { fail } of this.waiting.values()) fail(new Error("the drive folder can't be read"));
      this.waiting.clear();
    });
    return thread;
  }

  private begin(): Worker {
    const thread = new Worker(fileURLToPath(entryFile("driveWorker")));
    thread.unref();
    thread.on("error", (error) => this.log.error("watcher error happends, and close it silently ", error));
    return thread;
  }
}
