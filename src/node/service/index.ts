import { join } from "node:path";
import type { Cleanup } from "@/common/cleanup";
import type { ServiceName, ServiceOf } from "@/common/contract/calls";
import { FatalErrorHelper } from "@/common/error/FatalErrorHelper";
import { MemoryUsage } from "@/common/process/memoryUsage";
import { readOwnUse } from "@/common/process/ownUse";
import type { Preference } from "@/common/node/Preference";
import { HttpRoad } from "@/common/node/HttpRoad";
import { Proxy } from "@/common/node/Proxy";
import type { Sealer } from "@/common/node/sealer";
import { StandAlone } from "@/common/standAlone";
import { Vorlix_AdminLogType } from "@/common/wire/account";
import { FileListAutomation } from "@/node/automation/filelist/FileListAutomation";
import type { InvokeShell } from "@/node/lib/invoke";
import { createEventCenter } from "@/node/lib/serviceEvents";
import { createMalformedErrorCheck } from "@/node/model/db_model/logger/checkNeedShowMalformedError";
import { createMapperLogger } from "@/node/model/db_model/logger/MapperLogger";
import { ProxySettingController } from "@/node/model/db_model/public_domain_model/ProxySetting";
import { PublicSQLiteOpenHelper } from "@/node/model/db_model/public_domain_model/PublicSQLiteOpenHelper";
import { UserController } from "@/node/model/db_model/public_domain_model/User";
import { createUserTables } from "@/node/model/db_model/user_domain_model";
import type { Member } from "@/node/model/db_model/user_domain_model/Member";
import { SQLitePathUtils } from "@/node/model/db_model/user_domain_model/SQLitePathUtils";
import { UserSQLiteOpenHelper } from "@/node/model/db_model/user_domain_model/UserSQLiteOpenHelper";
import { UserStore } from "@/node/model/db_model/user_domain_model/UserStore";
import { MapperConnectionHelper } from "@/node/model/MapperConnectionHelper";
import { createAccountServices } from "@/node/service/account/createAccountServices";
import { FileUtils } from "@/node/service/fs/FileUtils";
import { PathDamon } from "@/node/service/fs/PathDamon";
import { createNimbraPipeIpc } from "@/node/service/halyx/NimbraPipeIpc";
import { LifeCycler } from "@/node/service/lifecycler/LifeCycler";
import { LoginAccount } from "@/node/service/login/LoginAccount";
import { LoginManager } from "@/node/service/login/LoginManager";
import { LoginReports } from "@/node/service/login/LoginReports";
import { LaunchReport } from "@/node/service/nodeLaunchTiming";
import { callNeighbour } from "@/node/service/neighbours";
import { createPartyManager } from "@/node/service/party/createPartyManager";
import { createReports, type Reports } from "@/node/service/reporter/createReports";
import { createUserAgent } from "@/node/service/rest/createUserAgent";
import { RestManager } from "@/node/service/rest/RestManager";
import { createSpaceServices } from "@/node/service/room/createSpaceServices";
import { ShellManager } from "@/node/service/shell/ShellManager";
import { ShortcutManager } from "@/node/service/shortcut/ShortcutManager";
import { SseManager } from "@/node/service/sse/SseManager";
import { StatusManager } from "@/node/service/status/StatusManager";
import { PerformanceDumper } from "@/node/service/reporter/PerformanceDumper";
import type { PathRecord } from "@/node/shellapp";

/** What the process gives its services. */
export type ServiceHost = {
  readonly paths: PathRecord;
  readonly invokeShell: InvokeShell;
  readonly preference: Preference;
  /** Seals credentials before they are stored. */
  readonly sealer: Sealer;
  /** Runs when the process ends in order: stores close here. */
  readonly cleanup: Cleanup;
  /** How often pages have asked for each method. */
  readonly getRenderRequestMap: () => ReadonlyMap<string, number>;
};

/** The service objects that the invoke route reaches, by the names that callers use. */
export type Services = { readonly [Name in ServiceName]: ServiceOf<Name> };

/** What the process serves over HTTP. */
export type Hosted = {
  readonly services: Services;
  readonly sseManager: SseManager;
  /** Opens the event stream; empty while nobody is signed in. */
  readonly getSkey: () => string;
  readonly lifeCycler: LifeCycler;
};

/** Builds every service once, with what each needs passed in. They are ready when the last session is restored or missed. */
export async function createServices(host: ServiceHost): Promise<Hosted> {
  const { paths, invokeShell, preference, sealer, cleanup, getRenderRequestMap } = host;
  const storeFolder = join(paths.userData, "sqlite3");
  const reportDamage = createMalformedErrorCheck(invokeShell, new FatalErrorHelper(preference));
  const opening = new PublicSQLiteOpenHelper(join(storeFolder, "public.sqlite"), reportDamage).open();
  const users = new UserController(opening, sealer, (user) => PathDamon.getDriveRoot(user));
  const events = createEventCenter();
  const sseManager = new SseManager(cleanup);
  const statusManager = new StatusManager(invokeShell, events);
  const memoryUsage = new MemoryUsage(process.pid, readOwnUse);
  const lifeCycler = new LifeCycler(new PathDamon(users), preference, [
    ({ vid, corpId }) => reports.services.ReportAdminLogManager.reportAdminLog(Vorlix_AdminLogType.kAdminLogLogin, vid, corpId),
    () => callNeighbour("DriveManager.start"),
    (session) => reports.followSignIn(session),
    () => memoryUsage.startMonitor(),
    () => callNeighbour("PrivateTrash.autoClean"),
  ]);
  const account = new LoginAccount(users, invokeShell, {
    onLoginSuccessBeforeSaveCookie: (vlUin) => lifeCycler.onLoginSuccessBeforeSaveCookie(vlUin),
    onAppDidLogin: (session) => void lifeCycler.onAppDidLogin(session),
    onAccountEnd() {
      sseManager.endAll();
      const windowState = ["account_clear", "folder_clear", "contact_clear"] as const;
      return Promise.allSettled([
        callNeighbour("DriveManager.stop"),
        ...windowState.map((mutation) => invokeShell("mainService.statesyncCommit", [mutation])),
        directoryStores.forgetContactTicket(),
        userStore.close(),
      ]);
    },
  });
  const storePaths = new SQLitePathUtils(storeFolder, preference);
  const userStore = new UserStore(
    () => ({ uin: account.user.vlUin, corpId: account.user.lastTimeLoginCorpId }),
    async (owner) => new UserSQLiteOpenHelper(await storePaths.getUserDBFilePath(owner), reportDamage).open(),
  );
  cleanup.add(() => void userStore.close());
  const member = describeMember(account);
  const tables = createUserTables({
    store: () => userStore.getSingleSqliteHelper(),
    member,
    broadcast: (message) => sseManager.broadcast(message),
  });
  const directoryStores = new MapperConnectionHelper(storeFolder, createMapperLogger);
  cleanup.add(() => void directoryStores.forgetContactTicket());
  const proxySettings = new ProxySettingController(opening, sealer);
  const standAlone = new StandAlone(() => invokeShell("mainService.checkIsStandalongLogin", [], true));
  const proxy = new Proxy(async () => (await proxySettings.getOne()) ?? {});
  const road = new HttpRoad(proxy);
  const rest: RestManager = new RestManager({
    account,
    invokeShell,
    renewSession: (hasTokenFailed) => login.renewSession(hasTokenFailed),
    statusManager,
    sseManager,
    road,
    getUserAgent: createUserAgent(invokeShell, standAlone),
    onCertificateError: () => usage.moniter({ sublogid: 3 }, { biz: "performance" }),
  });
  const store = () => userStore.getSingleSqliteHelper();
  const reports: Reports = createReports({
    paths,
    preference,
    invokeShell,
    rest,
    account,
    statusManager,
    road,
    standAlone,
    store,
  });
  const { ReportManager: usage } = reports.services;
  const count = usage.moniterNoAuth.bind(usage);
  const report = usage.oss.bind(usage);
  const login = new LoginManager({
    rest,
    account,
    users,
    invokeShell,
    standAlone,
    preference,
    directoryStores,
    reports: new LoginReports({ account, invokeShell, standAlone, preference, count }),
    getServerAddress: () => rest.getAdminServerConfigBashUrl(),
  });

  const [publicStore] = await Promise.all([opening, login.onlyCallOnceInitLoginAccount()]);
  cleanup.add(() => void publicStore.close());
  const launchReport = new LaunchReport(invokeShell, account.session.vlUin === "");
  const shell = new ShellManager();
  const disk = new FileUtils(() => member.driveRoot, shell);
  const services: Services = {
    LoginManager: login,
    ...createAccountServices({
      paths,
      preference,
      invokeShell,
      rest,
      account,
      corps: tables.corps,
      publicStore: opening,
      proxySettings,
      proxy,
      sseManager,
      shell,
      disk,
      report,
    }),
    ...createSpaceServices({
      rest,
      account,
      member,
      tables,
      disk,
      onListed: (isFromStore) => void launchReport.roomsListed(isFromStore),
    }),
    PartyManager: createPartyManager({ rest, account, directoryStores, invokeShell }),
    RestManager: rest,
    ...reports.services,
    LifeCycler: lifeCycler,
    NimbraPipeIpc: createNimbraPipeIpc(invokeShell),
    StatusManager: statusManager,
    PerformanceDumper: new PerformanceDumper({
      temp: paths.temp,
      userData: paths.userData,
      getPostMap: () => rest.getPostMap(),
      getRenderRequestMap,
      automation: new FileListAutomation(() => userStore.getSingleSqliteHelper()),
      shell,
    }),
    ShortcutManager: new ShortcutManager({
      executable: paths.exe,
      preference,
      invokeShell,
      report,
    }),
  };
  return { services, sseManager, lifeCycler, getSkey: () => account.session.vlSkey };
}

/** As the account is at the moment of reading. */
const describeMember = (account: LoginAccount): Member => ({
  get corpId() {
    return account.session.corpId;
  },
  get vid() {
    return account.session.vid;
  },
  get nickname() {
    return account.user.nickname;
  },
  get driveRoot() {
    return account.user.vlUin === "" ? "" : PathDamon.getDriveRoot(account.user);
  },
});
