/*
 * Times how many log lines a second reach the log files, first from a logger in this process, then
 * from a forked child whose lines arrive over a channel, and passes on the figures for the event
 * delay. Both runs write through one sink in a fresh profile, so the way to that sink is what
 * differs. The sink must be set before either run starts.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import { rm } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { entryFile } from "@/common/entryFile";
import { Channel } from "@/common/ipc/Channel";
import { MsgType } from "@/common/ipc/MsgType";
import { log, Logger, type LogLine, setLogSink } from "@/common/logsink";
import { openLogFiles } from "@/common/node/logFiles";
import { newProfile } from "../tests/nimbra";
import { measureEventDelay } from "./eventDelay";
import type { Figure } from "./figure";

const lines = 50_000;

/** What every process uses all the time. */
export async function* measureRuntime(): AsyncGenerator<Figure> {
  const profile = await newProfile();
  try {
    const { sink, flush } = openLogFiles(profile);
    setLogSink(sink, process.pid);
    const direct = await linesPerSecond(async () => {
      const logger = new Logger("bench/runtime");
      for (let line = lines; line > 0; line--) logger.info("invoke", { method: "CorpManager.getCorpList", params: [line] });
      await flush();
    });
    const relayed = await linesPerSecond(async () => {
      await relayFromChild();
      await flush();
    });
    yield { name: "log lines a second, written by the shell", value: direct, unit: "lines" };
    yield { name: "log lines a second, sent by another process", value: relayed, unit: "lines" };
    yield { name: "  written by the shell against sent by another", value: direct / relayed, unit: "times" };
    yield* measureEventDelay();
  } finally {
    await rm(profile, { recursive: true, force: true });
  }
}

async function linesPerSecond(write: () => Promise<void>): Promise<number> {
  const from = performance.now();
  await write();
  // 50,000 lines in 2,500 ms are 20 for each millisecond, so 20,000 a second.
  return (lines / (performance.now() - from)) * 1000;
}

async function relayFromChild(): Promise<void> {
  const child = fork(fileURLToPath(entryFile("benchLogging")), [String(lines)]);
  new Channel(child).on<LogLine>(MsgType.MSG_LOGSINK, ({ level, msg }) => log(level, ...msg));
  // The child's disconnect serves as the end mark: Node emits it once no more messages can arrive,
  // so the flush after it comes behind the last line.
  await once(child, "disconnect");
}
