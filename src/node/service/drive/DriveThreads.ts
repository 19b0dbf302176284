/*
 * Runs one worker that watches the drive folder and another that only reads it, and turns their
 * messages into callbacks and promises. Requests to either wait in one map under a number that the
 * reply carries back. When a thread exits, whatever still waits for it is rejected, so no caller
 * is left hanging. A watching thread counts as current only while the field holds it, and stopping
 * or replacing it clears the field first.
 */
import { fileURLToPath } from "node:url";
import { Worker } from "node:worker_threads";
import { entryFile } from "@/common/entryFile";
import { Logger } from "@/common/logsink";
import type { DriveReply, DriveTask } from "@/node/service/drive/driveWorker";
import type { Notice } from "@/node/service/drive/FolderWatches";
import type { FolderMatches, FoldersToMatch } from "@/node/service/drive/matchFolders";

export type DriveNews = {
  readonly noticed: (notices: readonly Notice[]) => void;
  readonly unwatched: (folders: readonly string[]) => void;
  /** From now on nothing is noticed. */
  readonly lost: () => void;
};

type Waiting = {
  readonly thread: Worker;
  readonly done: (matches: FolderMatches) => void;
  readonly fail: (error: Error) => void;
};

/** The threads that watch and read the drive folder. */
export class DriveThreads {
  private readonly log = new Logger("NodeFsWatcher");
  private readonly waiting = new Map<number, Waiting>();
  private watcher?: Worker;
  private reader?: Worker;
  private count = 0;

  /** False also when the thread that did it has died. */
  get isWatching(): boolean {
    return this.watcher !== undefined;
  }

  /** Begins with the folder itself. Those below it follow with `matchAndWatch`. */
  async watch(root: string, news: DriveNews): Promise<void> {
    await this.unwatch();
    const thread = this.begin();
    this.watcher = thread;
    thread.on("message", (reply: DriveReply) => {
      // Replies to matches arrive here too and are passed over, as `begin` settles them. So is
      // anything from a thread that has been replaced.
      if (this.watcher !== thread || !("notices" in reply)) return;
      if (reply.notices.length > 0) news.noticed(reply.notices);
      if (reply.unwatched.length > 0) news.unwatched(reply.unwatched);
    });
    thread.on("exit", () => {
      // After `unwatch` the field no longer holds this thread, so a wanted end is not told as a
      // loss.
      if (this.watcher !== thread) return;
      this.watcher = undefined;
      news.lost();
    });
    thread.postMessage({ watch: root, isFirst: true } satisfies DriveTask);
  }

  /** Folders with all below them. What still can't be watched is told of again. */
  watchBelow(folders: readonly string[]): void {
    for (const folder of folders) this.watcher?.postMessage({ watch: folder } satisfies DriveTask);
  }

  match(asked: FoldersToMatch): Promise<FolderMatches> {
    // The reader starts with the first match, serves the later ones, and is started anew after it
    // has exited.
    if (!this.reader) {
      const thread = this.begin();
      this.reader = thread;
      thread.on("exit", () => {
        if (this.reader === thread) this.reader = undefined;
      });
    }
    return this.ask(this.reader, asked);
  }

  /** Each folder is watched before it is read, so that nothing falls in between, and nothing has to be read twice. */
  matchAndWatch(asked: FoldersToMatch): Promise<FolderMatches> {
    return this.ask(this.watcher, asked);
  }

  private ask(thread: Worker | undefined, match: FoldersToMatch): Promise<FolderMatches> {
    // Both threads share the count, so their requests never get the same key in the map.
    const id = ++this.count;
    return new Promise((done, fail) => {
      if (!thread) return fail(new Error("the drive folder is not watched any more"));
      this.waiting.set(id, { thread, done, fail });
      thread.postMessage({ match, id } satisfies DriveTask);
    });
  }

  async stop(): Promise<void> {
    await Promise.all([this.unwatch(), this.reader?.terminate()]);
  }

  private async unwatch(): Promise<void> {
    const { watcher } = this;
    // Cleared before the thread ends, for its exit listener would otherwise call `lost`.
    this.watcher = undefined;
    await watcher?.terminate();
  }

  private begin(): Worker {
    const thread = new Worker(fileURLToPath(entryFile("driveWorker")));
    thread.unref();
    thread.on("error", (error) => this.log.error("watcher error happends, and close it silently ", error));
    thread.on("message", (reply: DriveReply) => {
      if (!("matches" in reply)) return;
      this.waiting.get(reply.id)?.done(reply.matches);
      this.waiting.delete(reply.id);
    });
    thread.on("exit", () => {
      // The map holds requests to both threads, and only those of the ended one may fail.
      for (const [id, asked] of this.waiting) {
        if (asked.thread !== thread) continue;
        this.waiting.delete(id);
        asked.fail(new Error("the drive folder can't be read"));
      }
    });
    return thread;
  }
}
