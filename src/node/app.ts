import type { IncomingMessage, RequestListener, ServerResponse } from "node:http";
import { parse } from "node:querystring";
import { longestWithoutToken } from "@/common/invoke/API";
import { Logger } from "@/common/logsink";
import { outsideText } from "@/common/logsink/outsideText";
import { ownOrigin } from "@/common/ownOrigin";
import type { CallFields } from "@/node/controller/baseController";
import type { InvokeController } from "@/node/controller/invokeController";
import { RefusedRequest } from "@/node/controller/RefusedRequest";
import type { SseController } from "@/node/controller/sseController";

type Answer = (request: IncomingMessage, response: ServerResponse, query: URLSearchParams) => void | Promise<void>;

/** With the token. */
const longest = 50 * 1024 * 1024;

/**
 * The loopback HTTP application: what it serves is listed here, and nothing else is served. No framework stands between: loading
 * one took a third of the service's start.
 */
export function createHttpApp(invoke: InvokeController, sse: SseController): RequestListener {
  const answers = new Map<string, Answer>([
    [
      "POST /invoke",
      async (request, response) => {
        const isTokenShown = invoke.isTokenShown(request);
        // Shown to the service before this one, perhaps: the caller is to ask for the new token, and listens only once it has sent all.
        if (!isTokenShown && request.headers.authorization !== undefined) {
          await passOver(request);
          return invoke.refuseToken(response);
        }
        await invoke.index(await readFields(request, isTokenShown ? longest : longestWithoutToken), response);
      },
    ],
    ["OPTIONS /invoke", (_request, response) => invoke.allowToken(response)],
    ["GET /sse", (_request, response, query) => sse.index(query.get("skey") ?? "", response)],
  ]);
  const answer = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    if (!isFromOwnPageOrProgram(request)) throw new RefusedRequest(403);
    const { pathname, searchParams } = new URL(request.url ?? "/", ownOrigin);
    const found = answers.get(`${request.method} ${pathname}`);
    if (!found) throw new RefusedRequest([...answers.keys()].some((name) => name.endsWith(` ${pathname}`)) ? 405 : 404);
    await found(request, response, searchParams);
  };
  const log = new Logger("node/app");
  return (request, response) => {
    answer(request, response).catch((error: unknown) => {
      if (response.destroyed) return; // the caller has left
      log.warn("request refused", outsideText(error));
      const status = error instanceof RefusedRequest ? error.status : 500;
      // Else the rest of the request would still be taken in.
      if (!response.headersSent) response.writeHead(status, { connection: "close" });
      response.end();
    });
  };
}

/** Every web page may send a form to this port, and may have a name of its own lead here. */
function isFromOwnPageOrProgram({ headers: { host = "", origin }, socket }: IncomingMessage): boolean {
  const [, port] = /^(?:127\.0\.0\.1|page\d+\.localhost):(\d+)$/.exec(host) ?? [];
  return Number(port) === socket.localPort && (origin === undefined || origin === ownOrigin);
}

/** What a call says, as a form or as JSON. */
async function readFields(request: IncomingMessage, limit: number): Promise<CallFields> {
  const [, type] = /^application\/(json|x-www-form-urlencoded)\b/i.exec(request.headers["content-type"] ?? "") ?? [];
  if (type === undefined) return {};
  const body = await readBody(request, limit);
  const fields: unknown = type === "json" ? JSON.parse(body.toString()) : parseForm(body);
  return fields instanceof Object ? fields : {};
}

/** Keeps nothing of the body. */
async function passOver(request: IncomingMessage): Promise<void> {
  let length = 0;
  for await (const chunk of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
    length += chunk.length;
    if (length > longest) throw new RefusedRequest(413);
  }
}

async function readBody(request: IncomingMessage, limit: number): Promise<Buffer> {
  if (Number(request.headers["content-length"]) > limit) throw new RefusedRequest(413);
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
    length += chunk.length;
    if (length > limit) throw new RefusedRequest(413);
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

const [plus, blank] = Buffer.from("+ ");

/** Blanks are put in place first: the platform's reader takes half a second for each million of them. */
function parseForm(bytes: Buffer): unknown {
  for (let at = 0; at < bytes.length; at++) if (bytes[at] === plus) bytes[at] = blank!;
  return { ...parse(bytes.toString()) };
}
