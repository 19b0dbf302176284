import type { IncomingMessage } from "node:http";
import { parse } from "node:querystring";
import { bodyParser } from "@koa/bodyparser";
import Router from "@koa/router";
import Koa from "koa";
import { longestWithoutToken } from "@/common/invoke/API";
import { Logger } from "@/common/logsink";
import { outsideText } from "@/common/logsink/outsideText";
import { ownOrigin } from "@/common/ownOrigin";
import type { InvokeController } from "@/node/controller/invokeController";
import type { SseController } from "@/node/controller/sseController";

/** The loopback HTTP application: what it serves is listed here, and nothing else is served. */
export function createHttpApp(invoke: InvokeController, sse: SseController): Koa {
  const router = new Router();
  router.post("/invoke", (ctx) => invoke.index(ctx));
  router.options("/invoke", (ctx) => invoke.allowToken(ctx));
  router.get("/sse", (ctx) => sse.index(ctx));

  const log = new Logger("node/app");
  const app = new Koa();
  app.on("error", (error: NodeJS.ErrnoException) => {
    const hasCallerLeft = error.code === "ERR_STREAM_PREMATURE_CLOSE"; // as every event stream ends
    if (!hasCallerLeft) log.warn("request refused", outsideText(error));
  });
  app.use(async (ctx, next) => {
    if (isFromOwnPageOrProgram(ctx.req)) return await next();
    ctx.status = 403;
    ctx.set("Connection", "close"); // else the rest of the request would still be taken in
  });
  const readShort = readBody({ textLimit: longestWithoutToken, jsonLimit: longestWithoutToken });
  const readLong = readBody({ textLimit: "50mb" });
  app.use((ctx, next) => (invoke.isTokenShown(ctx) ? readLong : readShort)(ctx, next));
  app.use((ctx, next) => {
    if (typeof ctx.request.body === "string") ctx.request.body = readForm(ctx.request.body);
    return next();
  });
  app.use(router.routes());
  app.use(router.allowedMethods());
  return app;
}

/** Every web page may send a form to this port, and may have a name of its own lead here. */
function isFromOwnPageOrProgram({ headers: { host = "", origin }, socket }: IncomingMessage): boolean {
  const [, port] = /^(?:127\.0\.0\.1|page\d+\.localhost):(\d+)$/.exec(host) ?? [];
  return Number(port) === socket.localPort && (origin === undefined || origin === ownOrigin);
}

/** A form comes as text and is read here: the parser's own reading turns brackets in a field's name into records. */
const readBody = (limits: Parameters<typeof bodyParser>[0]) =>
  bodyParser({ enableTypes: ["json", "text"], extendTypes: { text: ["application/x-www-form-urlencoded"] }, ...limits });

const [plus, blank] = Buffer.from("+ ");

/** Blanks are put in place first: the platform's reader takes half a second for each million of them. */
function readForm(text: string): unknown {
  const bytes = Buffer.from(text);
  for (let at = 0; at < bytes.length; at++) if (bytes[at] === plus) bytes[at] = blank!;
  return parse(bytes.toString());
}
