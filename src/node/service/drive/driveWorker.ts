/** The thread that watches the drive folder, and those that read it. A busy one would miss notices, so each does one thing. */
import { parentPort } from "node:worker_threads";
import { FolderWatches, type Notice } from "@/node/service/drive/FolderWatches";
import { matchFolders, type FolderMatches, type FoldersToMatch } from "@/node/service/drive/matchFolders";

export type DriveTask =
  /** Of the first folder that is watched those below it are watched as they are matched. */
  { readonly watch: string; readonly isFirst?: boolean } | { readonly match: FoldersToMatch; readonly id: number };
export type DriveReply =
  | { readonly notices: readonly Notice[]; readonly unwatched: readonly string[] }
  | { readonly matches: FolderMatches; readonly id: number };

/** Notices of a moment travel together. */
const gatherMs = 20;

let notices: Notice[] = [];
let unwatched: string[] = [];
let timer: NodeJS.Timeout | undefined;
const reply = (message: DriveReply): void => parentPort?.postMessage(message);

function tellSoon(): void {
  timer ??= setTimeout(() => {
    timer = undefined;
    reply({ notices, unwatched });
    notices = [];
    unwatched = [];
  }, gatherMs);
}

const watches = new FolderWatches({
  noticed(notice) {
    notices.push(notice);
    tellSoon();
  },
  unwatched(folder) {
    unwatched.push(folder);
    tellSoon();
  },
});

let isWatching = false;

parentPort?.on("message", (task: DriveTask) => {
  if ("match" in task) {
    const matches = matchFolders(task.match, isWatching ? watches : undefined);
    return reply({ matches, id: task.id });
  }
  isWatching = true;
  if (task.isFirst) watches.begin(task.watch);
  else watches.add(task.watch);
});
