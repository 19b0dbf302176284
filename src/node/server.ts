import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { Cleanup } from "@/common/cleanup";
import { Channel } from "@/common/ipc/Channel";
import { MsgType } from "@/common/ipc/MsgType";
import { Logger, setLogSink } from "@/common/logsink";
import { logUncaughtErrors } from "@/common/moniter/badJS";
import { Preference } from "@/common/Preference";
import { Sealer } from "@/common/sealer";
import { InvokeController } from "@/node/controller/invokeController";
import { SseController } from "@/node/controller/sseController";
import { createInvokeShell } from "@/node/lib/invoke";
import { readStartUp } from "@/node/lib/startUp";
import { createServices } from "@/node/service";

const log = new Logger("node/server");
const channel = new Channel(process);
const cleanup = new Cleanup();

async function serve(): Promise<void> {
  const { paths, token, port, ...times } = readStartUp(process.argv, process.env);
  log.info("init server with param ", times, process.uptime());

  const sealer = new Sealer(paths.userData);
  // They bring the last session back first: a page that asked before would be sent to sign in.
  const creating = createServices({
    paths,
    sealer,
    cleanup,
    invokeShell: createInvokeShell(channel),
    preference: new Preference(paths.userData, sealer),
  });
  // The HTTP library loads while they wait for store and shell.
  const [{ services, sseManager, getSkey }, { createHttpApp }] = await Promise.all([creating, import("@/node/app")]);

  const app = createHttpApp(new InvokeController(services, token), new SseController(sseManager, getSkey));
  const server = createServer(app.callback());
  server.keepAliveTimeout = 0; // clients close idle connections: we might cut one that is just being used again
  server.listen(port, "127.0.0.1");
  await once(server, "listening");
  server.on("error", fail);
  channel.on(MsgType.MSG_NODESVR_HEARTBEAT_PING, () => channel.send(MsgType.MSG_NODESVR_HEARTBEAT_PONG));
  channel.send(MsgType.MSG_NODESVR_READY);
  log.info(`当前服务器已经启动,请访问 http://127.0.0.1:${(server.address() as AddressInfo).port}`);
}

/** The shell learns of it and starts another one. */
function fail(error: unknown): void {
  log.error("initServer error", error);
  channel.send(MsgType.MSG_NODESVR_INIT_ERROR, undefined, () => end(1));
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

setLogSink((line) => channel.send(MsgType.MSG_LOGSINK, line), process.pid);
logUncaughtErrors();
process.on("SIGTERM", () => end(0));
// The shell may be killed without a word; nothing of it may stay behind.
process.on("disconnect", () => end(0));
if (!process.connected) end(0); // gone while our modules were loading
serve().catch(fail);
