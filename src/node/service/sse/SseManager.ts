import { PassThrough } from "node:stream";
import type { Cleanup } from "@/common/cleanup";
import { SSE_TYPE } from "@/common/constants/SSE_TYPE";
import type { SseMessage } from "@/common/contract/sseMessages";
import { Logger } from "@/common/logsink";
import { writeJson } from "@/common/writeJson";

const mostStreams = 51;
const heartbeatMs = 60_000;
const opening = "event: message\nretry: 1000\n";

/** The open event streams of the pages. What is broadcast reaches each of them, in the same order. */
export class SseManager {
  private readonly log = new Logger("node/service/SseManager");
  private readonly sseClientStreams = new Set<PassThrough>();

  constructor(cleanup: Cleanup) {
    const heartbeatTimer = setInterval(() => this.pong(), heartbeatMs);
    cleanup.add(() => clearInterval(heartbeatTimer));
  }

  getSseClientStream(): PassThrough | "sse client num overflow" {
    if (this.sseClientStreams.size >= mostStreams) return "sse client num overflow";
    const stream = new PassThrough();
    stream.write(opening);
    this.sseClientStreams.add(stream);
    return stream;
  }

  destroy(stream: PassThrough): void {
    if (!this.sseClientStreams.delete(stream) && !stream.writableEnded)
      this.log.error("destroy sse client stream without match one");
    stream.destroy();
  }

  /** The key that has opened them is no longer valid. */
  endAll(): void {
    for (const stream of this.sseClientStreams) stream.end();
    this.sseClientStreams.clear();
  }

  /** Encoded, so that one message is one line whatever it holds. */
  broadcast(message: SseMessage): void {
    this.send(encodeURIComponent(writeJson(message)));
  }

  /** The heartbeat: it keeps streams alive, and a new one gets it at once. */
  pong(): void {
    this.send(SSE_TYPE.HEARTBEAT);
  }

  private send(payload: string): void {
    for (const stream of this.sseClientStreams) stream.write(`data: ${payload}\n\n`);
  }
}
