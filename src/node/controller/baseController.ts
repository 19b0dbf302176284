import type { ServerResponse } from "node:http";
import { InvokeError } from "@/common/invoke/Error";
import { packAnswer } from "@/common/invoke/packedRows";
import { Logger } from "@/common/logsink";
import { outsideText } from "@/common/logsink/outsideText";
import { writeJson } from "@/common/writeJson";

/** The fields of a call, texts as a form brings them. */
export type CallFields = Readonly<
  Partial<Record<"method" | "params" | "httpIpcToken" | "requestTime" | "withoutRemoteAwait" | "skey", string>>
>;

export type CallTiming = { readonly requestCostedTime: number; readonly handleCostedTime: number };

const log = new Logger("node/controller/baseController");

/** The caller's arguments go back with the answer, but nobody reads them there. In signs. */
const longestReturned = 64 * 1024;

/** Every call must carry the run's token: other programs of this machine reach the port as well. */
export function checkSession({ httpIpcToken }: CallFields, expected: string): boolean {
  const isOurs = String(httpIpcToken) === expected;
  if (!isOurs) log.info("checkSession fail");
  return isOurs;
}

/** Writes the reply envelope. The status is 200 in any case: `head.ret` tells success from failure. */
export function sendJSON(
  response: ServerResponse,
  fields: CallFields,
  result: unknown,
  timing?: CallTiming,
  hasRows = false,
): void {
  const { method, params, skey, withoutRemoteAwait } = fields;
  const isLong = params !== undefined && params.length > longestReturned;
  const sent = { params: isLong ? "" : params, skey, withoutRemoteAwait };
  const responseStartTime = Date.now();
  let reply: object;
  if (result instanceof InvokeError) {
    const { code, message } = result;
    log.warn(`${outsideText(method)} error happen code = ${code} msg = ${outsideText(message, 1000)}`);
    reply = { head: { cgi: method, ret: code, msg: message }, body: {}, params: { ...sent, responseStartTime } };
  } else {
    const body = hasRows ? packAnswer(result) : (result ?? undefined);
    const packed = hasRows && { isPacked: true };
    reply = { head: { cgi: method, ret: 0, msg: "" }, body, ...packed, params: { ...sent, ...timing, responseStartTime } };
  }
  const text = Buffer.from(writeJson(reply));
  response.writeHead(200, {
    "content-type": "application/json; charset=utf-8",
    "content-length": text.length,
    "access-control-allow-origin": "*", // pages have an origin of their own
  });
  response.end(text);
}
