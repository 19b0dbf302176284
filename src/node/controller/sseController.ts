import { createHash, timingSafeEqual } from "node:crypto";
import type { ServerResponse } from "node:http";
import { pipeline } from "node:stream/promises";
import { Logger } from "@/common/logsink";
import { RefusedRequest } from "@/node/controller/RefusedRequest";
import type { SseManager } from "@/node/service/sse/SseManager";

const log = new Logger("node/controller/sseController");

/** `GET /sse`: the stream on which a page hears of changes. It opens for those who know the session key. */
export class SseController {
  constructor(
    private readonly hub: SseManager,
    private readonly getSkey: () => string,
  ) {}

  async index(skey: string, response: ServerResponse): Promise<void> {
    if (!isSame(skey, this.getSkey())) {
      log.error("sseController outsession");
      throw new RefusedRequest(500, "outsession");
    }
    const stream = this.hub.getSseClientStream();
    response.setHeader("access-control-allow-origin", "*"); // pages have an origin of their own
    if (typeof stream === "string") return void response.end(stream);
    response.writeHead(200, { "cache-control": "no-cache", "content-type": "text/event-stream" });
    this.hub.pong();
    await pipeline(stream, response).catch(() => {}); // the page has left
    log.warn("destroy stream");
    this.hub.destroy(stream);
  }
}

/** In the same time, wherever the two differ. Nobody is signed in while there is no key. */
function isSame(given: string, expected: string): boolean {
  const [one, other] = [given, expected].map((text) => createHash("sha256").update(text).digest());
  return expected !== "" && timingSafeEqual(one!, other!);
}
