import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { readAppName } from "@/common/app";
import { Cleanup } from "@/common/cleanup";
import { serviceSocket } from "@/common/constants/serviceSocket";
import { Channel } from "@/common/ipc/Channel";
import { toErrorRecord } from "@/common/ipc/errorRecord";
import { MsgType } from "@/common/ipc/MsgType";
import { Logger, setLogSink } from "@/common/logsink";
import { logUncaughtErrors } from "@/common/node/badJS";
import { mapStacks } from "@/common/node/mapStacks";
import { Preference } from "@/common/node/Preference";
import { Registry } from "@/common/node/registry";
import { Sealer } from "@/common/node/sealer";
import { TimingLogger } from "@/common/TimingLogger";
import { createHttpApp } from "@/node/app";
import { InvokeController } from "@/node/controller/invokeController";
import { SseController } from "@/node/controller/sseController";
import { createInvokeShell } from "@/node/lib/invoke";
import { launchTimes } from "@/node/lib/launchTimes";
import { saveMemoryAtRest } from "@/node/lib/saveMemoryAtRest";
import { guardSingleInstance } from "@/node/lib/singleInstance";
import { readStartUp } from "@/node/lib/startUp";
import { createServices, type LateServer } from "@/node/service";

/** Threads keep what they have once used for short-lived values, a dozen times over: 32 MB each after a busy minute. */
setFlagsFromString("--max-semi-space-size=4");
/** V8 counts what comes from the network: once it has cleaned up at rest, it would else do so again for each few megabytes of a download. */
setFlagsFromString("--heap-growing-percent=200");

const log = new Logger("node/server");
const channel = new Channel(process);
const cleanup = new Cleanup();
/** Requests that a window has sent at its end may still be on their way. */
const lateRequestsMs = 150;
/** Of a slow server or machine. The shell waits for this process, but not much longer. */
const changesLimitMs = 4_000;
let finishChanges = async (): Promise<void> => {};

async function serve(): Promise<void> {
  launchTimes.nodeProcessStartTime = Date.now();
  const { paths, token, plugInPorts, ...times } = readStartUp(process.argv, process.env);
  Object.assign(launchTimes, times);
  log.info("init server with param ", times, process.uptime());
  const timings = new TimingLogger("node start");

  process.title = `${readAppName(process.execPath) ?? paths.name} Node`;
  guardSingleInstance(new Registry(paths.userData), cleanup, () => end(0));
  timings.addSplit(` L2, Node ${process.version}, process ${process.pid}`);

  const sealer = new Sealer(paths.userData);
  // They bring the last session back first: a page that asked before would be sent to sign in.
  const { findService, sseManager, getSkey, lifeCycler, lateServers } = await createServices({
    paths,
    sealer,
    cleanup,
    plugInPorts,
    invokeShell: createInvokeShell(channel),
    preference: new Preference(paths.userData, sealer),
    getRenderRequestMap: () => invokes.getRenderRequestMap(),
  });
  process.on("exit", (code) => lifeCycler.onMainProcessExit(code));
  timings.addSplit("L1, services and last session");

  const invokes: InvokeController = new InvokeController(findService, token);
  finishChanges = () => invokes.finishChanges();
  const server = createServer(createHttpApp(invokes, new SseController(sseManager, getSkey)));
  server.keepAliveTimeout = 0; // clients close idle connections: we might cut one that is just being used again
  server.listen({ fd: serviceSocket });
  launchTimes.nodeProcessFinishInitTime = Date.now();
  await once(server, "listening");
  server.on("error", fail);
  channel.on(MsgType.MSG_NODESVR_HEARTBEAT_PING, () => channel.send(MsgType.MSG_NODESVR_HEARTBEAT_PONG));
  // Of downloads in a process of their own, which nobody starts at present.
  for (const type of [MsgType.MSG_P2P_REQUESTTOP2PDOWNLOADER, MsgType.MSG_P2P_RESPONSEFORP2PDOWNLOADER] as const)
    channel.on(type, (message: unknown) => log.info(type, message));
  channel.send(MsgType.MSG_NODESVR_READY);
  launchTimes.nodeHttpServerStartTime = Date.now();
  timings.addSplit("L1, http server end");
  timings.dumpToLog();
  log.info(`当前服务器已经启动,请访问 http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  setTimeout(() => startLate(lateServers), 1000);
}

/** What no window waits for. */
function startLate(servers: readonly LateServer[]): void {
  for (const server of servers) void server.start();
  log.info("lazy init and start FileExplorerPluginServer and P2PServer");
}

/** The shell learns of it, and why, and starts another one. */
function fail(error: unknown): void {
  log.error("initServer error", error);
  channel.send(MsgType.MSG_NODESVR_INIT_ERROR, toErrorRecord(error), () => end(1));
}

/** What the member has just changed goes out first. */
async function endInOrder(): Promise<void> {
  await sleep(lateRequestsMs);
  await Promise.race([finishChanges(), sleep(changesLimitMs)]);
  end(0);
}

/** Stores close first. */
function end(exitCode: number): void {
  try {
    cleanup.run();
  } catch (error) {
    log.error("clean-up failed", error);
  }
  process.exit(exitCode);
}

mapStacks();
saveMemoryAtRest();
setLogSink((line) => channel.send(MsgType.MSG_LOGSINK, line), process.pid);
logUncaughtErrors();
process.on("SIGTERM", () => void endInOrder());
// The shell may be killed without a word; nothing of it may stay behind.
process.on("disconnect", () => end(0));
if (!process.connected) end(0); // gone while our modules were loading
serve().catch(fail);
