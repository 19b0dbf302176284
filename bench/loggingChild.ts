/** Logs as many lines as its argument says, the way the local service does, and ends. */
import { Channel } from "@/common/ipc/Channel";
import { MsgType } from "@/common/ipc/MsgType";
import { Logger, setLogSink } from "@/common/logsink";

const channel = new Channel(process);
setLogSink((line) => channel.send(MsgType.MSG_LOGSINK, line), process.pid);
const log = new Logger("bench/loggingChild");
for (let line = Number(process.argv[2]); line > 0; line--)
  log.info("invoke", { method: "CorpManager.getCorpList", params: [line] });
channel.send(MsgType.MSG_APP_READY, undefined, () => process.disconnect());
