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

type Waiting = { readonly done: (matches: FolderMatches) => void; readonly fail: (error: Error) => void };

/** The threads that watch and read the drive folder. */
export class DriveThreads {
  private readonly log = new Logger("NodeFsWatcher");
  private readonly waiting = new Map<number, Waiting>();
  private watcher?: Worker;
  private reader?: Worker;
  private count = 0;

  /** Completes when all of the tree is watched. */
  async watch(root: string, news: DriveNews): Promise<void> {
    await this.unwatch();
    const thread = this.begin();
    this.watcher = thread;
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

  match(folders: FoldersToMatch): Promise<FolderMatches> {
    this.reader ??= this.beginReader();
    const id = ++this.count;
    const { reader } = this;
    return new Promise((done, fail) => {
      this.waiting.set(id, { done, fail });
      reader.postMessage({ match: folders, id } satisfies DriveTask);
    });
  }

  async stop(): Promise<void> {
    await Promise.all([this.unwatch(), this.reader?.terminate()]);
  }

  private async unwatch(): Promise<void> {
    const { watcher } = this;
    this.watcher = undefined;
    await watcher?.terminate();
  }

  private beginReader(): Worker {
    const thread = this.begin();
    thread.on("message", (reply: DriveReply) => {
      if (!("matches" in reply)) return;
      this.waiting.get(reply.id)?.done(reply.matches);
      this.waiting.delete(reply.id);
    });
    thread.on("exit", () => {
      if (this.reader === thread) this.reader = undefined;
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
