/*
 * Assembles the services that live for one sign-in and ties their ends to it.
 * `createMemberServices` first registers what has to happen when the sign-in stops, then builds
 * the file services, the account services and the document services in this order, because the
 * later factories take results of the earlier ones. The complete set is handed to the plug-in and
 * to the tasks of the life cycler, and then returned while those tasks may still be running.
 * `learnCompany` belongs to one of these tasks and fills the store before the drive starts.
 */
import { Vorlix_AdminLogType } from "@/common/wire/account";
import { Logger } from "@/common/logsink";
import type { CorpManager } from "@/node/service/corp/CorpManager";
import type { RoomManager } from "@/node/service/room/RoomManager";
import type { ServiceHost } from "@/node/service/ServiceHost";
import { createBlackboardManager } from "@/node/service/blackboard/createBlackboardManager";
import { createAccountServices } from "@/node/service/createAccountServices";
import { createMemberFiles } from "@/node/service/createMemberFiles";
import type { Stores } from "@/node/service/createStores";
import { PathRepair } from "@/node/service/copies/PathRepair";
import { createDocumentServices } from "@/node/service/document/createDocumentServices";
import { FeedbackManager } from "@/node/service/feedback/FeedbackManager";
import type { LifeCycler } from "@/node/service/lifecycler/LifeCycler";
import type { SignIn } from "@/node/service/login/SignIn";
import { NotifyManager } from "@/node/service/notify/NotifyManager";
import { createPartyManager } from "@/node/service/party/createPartyManager";
import { everyDay } from "@/node/lib/everyDay";
import { servePlugin } from "@/node/service/plugin/servePlugin";
import type { PluginService } from "@/node/service/plugin/PluginService";
import { P2PManager } from "@/node/service/peers/P2PManager";
import type { P2PServer } from "@/node/service/peers/P2PServer";
import { PreviewManager } from "@/node/service/preview/PreviewManager";
import type { Reports } from "@/node/service/createReports";
import { ReportAdminLogManager } from "@/node/service/reporter/ReportAdminLogManager";
import type { Network } from "@/node/service/createNetwork";
import type { RestManager } from "@/node/service/rest/RestManager";
import { SearchFileListFetcher } from "@/node/service/search/SearchFileListFetcher";
import type { ShellManager } from "@/node/service/shell/ShellManager";
import { WhiteBoardManager } from "@/node/service/whiteboard/WhiteBoardManager";
import type { TransferParts } from "@/node/service/createTransferServices";

type Parts = Pick<Network, "events" | "sseManager" | "road"> &
  Pick<Stores, "userSettings" | "directoryStores"> &
  Pick<TransferParts, "hashWorkers" | "halyx"> & {
    readonly rest: RestManager;
    readonly lifeCycler: LifeCycler;
    readonly reports: Reports;
    readonly shell: ShellManager;
    readonly plugIn: PluginService;
    /** Signs the member in again; false when that is left to the sign-in window. */
    readonly renewSession: () => Promise<boolean>;
    /** Of the session as it is now. */
    readonly getSkey: () => string;
    readonly p2pServer: P2PServer;
  };

/**
 * Narrowed to the two list calls that `learnCompany` makes, so that it depends on nothing else of
 * these managers.
 */
type Spaces = {
  readonly CorpManager: Pick<CorpManager, "getCorpList">;
  readonly RoomManager: Pick<RoomManager, "getRoomListExceptTrashRoom">;
};

export type MemberServices = ReturnType<typeof createMemberServices>;

/** Builds anew for each sign-in what belongs to one. What has to end before its store closes says so by `signIn.onEnd`. */
export function createMemberServices(signIn: SignIn, host: ServiceHost, parts: Parts) {
  const { sseManager, directoryStores, lifeCycler, reports, shell, plugIn } = parts;
  const { invokeShell, preference } = host;
  // A function and not a value: services ask for the server configuration when they need it, and
  // building them does not wait for it.
  const getServer = () => parts.rest.getAdminServerConfig();
  // The listener is synchronous, so the three commits are sent in this order without waiting for
  // their answers.
  signIn.signal.addEventListener("abort", () => {
    sseManager.endAll();
    for (const mutation of ["account_clear", "folder_clear", "contact_clear"] as const)
      void invokeShell("mainService.statesyncCommit", [mutation]);
  });
  // `directoryStores` comes in with the parts and is not built anew here, so a ticket left in it
  // would still be there for the next sign-in.
  signIn.onEnd(() => directoryStores.forgetContactTicket());

  // `disk`, `driveManager` and the missions are inputs of what follows, so this call has to come
  // first. `...parts` stands at the top of the argument so that later names win: `reports` is the
  // `ReportManager` service here, not the whole `Reports` object that the parts carry under the
  // same name.
  const {
    disk,
    driveManager,
    services: files,
  } = createMemberFiles(signIn, {
    ...parts,
    invokeShell,
    preference,
    reports: reports.services.ReportManager,
    getServer,
    broadcast: (message) => sseManager.broadcast(message),
    peers: new P2PManager(signIn, parts.p2pServer),
    refreshFinderSync: () => void plugIn.doPushWithAccountInfo(),
  });
  const { MissionManager: missions } = files;

  const accountServices = createAccountServices(signIn, host, { ...parts, disk, missions, driveManager, report: reports.report });
  // A later spread replaces an earlier key of the same name. The document services get a merged
  // copy of the account and file services, since `services` itself has no value yet while this
  // literal is evaluated.
  const services = {
    ...accountServices,
    ...files,
    ...createDocumentServices(signIn, host, { ...parts, getServer, files: { ...accountServices, ...files } }),
    BlackboardManager: createBlackboardManager(signIn, { ...parts, getServer, userData: host.paths.userData }),
    FeedbackManager: new FeedbackManager(signIn, getServer, reports.services.LoggerUploaderServer),
    NotifyManager: new NotifyManager(signIn),
    PartyManager: createPartyManager(signIn, directoryStores, invokeShell),
    PreviewManager: new PreviewManager(signIn, disk, getServer),
    ReportAdminLogManager: new ReportAdminLogManager(signIn),
    SearchFileListFetcher: new SearchFileListFetcher(signIn),
    WhiteBoardManager: new WhiteBoardManager(signIn),
  };
  const { FileListFetcher: fetcher, RoomManager, UserSettingManager: userSettings } = services;
  // Has to follow the literal above, from which the lists, spaces and user settings are taken.
  servePlugin(plugIn, signIn, { disk, missions, lists: fetcher, spaces: RoomManager, userSettings, shell });
  const cleanPreviews = (): void => {
    void services.PreviewManager.removeLocalImage();
    void services.PreviewManager.removeOldPages();
  };
  // The function that `everyDay` returns is run when the sign-in ends, so the daily cleaning does
  // not go on for a member who has left.
  signIn.onEnd(everyDay(cleanPreviews));
  const repair = new PathRepair(signIn, preference);
  // The tasks are passed as functions, so none of them begins before the life cycler calls it.
  // Inside a task `then` keeps the order: file operations are restored after the missions are set
  // up, and the drive starts after the company is learned. Because `learnCompany` catches its
  // errors, `driveManager.start()` is reached even when the lists could not be fetched.
  void lifeCycler.onAppDidLogin(signIn, [
    () => missions.setupMissions().then(() => services.FileOperationManager.restore()), // after a failure the first who needs them tries again
    () => services.ReportAdminLogManager.reportAdminLog(Vorlix_AdminLogType.kAdminLogLogin),
    () => learnCompany(signIn, services).then(() => driveManager.start()),
    () => reports.followSignIn(signIn),
    () => repair.updateCorpNameInException(),
    () => repair.fixReqSequence(),
    cleanPreviews,
  ]);
  return services;
}

/**
 * After a first sign-in the store knows neither company nor spaces. The drive folder needs both, and windows may ask for them late. Never
 * fails: then the sync drive waits for them.
 */
async function learnCompany({ tables, corpId }: SignIn, { CorpManager: corps, RoomManager: spaces }: Spaces): Promise<void> {
  try {
    // A stored row for this company ends the work here, and neither list is asked for.
    if (await tables.corps.getCorpByCorpId(corpId)) return;
    // One after the other: when the company list fails, the spaces are not asked for either, and
    // one warning covers both.
    await corps.getCorpList(false);
    await spaces.getRoomListExceptTrashRoom({}, false);
  } catch (error) {
    new Logger("createMemberServices").warn("company and spaces are left for a window to ask for", error);
  }
}
