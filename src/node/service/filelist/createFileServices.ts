import { FileInfoSaver } from "@/node/service/filelist/FileInfoSaver";
import { FileItemTaskQueue } from "@/node/service/filelist/FileItemTaskQueue";
import { FileListFetcher } from "@/node/service/filelist/FileListFetcher";
import { FileListRequest } from "@/node/service/filelist/FileListRequest";
import { FileLocalManager } from "@/node/service/filelist/FileLocalManager";
import { ListedFolders } from "@/node/service/filelist/ListedFolders";
import { SharedFetches } from "@/node/service/filelist/SharedFetches";
import { FileItemBuilder } from "@/node/service/fs/FileItemBuilder";
import type { SignIn } from "@/node/service/login/SignIn";
import type { PathBuilder } from "@/node/service/fs/PathBuilder";
import type { DownStreamSynchronizer, MissionManager } from "@/node/service/unbuilt";
import { waitingTimes, type WaitingTimes } from "@/node/service/waitingTimes";

export type FileServiceParts = {
  readonly paths: PathBuilder;
  readonly missions: MissionManager;
  readonly downStream: DownStreamSynchronizer;
  readonly times?: WaitingTimes;
};

/** Lists of files, and what pages ask of single ones. */
export function createFileServices(signIn: SignIn, { times = waitingTimes, ...parts }: FileServiceParts) {
  const { files } = signIn.tables;
  const builder = new FileItemBuilder(signIn, signIn.tables);
  const queues = new FileItemTaskQueue();
  const saver = new FileInfoSaver(signIn, { ...parts, builder, queues });
  const request = new FileListRequest(signIn, saver, parts.paths);
  const local = new FileLocalManager(files);
  const listedFolders = new ListedFolders({ ...parts, signIn, times });
  const fetches = new SharedFetches();
  const getAllParentSegments = async (id: string) => (await files.getAllParentSegments(id)) ?? [];
  return {
    FileLocalManager: local,
    FileListFetcher: new FileListFetcher({
      signIn,
      request,
      saver,
      builder,
      local,
      fetches,
      listedFolders,
      getAllParentSegments,
    }),
  };
}
