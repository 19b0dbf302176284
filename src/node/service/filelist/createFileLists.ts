/*
 * Builds, for one signed-in account, the objects that store rows of files and list them, each
 * wired to those made before it. One saver serves the request and the fetcher, and one request
 * serves the places, the preload and the fetcher, so they work on the same state. The call also
 * registers listeners, so a second call for the same sign-in would add them again.
 */
import type { SseMessage } from "@/common/contract/sseMessages";
import type { EventCenter } from "@/node/lib/serviceEvents";
import { waitingTimes, type WaitingTimes } from "@/node/lib/waitingTimes";
import type { LocalFiles } from "@/node/service/copies/createLocalFiles";
import type { FileEvents } from "@/node/service/copies/FileEvents";
import { FileItemBuilder } from "@/node/service/copies/FileItemBuilder";
import { FileInfoSaver } from "@/node/service/filelist/FileInfoSaver";
import { FileItemTaskQueue } from "@/node/service/filelist/FileItemTaskQueue";
import { FileListFetcher } from "@/node/service/filelist/FileListFetcher";
import { FileListRequest } from "@/node/service/filelist/FileListRequest";
import { FileLocalManager } from "@/node/service/filelist/FileLocalManager";
import { FilePlaces } from "@/node/service/filelist/FilePlaces";
import { FolderPreload } from "@/node/service/filelist/FolderPreload";
import { ReturnedServer } from "@/node/service/filelist/ReturnedServer";
import { SharedFetches } from "@/node/service/filelist/SharedFetches";
import { tellChangedFolders } from "@/node/service/filelist/tellChangedFolders";
import type { SignIn } from "@/node/service/login/SignIn";

type Parts = Pick<LocalFiles, "disk" | "paths" | "privateFolder" | "sentFiles"> & {
  readonly events: Pick<EventCenter, "on">;
  readonly fileEvents: FileEvents;
  /** Tells the pages. */
  readonly broadcast: (message: SseMessage) => void;
  readonly times?: WaitingTimes;
};

export type FileLists = ReturnType<typeof createFileLists>;

/** What keeps the rows of files as the server has them, and lists them for the pages. */
export function createFileLists(signIn: SignIn, { times = waitingTimes, ...parts }: Parts) {
  const { files } = signIn.tables;
  const builder = new FileItemBuilder(signIn, signIn.tables);
  // The queue is not handed out, so nothing but this saver gets it from here.
  const saver = new FileInfoSaver(signIn, { ...parts, builder, queues: new FileItemTaskQueue() });
  const returned = new ReturnedServer(signIn, parts);
  // Each of the three events casts doubt through the same `returned` that the request below is
  // given.
  for (const name of ["ONLINE_CHANGE", "SERVER_BACK", "NOTICES_MISSED"] as const)
    signIn.onEnd(parts.events.on(name, () => returned.doubt()));
  const request = new FileListRequest(signIn, saver, returned);
  tellChangedFolders(signIn, parts);
  const places = new FilePlaces(files, parts.paths, request);
  const local = new FileLocalManager(files);
  // Joining works per instance: with one each, the preload and the fetcher could ask for the same
  // folder at the same time.
  const fetches = new SharedFetches();
  // `times` was taken out of `parts` to get its default, so the spread lacks it and it is passed
  // by name.
  const preload = new FolderPreload({ ...parts, signIn, request, fetches, times });
  const fetcher = new FileListFetcher({ ...parts, signIn, builder, saver, request, places, local, fetches, preload });
  return { builder, saver, request, places, services: { FileLocalManager: local, FileListFetcher: fetcher } };
}
