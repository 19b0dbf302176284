import type { SseMessage } from "@/common/contract/sseMessages";
import type { InvokeShell } from "@/node/lib/invoke";
import type { EventCenter } from "@/node/lib/serviceEvents";
import { ConflictCopies } from "@/node/service/sync/ConflictCopies";
import { DownStreamSynchronizer } from "@/node/service/sync/DownStreamSynchronizer";
import type { DriveBoxes } from "@/node/service/sync/DriveBoxes";
import { DriveIndexer } from "@/node/service/sync/DriveIndexer";
import { DriveLists } from "@/node/service/sync/DriveLists";
import { DriveManager } from "@/node/service/sync/DriveManager";
import type { DriveWhiteListManager } from "@/node/service/disk/DriveWhiteListManager";
import { EarlyUploads } from "@/node/service/sync/EarlyUploads";
import { PathParser } from "@/node/service/sync/PathParser";
import { UploadRestarter } from "@/node/service/transfer/UploadRestarter";
import type { FileManager } from "@/node/service/file/FileManager";
import type { FileOperator } from "@/node/service/file/FileOperator";
import type { FileAuthManager } from "@/node/service/fileauth/FileAuthManager";
import type { FileListFetcher } from "@/node/service/filelist/FileListFetcher";
import type { LocalFiles } from "@/node/service/copies/createLocalFiles";
import type { SignIn } from "@/node/service/login/SignIn";
import type { MissionInitiator } from "@/node/service/file/MissionInitiator";
import type { ReportManager } from "@/node/service/reporter/ReportManager";
import type { MissionManager } from "@/node/service/transfer/MissionManager";
import { waitingTimes } from "@/node/lib/waitingTimes";

type DownStreamNeeds = {
  readonly local: LocalFiles;
  readonly missions: MissionManager;
  readonly comparison: Pick<DriveManager, "compareSoon" | "findUnknown">;
  readonly reports: Pick<ReportManager, "oss">;
  readonly boxes: DriveBoxes;
};

/** The way from the server to the drive folder. Lists need it before anything else of the sync drive is there. */
export function createDownStream(signIn: SignIn, parts: DownStreamNeeds) {
  const { local, missions } = parts;
  const conflicts = new ConflictCopies({ ...local, signIn, missions, boxes: parts.boxes });
  const restarter = new UploadRestarter(signIn.tables.files, local.disk, local.tree, missions);
  return { conflicts, restarter, downStream: new DownStreamSynchronizer({ ...parts, signIn, conflicts, restarter }) };
}

type DriveNeeds = DownStreamNeeds &
  ReturnType<typeof createDownStream> & {
    readonly whiteList: DriveWhiteListManager;
    readonly initiator: Pick<MissionInitiator, "uploadFilePaths">;
    readonly services: {
      readonly FileAuthManager: FileAuthManager;
      readonly FileManager: FileManager;
      readonly FileListFetcher: FileListFetcher;
      readonly FileOperator: FileOperator;
    };
    readonly events: EventCenter;
    readonly broadcast: (message: SseMessage) => void;
    readonly invokeShell: InvokeShell;
    readonly refreshFinderSync: () => void;
    readonly times?: typeof waitingTimes;
  };

/** The sync drive of a sign-in. It works from `start` to `stop`. */
export function createDrive(signIn: SignIn, { services, times = waitingTimes, ...parts }: DriveNeeds): DriveManager {
  const { FileManager: manager, FileOperator: operator, FileAuthManager: rights, FileListFetcher: fetcher } = services;
  const { local } = parts;
  const lists = new DriveLists(signIn.tables, fetcher);
  const earlyUploads = new EarlyUploads(signIn.tables.files, operator);
  const indexer = new DriveIndexer({
    ...parts,
    signIn,
    lists,
    earlyUploads,
    manager,
    operator,
    rights,
    parser: new PathParser(signIn.tables, () => local.disk.getDriveRoot()),
  });
  return new DriveManager({ ...parts, signIn, times, lists, earlyUploads, indexer });
}
