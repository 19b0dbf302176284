import { fileURLToPath } from "node:url";
import { setTimeout as delay } from "node:timers/promises";
import { MessageChannel, Worker, type MessagePort } from "node:worker_threads";
import { entryFile } from "@/common/entryFile";
import { Logger } from "@/common/logsink";
import type { DriveReply, DriveTask } from "@/node/service/sync/driveWorker";
import type { Notice } from "@/node/service/sync/FolderWatches";
import type { CopiesToMatch, FolderMatches, FoldersToRead } from "@/node/service/sync/matchFolders";

type DriveNews = {
  readonly noticed: (notices: readonly Notice[]) => void;
  readonly unwatched: (folders: readonly string[]) => void;
  /** From now on nothing is noticed. */
  readonly lost: () => void;
};

type FoldersToMatch = FoldersToRead &
  Omit<CopiesToMatch, "known"> & {
    /** Called while the folders are read. */
    readonly getKnown: () => Promise<CopiesToMatch["known"]>;
  };

type Waiting = {
  readonly threads: ReadonlyArray<Worker | undefined>;
  readonly done: (matches: FolderMatches) => void;
  readonly fail: (error: Error) => void;
};

/** A disk that does not answer, or a large folder that is being listed, holds the thread up for longer. */
const longestEndMs = 1_000;

/** The threads that watch and read the drive folder. */
export class DriveThreads {
  private readonly log = new Logger("DriveThreads");
  private readonly waiting = new Map<number, Waiting>();
  private watcher?: Worker;
  private reader?: Worker;
  private count = 0;

  /** False also when the thread that did it has died. */
  get isWatching(): boolean {
    return this.watcher !== undefined;
  }

  /** Completes when the folder itself is watched: whatever is made in it from then on is noticed. Those below follow with `matchAndWatch`. */
  async watch(root: string, news: DriveNews): Promise<void> {
    await this.unwatch();
    const thread = this.begin();
    this.watcher = thread;
    thread.on("message", (reply: DriveReply) => {
      if (!("notices" in reply)) return;
      if (reply.notices.length > 0) news.noticed(reply.notices);
      if (reply.unwatched.length > 0) news.unwatched(reply.unwatched);
    });
    thread.on("exit", () => {
      if (this.watcher !== thread) return;
      this.watcher = undefined;
      news.lost();
    });
    const begun = new Promise<void>((done, fail) => {
      thread.once("message", () => done()); // there is nothing else to tell before
      thread.once("exit", () => fail(new Error("the drive folder can't be watched")));
    });
    thread.postMessage({ beginWith: root } satisfies DriveTask);
    await begun;
  }

  /** Folders with all below them. What still can't be watched is told of again. */
  watchBelow(folders: readonly string[]): void {
    for (const folder of folders) this.watcher?.postMessage({ watch: folder } satisfies DriveTask);
  }

  /** One thread watches the folders and tells the other one what lies in them: nothing falls in between, and nothing is read twice. */
  async matchAndWatch(asked: FoldersToMatch): Promise<FolderMatches> {
    if (!this.watcher) throw new Error("the drive folder is not watched any more");
    const { port1: from, port2: to } = new MessageChannel();
    this.watcher.postMessage({ list: asked.folders, to } satisfies DriveTask, [to]);
    return this.match(asked, from);
  }

  async match({ folders, isDeep, getKnown, ...asked }: FoldersToMatch, from?: MessagePort): Promise<FolderMatches> {
    const id = ++this.count;
    const thread = this.openReader();
    thread.postMessage({ id, read: { folders, isDeep }, from } satisfies DriveTask, from ? [from] : []);
    const matching = new Promise<FolderMatches>((done, fail) => {
      this.waiting.set(id, { threads: from ? [thread, this.watcher] : [thread], done, fail });
    });
    const tell = async (): Promise<void> => {
      const match = { ...asked, known: await getKnown() };
      thread.postMessage({ id, match } satisfies DriveTask);
    };
    return (await Promise.all([matching, tell()]))[0];
  }

  private openReader(): Worker {
    if (this.reader) return this.reader;
    const thread = this.begin();
    this.reader = thread;
    thread.on("exit", () => {
      if (this.reader === thread) this.reader = undefined;
    });
    return thread;
  }

  async stop(): Promise<void> {
    await Promise.all([this.unwatch(), this.reader?.terminate()]);
  }

  /** What has been noticed until now is still told: nothing else shows a save that has kept size and time. */
  private async unwatch(): Promise<void> {
    const { watcher } = this;
    if (!watcher) return;
    this.watcher = undefined;
    watcher.postMessage({ isLast: true } satisfies DriveTask);
    const ended = new AbortController();
    watcher.once("exit", () => ended.abort());
    await delay(longestEndMs, undefined, ended).catch(() => {});
    await watcher.terminate();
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
      for (const [id, asked] of this.waiting) {
        if (!asked.threads.includes(thread)) continue;
        this.waiting.delete(id);
        asked.fail(new Error("the drive folder can't be read"));
      }
    });
    return thread;
  }
}
