/*
 * Builds the sync drive of one sign-in from its parts and connects it to the file events. Helpers
 * such as the conflict copies, the lists and the early uploads are made once and shared, so the
 * objects that work on them see the same state. Three comparisons differ only in how they match
 * threads and find digests. Changes flow in through the three listeners at the end, which are
 * added as soon as this is called, not when the drive starts; two calls with the same fileEvents
 * would have both drives react to each event.
 */
import type { Preference } from "@/common/node/Preference";
import type { SseMessage } from "@/common/contract/sseMessages";
import type { InvokeShell } from "@/node/lib/invoke";
import type { EventCenter } from "@/node/lib/serviceEvents";
import { waitingTimes } from "@/node/lib/waitingTimes";
import type { LocalFiles } from "@/node/service/copies/createLocalFiles";
import { OwnFolders } from "@/node/service/copies/OwnFolders";
import type { FileEvents } from "@/node/service/copies/FileEvents";
import type { DriveWhiteListManager } from "@/node/service/disk/DriveWhiteListManager";
import type { FileManager } from "@/node/service/file/FileManager";
import type { FileOperator } from "@/node/service/file/FileOperator";
import type { MissionInitiator } from "@/node/service/file/MissionInitiator";
import type { FileAuthManager } from "@/node/service/fileauth/FileAuthManager";
import type { FileListFetcher } from "@/node/service/filelist/FileListFetcher";
import type { FileListRequest } from "@/node/service/filelist/FileListRequest";
import type { SignIn } from "@/node/service/login/SignIn";
import type { ReportManager } from "@/node/service/reporter/ReportManager";
import { ConflictCopies } from "@/node/service/sync/ConflictCopies";
import { Disclosure } from "@/node/service/sync/Disclosure";
import { DownStreamSynchronizer } from "@/node/service/sync/DownStreamSynchronizer";
import type { DriveBoxes } from "@/node/service/sync/DriveBoxes";
import { DriveComparison } from "@/node/service/sync/DriveComparison";
import { DriveIndexer } from "@/node/service/sync/DriveIndexer";
import { DriveLists } from "@/node/service/sync/DriveLists";
import { DriveManager } from "@/node/service/sync/DriveManager";
import { DriveThreads } from "@/node/service/sync/DriveThreads";
import { EarlyUploads } from "@/node/service/sync/EarlyUploads";
import { FoundDigests } from "@/node/service/sync/FoundDigests";
import { ListedFolders } from "@/node/service/sync/ListedFolders";
import { PathParser } from "@/node/service/sync/PathParser";
import { StrayEntries } from "@/node/service/sync/StrayEntries";
import type { MissionManager } from "@/node/service/transfer/MissionManager";
import type { UploadRestarter } from "@/node/service/transfer/UploadRestarter";

/**
 * What the sign-in has to provide. The picked types keep the drive to the few methods it uses, so
 * a test can pass something smaller.
 */
type DriveNeeds = {
  readonly local: LocalFiles;
  readonly whiteList: DriveWhiteListManager;
  readonly fileEvents: FileEvents;
  readonly request: FileListRequest;
  readonly missions: MissionManager;
  readonly restarter: UploadRestarter;
  readonly initiator: Pick<MissionInitiator, "uploadFilePaths">;
  readonly services: {
    readonly FileAuthManager: FileAuthManager;
    readonly FileManager: FileManager;
    readonly FileListFetcher: FileListFetcher;
    readonly FileOperator: FileOperator;
  };
  readonly boxes: DriveBoxes;
  readonly reports: Pick<ReportManager, "oss">;
  readonly preference: Pick<Preference, "get" | "set">;
  readonly events: EventCenter;
  readonly broadcast: (message: SseMessage) => void;
  readonly invokeShell: InvokeShell;
  readonly refreshFinderSync: () => void;
  readonly times?: typeof waitingTimes;
};

/** The sync drive of a sign-in. It works from `start` to `stop`. */
export function createDrive(signIn: SignIn, { services, times = waitingTimes, ...parts }: DriveNeeds): DriveManager {
  const { FileManager: manager, FileOperator: operator, FileAuthManager: rights, FileListFetcher: fetcher } = services;
  const { local, fileEvents, boxes } = parts;
  const { tables, corpId } = signIn;
  const threads = new DriveThreads();
  // The drive is declared further down. That works because the function reads it only when called;
  // a call before that declaration has run would throw a ReferenceError.
  const digests = new FoundDigests(local.disk, () => drive.compareUnwatched());
  // One object for all three comparisons, so they share whatever it remembers of stray entries.
  const strays = new StrayEntries({
    disk: local.disk,
    folders: new OwnFolders(tables, local.disk),
    boxes,
    preference: parts.preference,
  });
  // Makes a comparison from the two things that vary. The default is bound because find is passed
  // on as a bare function and would otherwise lose its object.
  const compareBy = (match: DriveThreads["match"], digestOf = digests.find.bind(digests)): DriveComparison =>
    new DriveComparison(corpId, local.disk, {
      ...local,
      tables,
      threads: { match },
      digestOf,
      strays,
      tellOfNameless: (paths) => boxes.showForNames(paths),
      tellOfClosed: (paths) => boxes.showForClosed(paths),
      tellOfPutBack: (path) => boxes.showPutBack(path),
      // Goes by way of the event instead of calling downStream, which is itself built with a
      // comparison and doesn't exist yet. The listener below passes the space on to syncRoom, with
      // an empty list as no single files are named.
      follow: (spaceId) => fileEvents.emit("SPACE_CHANGED", spaceId, []),
    });
  const comparison = compareBy((asked) => threads.match(asked));
  // An older copy of the drive folder is not to wait for digests: what seems new there goes aside, and what is missing comes again.
  const pastComparison = compareBy(
    (asked) => threads.match(asked),
    () => "none",
  );
  // Differs from the ordinary comparison only in calling matchAndWatch in place of match; digests
  // are found in the same way.
  const firstComparison = compareBy((asked) => threads.matchAndWatch(asked));

  // The same object goes to the down stream, the indexer and the manager. Where local and parts
  // have a key in common, the one from parts wins, being spread later.
  const conflicts = new ConflictCopies({ ...local, ...parts, signIn, rights });
  const downStream = new DownStreamSynchronizer({ ...parts, signIn, conflicts, comparison, rights });
  const listedFolders = new ListedFolders({ ...local, ...parts, signIn, downStream, rights, times });
  const lists = new DriveLists(tables, fetcher);
  const earlyUploads = new EarlyUploads(tables.files, operator);
  // Passed as a function, so the parser gets the root as it is when it asks, not as it was at
  // sign-in.
  const parser = new PathParser(tables, () => local.disk.getDriveRoot());
  const disclosure = new Disclosure({ ...parts, signIn });
  const indexer = new DriveIndexer({
    ...parts,
    signIn,
    conflicts,
    disclosure,
    lists,
    earlyUploads,
    manager,
    operator,
    rights,
    parser,
  });
  // Comes last because it takes nearly all that was built above, including each of the three
  // comparisons under its own name.
  const drive = new DriveManager({
    ...parts,
    signIn,
    times,
    threads,
    comparison,
    firstComparison,
    pastComparison,
    conflicts,
    downStream,
    lists,
    earlyUploads,
    indexer,
  });

  fileEvents.on("FOLDER_LISTED", (room, folderId) => listedFolders.add(room, folderId));
  // Whoever emits this doesn't wait for the sync, which goes on by itself.
  fileEvents.on("SPACE_CHANGED", (spaceId, fileIds) => void downStream.syncRoom(spaceId, fileIds));
  // Paths in doubt and saved files take separate ways into the drive. An emitter that knows of no
  // saves may leave them out, and compareSaved then gets an empty list.
  fileEvents.on("PLACES_DOUBTED", (paths, saved = []) => {
    drive.compareSoon(paths);
    drive.compareSaved(saved);
  });
  return drive;
}
