/** The thread that watches the drive folder, and the one that reads it. A busy one would miss notices, so each does one thing. */
import { parentPort, type MessagePort } from "node:worker_threads";
import { FolderReading } from "@/node/service/sync/FolderReading";
import { FolderWatches, type ListedFolder, type Notice } from "@/node/service/sync/FolderWatches";
import { matchFolders, type CopiesToMatch, type FolderMatches, type FoldersToRead } from "@/node/service/sync/matchFolders";

export type DriveTask =
  | { readonly watch: string }
  /** The folder alone. It is told when its watch has begun. */
  | { readonly beginWith: string }
  /** The thread ends when it has told what was noticed until then. */
  | { readonly isLast: true }
  /** Folders are watched with all below them, and what lies in them is told to the thread that reads. */
  | { readonly list: readonly string[]; readonly to: MessagePort }
  /** Folders are read while the store is asked what is known of them. `from` tells what lies in them. */
  | { readonly id: number; readonly read: FoldersToRead; readonly from?: MessagePort }
  | { readonly id: number; readonly match: CopiesToMatch };
export type DriveReply =
  | { readonly isWatching: true }
  | { readonly notices: readonly Notice[]; readonly unwatched: readonly string[] }
  | { readonly matches: FolderMatches; readonly id: number };

/** Notices of a moment travel together. */
const gatherMs = 20;

let notices: Notice[] = [];
let unwatched: string[] = [];
let timer: NodeJS.Timeout | undefined;
const reply = (message: DriveReply): void => parentPort?.postMessage(message);

function tell(): void {
  timer = undefined;
  reply({ notices, unwatched });
  notices = [];
  unwatched = [];
}

function tellSoon(): void {
  timer ??= setTimeout(tell, gatherMs);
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

const foldersAtOnce = 100;

function list(folders: readonly string[], to: MessagePort): void {
  let listed: ListedFolder[] = [];
  for (const folder of folders) {
    for (const one of watches.list(folder)) {
      if (listed.push(one) < foldersAtOnce) continue;
      to.postMessage(listed);
      listed = [];
    }
  }
  to.postMessage(listed);
  to.postMessage("end");
}

/** Never completes when the other thread dies: then nobody waits for it any more. */
function readListed(from: MessagePort): Promise<FolderReading> {
  const reading = new FolderReading();
  return new Promise((done) => {
    from.on("message", (listed: readonly ListedFolder[] | "end") => {
      if (listed !== "end") for (const { path, names } of listed) reading.read(path, names);
      else {
        from.close();
        done(reading);
      }
    });
  });
}

type Reading = { readonly asked: FoldersToRead; readonly read: FolderReading | Promise<FolderReading> };
const readings = new Map<number, Reading>();

async function match(id: number, copies: CopiesToMatch): Promise<void> {
  const { asked, read } = readings.get(id)!;
  readings.delete(id);
  reply({ id, matches: matchFolders(await read, { ...asked, ...copies }) });
}

parentPort?.on("message", (task: DriveTask) => {
  if ("beginWith" in task) {
    watches.begin(task.beginWith);
    return reply({ isWatching: true });
  }
  if ("isLast" in task)
    return void setImmediate(() => {
      tell();
      process.exit();
    });
  if ("watch" in task) return watches.add(task.watch);
  if ("list" in task) return list(task.list, task.to);
  if ("match" in task) return void match(task.id, task.match);
  const { id, read: asked, from } = task;
  readings.set(id, { asked, read: from ? readListed(from) : new FolderReading().readAll(asked.folders, asked.isDeep) });
});
