import { Vorlix_AdminLogType } from "@/common/wire/account";
import type { SseMessage } from "@/common/contract/sseMessages";
import type { ServiceHost } from "@/node/service";
import { createAccountServices } from "@/node/service/account/createAccountServices";
import type { Stores } from "@/node/service/createStores";
import { createDownStream, createDrive } from "@/node/service/drive/createDrive";
import { DriveWhiteListManager } from "@/node/service/fs/DriveWhiteListManager";
import { createFileOperator } from "@/node/service/file/createFileOperator";
import { createFileLists, createFileServices } from "@/node/service/filelist/createFileServices";
import { createLocalFiles } from "@/node/service/fs/createLocalFiles";
import { FileUtils } from "@/node/service/fs/FileUtils";
import { PathRepair } from "@/node/service/fs/PathRepair";
import type { LifeCycler } from "@/node/service/lifecycler/LifeCycler";
import type { SignIn } from "@/node/service/login/SignIn";
import { createInitiator, createOperations } from "@/node/service/operation/createOperations";
import { createPartyManager } from "@/node/service/party/createPartyManager";
import { servePlugin } from "@/node/service/plugin/servePlugin";
import type { PluginService } from "@/node/service/plugin/PluginService";
import { P2PManager } from "@/node/service/peers/P2PManager";
import type { P2PServer } from "@/node/service/peers/P2PServer";
import { PreviewManager } from "@/node/service/preview/PreviewManager";
import type { Reports } from "@/node/service/reporter/createReports";
import { ReportAdminLogManager } from "@/node/service/reporter/ReportAdminLogManager";
import type { Network } from "@/node/service/rest/createNetwork";
import type { RestManager } from "@/node/service/rest/RestManager";
import { createSpaceServices } from "@/node/service/room/createSpaceServices";
import { SearchFileListFetcher } from "@/node/service/search/SearchFileListFetcher";
import type { ShellManager } from "@/node/service/shell/ShellManager";
import { createTransferServices, type TransferParts } from "@/node/service/transfer/createTransferServices";
import { waitingTimes } from "@/node/service/waitingTimes";

type Parts = Pick<Network, "events" | "sseManager" | "road"> &
  Pick<Stores, "userSettings" | "directoryStores"> &
  Pick<TransferParts, "hashWorkers" | "halyx"> & {
    readonly rest: RestManager;
    readonly lifeCycler: LifeCycler;
    readonly reports: Reports;
    readonly shell: ShellManager;
    readonly plugIn: PluginService;
    readonly p2pServer: P2PServer;
  };

export type MemberServices = ReturnType<typeof createMemberServices>;

/** Builds anew for each sign-in what belongs to one. What has to end before its store closes says so by `signIn.onEnd`. */
export function createMemberServices(signIn: SignIn, host: ServiceHost, parts: Parts) {
  const { events, sseManager, directoryStores, lifeCycler, reports, shell, plugIn } = parts;
  const { invokeShell } = host;
  signIn.signal.addEventListener("abort", () => {
    sseManager.endAll();
    for (const mutation of ["account_clear", "folder_clear", "contact_clear"] as const)
      void invokeShell("mainService.statesyncCommit", [mutation]);
  });
  signIn.onEnd(() => directoryStores.forgetContactTicket());

  // Transfers and sync drive: one of each for a sign-in. They still have its tables while they stop.
  const peers = new P2PManager(signIn, parts.p2pServer);
  const comparison = { compareSoon: (paths: readonly string[]) => driveManager.compareSoon(paths) };
  const whiteList = new DriveWhiteListManager(waitingTimes.whiteListMs, comparison.compareSoon);
  const disk = new FileUtils(() => signIn.driveRoot, shell, whiteList);
  signIn.onEnd(() => disk.folderTurns.onIdle());
  const broadcast = (message: SseMessage): void => sseManager.broadcast(message);
  const local = createLocalFiles(signIn, disk, broadcast);
  const spaces = createSpaceServices(signIn, disk, events);
  const transfers = createTransferServices(signIn, {
    ...parts,
    ...host,
    local,
    getLists: () => lists.request,
    recent: spaces.RecentFileManager,
    reports: reports.services.ReportManager,
    getServer: () => parts.rest.getAdminServerConfig(),
    broadcast,
    peers,
  });
  const { MissionManager: missions } = transfers;
  const driveParts = { local, missions, broadcast, comparison, reports: reports.services.ReportManager };
  const downStreamParts = createDownStream(signIn, driveParts);
  const listParts = { ...local, missions, downStream: downStreamParts.downStream };
  const lists = createFileLists(signIn, listParts);
  const operationParts = { ...lists, paths: local.paths, missions, broadcast };
  const initiator = createInitiator(signIn, operationParts);
  const operator = createFileOperator(signIn, {
    ...driveParts,
    ...lists,
    reloadLists: (fileId) => void invokeShell("mainService.broadcast", ["file_reloadFilelist", fileId]),
  });
  const files = {
    ...createFileServices(signIn, { ...listParts, lists, shell, initiator, comparison, peers, broadcast }),
    FileOperator: operator,
  };
  const driveManager = createDrive(signIn, {
    ...driveParts,
    ...downStreamParts,
    whiteList,
    initiator,
    events,
    invokeShell,
    services: { ...spaces, ...files },
    refreshFinderSync: () => void plugIn.doPushWithAccountInfo(),
  });
  signIn.onEnd(() => driveManager.stop());

  const services = {
    ...createAccountServices(signIn, host, { ...parts, disk, missions, driveManager, report: reports.report }),
    ...spaces,
    ...transfers,
    ...files,
    FileOperationManager: createOperations(signIn, { ...operationParts, operator, initiator }),
    MoveCompat: local.moveCompat,
    PartyManager: createPartyManager(signIn, directoryStores, invokeShell),
    PreviewManager: new PreviewManager(signIn, disk),
    ReportAdminLogManager: new ReportAdminLogManager(signIn),
    SearchFileListFetcher: new SearchFileListFetcher(signIn),
  };
  const { FileListFetcher: fetcher, RoomManager, UserSettingManager: userSettings } = services;
  servePlugin(plugIn, signIn, { disk, missions, lists: fetcher, spaces: RoomManager, userSettings, shell });
  const repair = new PathRepair(signIn, host.preference);
  void lifeCycler.onAppDidLogin(signIn, [
    () => missions.setupMissions().catch(() => {}), // the first who needs them tries again
    () => services.ReportAdminLogManager.reportAdminLog(Vorlix_AdminLogType.kAdminLogLogin),
    () => driveManager.start(),
    () => reports.followSignIn(signIn),
    () => repair.updateCorpNameInException(),
    () => repair.fixReqSequence(),
    () => services.PreviewManager.removeLocalImage(),
  ]);
  return services;
}
