import { createHash, timingSafeEqual } from "node:crypto";
import type { Context } from "koa";
import { Logger } from "@/common/logsink";
import type { SseManager } from "@/node/service/sse/SseManager";

const log = new Logger("node/controller/sseController");

/** `GET /sse`: the stream on which a page hears of changes. It opens for those who know the session key. */
export class SseController {
  constructor(
    private readonly hub: SseManager,
    private readonly getSkey: () => string,
  ) {}

  index(ctx: Context): void {
    if (!isSame(String(ctx.query["skey"] ?? ""), this.getSkey())) {
      log.error("sseController outsession");
      ctx.throw(500, "outsession");
    }
    ctx.set("Access-Control-Allow-Origin", "*"); // pages have an origin of their own
    const stream = this.hub.getSseClientStream();
    ctx.body = stream;
    if (typeof stream === "string") return;
    ctx.set("Cache-Control", "no-cache");
    ctx.type = "text/event-stream";
    // Not the request's: that one closes as soon as it has been read.
    ctx.res.once("close", () => {
      log.warn("destroy stream");
      this.hub.destroy(stream);
    });
    this.hub.pong();
  }
}

/** In the same time, wherever the two differ. Nobody is signed in while there is no key. */
function isSame(given: string, expected: string): boolean {
  const [one, other] = [given, expected].map((text) => createHash("sha256").update(text).digest());
  return expected !== "" && timingSafeEqual(one!, other!);
}
