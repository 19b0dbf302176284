/*
 * Builds the uploads and downloads of one sign-in around a `MissionManager`. Rows, repair,
 * addresses and cipher are made first, because several of the later parts share them. The manager
 * is given the downloader, the uploader and, if there are any, the peers. After that, file events
 * are led into it, and the listeners for storing, logging and peers are attached to it. Two end
 * steps are registered, the downloader's early and the manager's last, and their order matters.
 */
import type { ServiceOf } from "@/common/contract/calls";
import type { AdminServerAddress } from "@/common/contract/restManager";
import type { SseMessage } from "@/common/contract/sseMessages";
import { Logger } from "@/common/logsink";
import type { HttpRoad } from "@/common/node/HttpRoad";
import type { Preference } from "@/common/node/Preference";
import { Vorlix_ReportAddrFunc } from "@/common/wire/files";
import type { InvokeShell } from "@/node/lib/invoke";
import type { LocalFiles } from "@/node/service/copies/createLocalFiles";
import type { FileEvents } from "@/node/service/copies/FileEvents";
import { FileItemBuilder } from "@/node/service/copies/FileItemBuilder";
import { pathBelow } from "@/node/service/disk/FileUtils";
import type { SignIn } from "@/node/service/login/SignIn";
import type { RecentFileManager } from "@/node/service/recent/RecentFileManager";
import { createPeers } from "@/node/service/peers/createPeers";
import type { P2PManager } from "@/node/service/peers/P2PManager";
import type { PeerTimes } from "@/node/service/peers/P2PRequest";
import { CdnUploader } from "@/node/service/transfer/blocks/CdnUploader";
import type { WorkerQueue } from "@/node/service/transfer/blocks/WorkerQueue";
import { CompanyCipher } from "@/node/service/transfer/CompanyCipher";
import { AddressRequest } from "@/node/service/transfer/download/AddressRequest";
import { Downloader } from "@/node/service/transfer/Downloader";
import type { FolderLists } from "@/node/service/transfer/FolderDownload";
import { MissionListener } from "@/node/service/transfer/MissionListener";
import { MissionLogReporter } from "@/node/service/transfer/MissionLogReporter";
import { MissionManager } from "@/node/service/transfer/MissionManager";
import { MissionRepair } from "@/node/service/transfer/MissionRepair";
import { MissionRows } from "@/node/service/transfer/MissionRows";
import { TempFiles } from "@/node/service/transfer/TempFiles";
import { Uploader } from "@/node/service/transfer/Uploader";
import { UploadRequests } from "@/node/service/transfer/UploadRequests";

const log = new Logger("node/service/createTransferServices");

/**
 * `createMemberServices` picks `hashWorkers` and `halyx` from this type for its own parts, so a
 * change to these two reaches there as well.
 */
export type TransferParts = {
  readonly local: LocalFiles;
  readonly lists: FolderLists;
  readonly fileEvents: FileEvents;
  readonly recent: RecentFileManager;
  readonly reports: ServiceOf<"ReportManager">;
  readonly road: Pick<HttpRoad, "open" | "read">;
  readonly hashWorkers: WorkerQueue;
  readonly getServer: () => Promise<AdminServerAddress>;
  readonly halyx: Pick<ServiceOf<"NimbraPipeIpc">, "getEncryptMode">;
  readonly preference: Pick<Preference, "get" | "set">;
  readonly invokeShell: InvokeShell;
  readonly broadcast: (message: SseMessage) => void;
  /** Without it, all files come from the company's storage. */
  readonly peers?: P2PManager;
  readonly peerTimes?: PeerTimes;
};

/** Uploads and downloads of a sign-in. They end before its store closes. */
export function createTransferServices(signIn: SignIn, parts: TransferParts) {
  const { tables, corpId } = signIn;
  const { local, lists, fileEvents, road, invokeShell, recent, broadcast: tellPages } = parts;
  const { disk, copies, paths } = local;
  // `pathBelow` gives undefined for a path outside the drive folder. The root is asked for at each
  // call and not kept, since the member can move the folder during a sign-in.
  const isInDrive = (path: string): boolean => pathBelow(disk.getDriveRoot(), path) !== undefined;
  const cipher = new CompanyCipher(parts.halyx, parts.preference, signIn);
  const rows = new MissionRows(tables.files, corpId);
  const repair = new MissionRepair(corpId, tables, lists, tellPages);
  const addresses = new AddressRequest(signIn, parts.getServer, repair);
  const downloader = new Downloader({
    road,
    cipher,
    addresses,
    ensureDownloadTempDir: () => disk.ensureDownloadTempDir(),
  });
  // Keep this ahead of the manager's `onEnd` at the bottom. A downloader that closed first would
  // be gone while missions still run on it.
  signIn.onEnd(() => downloader.close()); // after the manager has cancelled what runs
  // Undefined when the parts bring no peers. The manager then gets neither `peers` nor
  // `shouldP2PDownload`, and the `initListener` call further down is skipped.
  const peers = parts.peers && createPeers(signIn, parts.peers, { ...parts, addresses, cipher });
  const manager = new MissionManager({
    signIn,
    disk,
    rows,
    repair,
    lists,
    isInDrive,
    tellPages,
    tempFiles: new TempFiles(() => disk.getDownloadTempdDir(), corpId),
    downloader,
    peers,
    shouldP2PDownload: peers?.shouldP2PDownload,
    uploader: new Uploader({
      rows,
      repair,
      blocks: new CdnUploader(road, parts.hashWorkers, cipher),
      requests: new UploadRequests(signIn, lists),
      isInDrive,
    }),
    broadcast: (...message) => void invokeShell("mainService.broadcast", message),
  });
  // The manager holds missions for files whose rows change under it, so new names and file ids are
  // carried over by `local_id`. A row without one is passed on as 0.
  fileEvents.on("ROWS_FOLLOWED", ({ renamed, sent }) => {
    for (const { local_id = 0, name } of renamed) manager.updateMissionName(local_id, name);
    for (const { local_id = 0, file_id } of sent) manager.noteFile(local_id, file_id);
  });
  fileEvents.on("ROWS_DELETED", () => void manager.dropLostParts());
  // Nobody waits for an event handler, so a failed deletion has to be caught here. It is logged,
  // and those transfers stay in the list.
  fileEvents.on("ROWS_FORGOTTEN", (ids) => {
    manager.del(ids).catch((error: unknown) => log.warn("transfers of files that are new ones now are left", error));
  });
  new MissionListener({
    tables,
    rows,
    copies,
    disk,
    paths,
    lists,
    tellPages,
    builder: new FileItemBuilder(signIn, tables),
    // A quick look returns early and is not recorded as an opening. Otherwise the record follows
    // the shell call, so a file whose opening was rejected does not appear among the recent ones.
    async open({ file_id }, path, isQuickLook) {
      if (isQuickLook) return invokeShell("mainService.quickLookWithLocalPath", [path]);
      await invokeShell("mainService.openFileInSystem", [path], true);
      await recent.recordFileOpenOpToRecent(file_id);
    },
  }).initEventListener(manager);
  // Reports one file per call, as a list with a single id. Without peers the optional call gives
  // undefined, and the promise completes all the same.
  const tellHolder = async (fileId: string): Promise<void> =>
    parts.peers?.reportAddr({ func: Vorlix_ReportAddrFunc.kReportDownloadFile, fileId: [fileId] });
  new MissionLogReporter({ signIn, recent, reports: parts.reports, tellHolder }).initEventListener(manager);
  peers?.initListener(manager);
  // The arrow function hands back what the stop returns, so whoever runs the end steps can wait
  // for it before the store closes.
  signIn.onEnd(() => manager.tryToStopAllMissionsAndReset());
  return { MissionManager: manager };
}
