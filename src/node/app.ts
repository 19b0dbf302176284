import { parse } from "node:querystring";
import { bodyParser } from "@koa/bodyparser";
import Router from "@koa/router";
import Koa from "koa";
import { Logger } from "@/common/logsink";
import type { InvokeController } from "@/node/controller/invokeController";
import type { SseController } from "@/node/controller/sseController";

/** The loopback HTTP application: what it serves is listed here, and nothing else is served. */
export function createHttpApp(invoke: InvokeController, sse: SseController): Koa {
  const router = new Router();
  router.post("/invoke", (ctx) => invoke.index(ctx));
  router.get("/sse", (ctx) => sse.index(ctx));

  const log = new Logger("node/app");
  const app = new Koa();
  app.on("error", (error: NodeJS.ErrnoException) => {
    const hasCallerLeft = error.code === "ERR_STREAM_PREMATURE_CLOSE"; // as every event stream ends
    if (!hasCallerLeft) log.warn("request refused", error);
  });
  // A form comes as text and is read here: the parser's own reading turns brackets in a field's name into records.
  app.use(
    bodyParser({
      enableTypes: ["json", "text"],
      extendTypes: { text: ["application/x-www-form-urlencoded"] },
      textLimit: "50mb",
    }),
  );
  app.use((ctx, next) => {
    if (typeof ctx.request.body === "string") ctx.request.body = parse(ctx.request.body);
    return next();
  });
  app.use(router.routes());
  app.use(router.allowedMethods());
  return app;
}
