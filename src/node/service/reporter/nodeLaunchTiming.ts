import { Logger } from "@/common/logsink";
import { lumiq } from "@/common/lumiq";
import type { InvokeShell } from "@/node/lib/invoke";
import { launchTimes } from "@/node/lib/launchTimes";

type Launch = {
  /** When the first list of spaces was at hand. */
  readonly fetchEnd: number;
  readonly isFromStore: boolean;
  /** The member had to sign in on a page first. */
  readonly isAfterLogin: boolean;
  /** Started by the system, not by the member. */
  readonly isAutoOpen: boolean;
  /** Signed in by the program itself, without the host app. */
  readonly isAfterAutoLogin: boolean;
};

/** A machine that slept, or a service that was started anew, tells nothing of the launch. */
const longestMs = 60_000;

const log = new Logger("nodeLaunchTiming");

/** Logs how long the steps of this launch took, and reports them unless the member's own sign-in lay between. */
export function dumpNimbraLaunchDetail({ fetchEnd, isFromStore, isAfterLogin, isAutoOpen, isAfterAutoLogin }: Launch): void {
  const { shellStartTime, forkStartTime, nodeProcessStartTime, nodeProcessFinishInitTime, nodeHttpServerStartTime } = launchTimes;
  const fork = nodeProcessStartTime - forkStartTime;
  const initNode = nodeProcessFinishInitTime - nodeProcessStartTime;
  const initServer = nodeHttpServerStartTime - nodeProcessStartTime;
  const fetch = fetchEnd - nodeProcessFinishInitTime;
  const prepare = fetchEnd - forkStartTime;
  const total = fetchEnd - shellStartTime;

  log.info(`Nimbra Launch Node: AfterLogin[${isAfterLogin}] isAutoLaunchOnSystemOpen[${isAutoOpen}]`);
  log.info(
    `Nimbra Launch Node: Fork[${fork}ms] Init Node [${initNode}ms] Init Http Server [${initServer}ms]` +
      `Fetch RoomList [${fetch}ms](from db = ${isFromStore}) Prepare Data [${prepare}ms] Total[${total}ms]`,
  );
  if (Math.max(initNode, fork, initServer, fetch, total) > longestMs) {
    log.info(
      `Nimbra Launch Node-TrashValue: AfterLoginPage[${isAfterLogin}] Fork[${fork}ms] Init Node [${initNode}ms] ` +
        `Fetch RoomList [${fetch}ms](from db = ${isFromStore}) Total[${total}ms]`,
    );
    return;
  }
  if (isAfterLogin) return;

  const steps = {
    init_node: initNode,
    init_httpserver: initServer,
    fork,
    fetch_roomlist: fetch,
    prepare_data_total: prepare,
    total_from_launch: total,
  };
  const autoOpen = isAutoOpen ? 1 : 0;
  for (const [name, commonValue] of Object.entries(steps))
    lumiq.onEvent(`node_launch_timing_${name}`, { commonValue, login: 0, autoOpen });

  log.info(`Nimbra Launch Node: isLaunchAfterAutoLogin[${isAfterAutoLogin}]`);
  const kinds = [
    isAfterAutoLogin ? "isLaunchAfterAutoLogin" : "isNotLaunchAfterAutoLogin",
    isAutoOpen ? "isAutoLaunchOnSystemOpen" : "isNotAutoLaunchOnSystemOpen",
  ];
  for (const kind of kinds) lumiq.onEvent(`node_launch_timing_total_from_launch_${kind}`, { commonValue: total, login: 0 });
}

/** Reports the launch once, when the first list of spaces is at hand. */
export class LaunchReport {
  private isDone = false;

  constructor(
    private readonly invokeShell: InvokeShell,
    private readonly isAfterLogin: boolean,
  ) {}

  async roomsListed(isFromStore: boolean): Promise<void> {
    if (this.isDone) return;
    this.isDone = true;
    const fetchEnd = Date.now();
    try {
      const [isAutoOpen, isStandalone] = await Promise.all([
        this.invokeShell("mainService.getIsAutoRun", [], true),
        this.invokeShell("mainService.checkIsStandalongLogin", [], true),
      ]);
      const isAfterAutoLogin = isStandalone && !this.isAfterLogin;
      dumpNimbraLaunchDetail({ fetchEnd, isFromStore, isAfterLogin: this.isAfterLogin, isAutoOpen, isAfterAutoLogin });
    } catch (error) {
      log.info("report cost start time fail ", error);
    }
  }
}
