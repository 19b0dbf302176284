/*
 * Builds the file services of one sign-in from the lists and transfers that exist already. The
 * order counts: the server access comes first, then the initiator that uses it, then the
 * FileManager that takes the initiator.
 */
import { FileManager, type FileManagerParts } from "@/node/service/file/FileManager";
import { FileNews } from "@/node/service/file/FileNews";
import { FileOperator, type FileOperatorNeeds } from "@/node/service/file/FileOperator";
import { MissionInitiator } from "@/node/service/file/MissionInitiator";
import { ServerFiles } from "@/node/service/file/ServerFiles";
import { TopFileManager } from "@/node/service/file/TopFileManager";
import type { FileLists } from "@/node/service/filelist/createFileLists";
import { FileItemTaskQueue } from "@/node/service/filelist/FileItemTaskQueue";
import type { SignIn } from "@/node/service/login/SignIn";
import type { MissionManager } from "@/node/service/transfer/MissionManager";

/**
 * `broadcast` is needed twice: FileManager gets it with the other parts, and the operator gets it
 * inside of FileNews.
 */
type Parts = Pick<FileOperatorNeeds, "local" | "fileEvents" | "restarter" | "reports" | "reloadLists"> &
  Pick<FileManagerParts, "shell" | "peers" | "broadcast"> & {
    readonly lists: FileLists;
    readonly missions: MissionManager;
  };

/** What members and the sync drive change on the server, and what pages ask of single files. */
export function createFileServices(signIn: SignIn, { lists, ...parts }: Parts) {
  // `parts` still holds `missions`, which reaches the initiator and the operator by the spreads
  // below.
  const { local, broadcast } = parts;
  const { saver, services } = lists;
  // One instance serves both the initiator and the operator.
  const server = new ServerFiles(signIn);
  const initiator = new MissionInitiator({ ...parts, ...lists, signIn, server, paths: local.paths });
  // Later entries win: `lists` goes over `parts`, and what is named singly goes over both.
  const operator = new FileOperator({
    ...parts,
    ...lists,
    signIn,
    server,
    turns: new FileItemTaskQueue(),
    news: new FileNews(broadcast),
    saveRecords: (records, spaceId) => saver.saveUpdateFileInfoListInQueue(records, spaceId),
  });
  // The initiator is answered beside the services, not as one of them, for callers that need it
  // directly.
  return {
    initiator,
    services: {
      FileOperator: operator,
      FileManager: new FileManager({ ...parts, ...local, signIn, places: lists.places, initiator }),
      TopFileManager: new TopFileManager(signIn, services.FileListFetcher),
    },
  };
}
