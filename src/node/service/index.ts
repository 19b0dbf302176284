import { cpus } from "node:os";
import { DeviceIdUtils } from "@/common/DeviceIdUtils";
import { Registry } from "@/common/node/registry";
import { createMachineServices } from "@/node/service/createMachineServices";
import { createMemberServices, type MemberServices } from "@/node/service/createMemberServices";
import { createStores } from "@/node/service/createStores";
import { createFindService, type FindService } from "@/node/service/findService";
import type { LifeCycler } from "@/node/service/lifecycler/LifeCycler";
import { createLogin } from "@/node/service/createLogin";
import { createSession } from "@/node/service/createSession";
import { SignIn } from "@/node/service/login/SignIn";
import { SignIns } from "@/node/service/login/SignIns";
import { P2PServer } from "@/node/service/peers/P2PServer";
import { LaunchReport } from "@/node/service/reporter/nodeLaunchTiming";
import { FavouriteLinks } from "@/node/service/plugin/FavouriteLinks";
import { FileExplorerPluginServer } from "@/node/service/plugin/FileExplorerPluginServer";
import { PluginService } from "@/node/service/plugin/PluginService";
import { createReports } from "@/node/service/createReports";
import { createNetwork } from "@/node/service/createNetwork";
import { ShellManager } from "@/node/service/shell/ShellManager";
import type { SseManager } from "@/node/service/sse/SseManager";
import { WorkerQueue } from "@/node/service/transfer/blocks/WorkerQueue";
import type { ServiceHost, Services } from "@/node/service/ServiceHost";

/** Serves others on this machine or network. No window waits for it. */
export type LateServer = { readonly start: () => Promise<void> };

/** What the process serves over HTTP. */
export type Hosted = {
  readonly findService: FindService;
  readonly sseManager: SseManager;
  /** Opens the event stream; empty while nobody is signed in. */
  readonly getSkey: () => string;
  readonly lifeCycler: LifeCycler;
  readonly lateServers: readonly LateServer[];
};

/** Builds the services, layer on layer. They are ready when the last session is restored or missed. */
export async function createServices(host: ServiceHost): Promise<Hosted> {
  const { invokeShell, cleanup } = host;
  const signIns = new SignIns<MemberServices>();
  const shell = new ShellManager();
  const stores = createStores(host);
  const network = createNetwork(host, stores);
  const session = createSession(host, stores, network);
  const { account, keeper, rest, lifeCycler } = session;
  const reports = createReports(host, { ...network, ...session, signIns });
  const login = createLogin(host, { ...stores, ...network, ...session, ...reports });
  const ofProcess = {
    ...login,
    ...reports.services,
    ...createMachineServices(host, { ...stores, ...network, ...reports, account, rest, signIns, shell }),
    RestManager: rest,
    LifeCycler: lifeCycler,
    StatusManager: network.statusManager,
  };

  const plugIn = new PluginService(account, new FavouriteLinks(new Registry(host.paths.userData)));
  const p2pServer = new P2PServer(() => DeviceIdUtils.getDeviceId(host.preference), process.env["NB_PEER_ADDRESS"]);
  cleanup.add(() => p2pServer.close());
  const getSkey = (): string => account.session.vlSkey;
  const hashWorkers = new WorkerQueue(Math.min(4, Math.ceil(cpus().length / 2)));
  account.setWork({
    begin: (signal) =>
      signIns.begin(signal, () => {
        const { openUserStore: openStore } = stores;
        const signIn = new SignIn({ account, rest, openStore, broadcast: (message) => network.sseManager.broadcast(message) });
        const parts = {
          ...stores,
          ...network,
          lifeCycler,
          reports,
          shell,
          rest,
          plugIn,
          hashWorkers,
          p2pServer,
          halyx: ofProcess.NimbraPipeIpc,
          getSkey,
          renewSession: () => keeper.renew(rest),
        };
        return { signIn, services: createMemberServices(signIn, host, parts) };
      }),
    end: () => signIns.end(),
  });
  cleanup.add(() => void signIns.end());

  await Promise.all([stores.publicStore, login.LoginManager.onlyCallOnceInitLoginAccount()]);
  const launchReport = new LaunchReport(invokeShell, account.session.vlUin === "");
  network.events.on("SPACES_LISTED", (isFromStore) => void launchReport.roomsListed(isFromStore));
  return {
    findService: createFindService(ofProcess, (): Omit<Services, keyof typeof ofProcess> => signIns.now.services),
    sseManager: network.sseManager,
    getSkey,
    lifeCycler,
    lateServers: [new FileExplorerPluginServer({ ports: host.plugInPorts, service: plugIn, shell, cleanup }), p2pServer],
  };
}
