/** The thread that watches the drive folder, and those that read it. A busy one would miss notices, so each does one thing. */
import { parentPort } from "node:worker_threads";
import { FolderWatches, type Notice } from "@/node/service/drive/FolderWatches";
import {
  matchFolders,
  readFolders,
  type FolderMatches,
  type FoldersToRead,
  type KnownCopies,
} from "@/node/service/drive/matchFolders";

export type DriveTask =
  | { readonly watch: string }
  /** Folders are read while the store is asked what is known of them. */
  | { readonly read: FoldersToRead }
  | { readonly match: KnownCopies; readonly id: number };
export type DriveReply =
  | { readonly watched: string }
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

const nothing = readFolders({ folders: [], isDeep: false });
let read = nothing;

parentPort?.on("message", (task: DriveTask) => {
  if ("read" in task) return void (read = readFolders(task.read));
  if ("match" in task) {
    reply({ matches: matchFolders(read, task.match), id: task.id });
    read = nothing; // of 100,000 files it is a lot
    return;
  }
  watches.add(task.watch);
  reply({ watched: task.watch });
});
