/*
 * Sets up the file services of an account in two steps. `createFileLists` makes the builder, the
 * queue, the saver and the request; `createFileServices` takes that result as `lists` and puts the
 * manager, the fetcher and the rest on top. The lists therefore come first, and both calls need
 * the same sign-in, or rows and requests would belong to different accounts.
 */
import type { FileEvents } from "@/node/service/copies/FileEvents";
import { FileManager, type FileManagerParts } from "@/node/service/file/FileManager";
import { TopFileManager } from "@/node/service/file/TopFileManager";
import { FileInfoSaver, type FileInfoSaverParts } from "@/node/service/filelist/FileInfoSaver";
import { FileItemTaskQueue } from "@/node/service/filelist/FileItemTaskQueue";
import { FileListFetcher } from "@/node/service/filelist/FileListFetcher";
import { FileListRequest } from "@/node/service/filelist/FileListRequest";
import { FileLocalManager } from "@/node/service/filelist/FileLocalManager";
import { FolderPreload, type FolderPreloadParts } from "@/node/service/filelist/FolderPreload";
import { SharedFetches } from "@/node/service/filelist/SharedFetches";
import { FileItemBuilder } from "@/node/service/copies/FileItemBuilder";
import type { SentFiles } from "@/node/service/copies/SentFiles";
import type { SignIn } from "@/node/service/login/SignIn";
import type { PathBuilder } from "@/node/service/copies/PathBuilder";
import type { MissionManager } from "@/node/service/transfer/MissionManager";
import { waitingTimes, type WaitingTimes } from "@/node/lib/waitingTimes";

export type FileListParts = {
  readonly paths: PathBuilder;
  readonly sentFiles: SentFiles;
  readonly missions: FileInfoSaverParts["missions"] & Pick<MissionManager, "add" | "start" | "getMissions" | "del">;
  readonly fileEvents: FileEvents;
};

export type FileLists = ReturnType<typeof createFileLists>;

/** What keeps the rows of files as the server has them. */
export function createFileLists(signIn: SignIn, parts: FileListParts) {
  const builder = new FileItemBuilder(signIn, signIn.tables);
  const queues = new FileItemTaskQueue();
  // The saver gets the very builder and queue that are returned, so whoever takes them from the
  // result shares them with it.
  const saver = new FileInfoSaver(signIn, { ...parts, builder, queues });
  return { builder, queues, saver, request: new FileListRequest(signIn, saver) };
}

/**
 * `signIn` and `request` are left out because callers don't pass them here: one is the first
 * argument, the other comes from `lists`.
 */
type FileServiceParts = FileListParts &
  Omit<FileManagerParts, "signIn" | "request"> &
  Pick<FolderPreloadParts, "broadcast"> & { readonly lists: FileLists; readonly times?: WaitingTimes };

/** Lists of files, and what else pages ask of them. */
export function createFileServices(signIn: SignIn, { lists, times = waitingTimes, ...parts }: FileServiceParts) {
  const local = new FileLocalManager(signIn.tables.files);
  // Shared by the fetcher and its preload, so that a list one of them is waiting for can be joined
  // by the other.
  const fetches = new SharedFetches();
  const manager = new FileManager({ ...parts, ...lists, signIn });
  const fetcher = new FileListFetcher({
    ...lists,
    signIn,
    local,
    fetches,
    fileEvents: parts.fileEvents,
    preload: new FolderPreload({ ...lists, ...parts, signIn, fetches, times }),
    // The arrow keeps `manager` as the `this` of the call; the bare method would lose it.
    getAllParentSegments: (folderId) => manager.getAllParentSegments(folderId),
  });
  return {
    FileLocalManager: local,
    FileListFetcher: fetcher,
    FileManager: manager,
    TopFileManager: new TopFileManager(signIn, fetcher),
  };
}
