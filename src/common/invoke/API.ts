import type { Undo } from "@/common/cleanup";
import type { CallRules } from "@/common/contract/call";
import { ErrorCode } from "@/common/error/errorMsgConfig";
import { InvokeError, outcomeUnknown, TransportError } from "@/common/invoke/Error";
import { unpackAnswer } from "@/common/invoke/packedRows";
import { withRetries, type RetrySettings } from "@/common/invoke/retry";
import { Logger } from "@/common/logsink";
import { writeJson } from "@/common/writeJson";

/** Where a process finds the local service. */
export type ServiceRoad = {
  /** That of the service at work, once it is ready. Asked for again when the service refuses it. */
  readonly getToken: () => string | number | Promise<string | number>;
  /** Waits until the service is ready. */
  readonly getPort: () => number | Promise<number>;
  /** The service was started anew, perhaps at another port, and has another token. */
  readonly onRestart: (listener: () => void) => Undo | void;
  /** With what this kind of process has: pages with `fetch`, Node with its own client. */
  readonly post: PostForm;
};

/** Answers the reply envelope; anything else is a `TransportError`. A `timeout` of 0 is none. */
export type PostForm = (
  address: string,
  form: string,
  options: { readonly headers: Readonly<Record<string, string>>; readonly timeout: number; readonly signal?: AbortSignal },
) => Promise<Reply>;

type Fields = { readonly method: string; readonly params: string; readonly withoutRemoteAwait?: "true" };

/** What logs and errors tell of a call: neither its token nor its secret arguments. */
export type ToldFields = Fields & { readonly requestTime: string; readonly r: string };

type PostSettings = RetrySettings & Pick<CallRules, "secret" | "isOnce" | "gone">;

/** What `POST /invoke` answers. */
export type Reply = {
  readonly head: { readonly cgi: string; readonly ret: number; readonly msg: string };
  readonly body?: unknown;
  /** Its rows are packed. */
  readonly isPacked?: boolean;
  readonly params: {
    readonly requestCostedTime?: number;
    readonly handleCostedTime?: number;
    readonly responseStartTime: number;
  };
};

/** In bytes. The service reads more only from callers whose token stands in the head of the request. */
export const longestWithoutToken = 64 * 1024;

const mostReposts = 3;
const log = new Logger("common/invoke/API");

/** Posts calls to the local service. */
export class API {
  private port?: Promise<number>;
  private token?: Promise<string | number>;

  constructor(private readonly road: ServiceRoad) {
    road.onRestart(() => {
      log.error("receive NodeSvrRestart");
      this.port = undefined;
      this.token = undefined;
    });
  }

  /** The body of the reply. A call that is refused again and again for its token completes with an empty record. */
  async post(fields: Fields, settings: PostSettings, cancelled?: AbortSignal): Promise<unknown> {
    for (let reposts = 0; ; reposts++) {
      const r = `${Math.floor(Math.random() * 1e13)}${Date.now()}`;
      const told = { ...fields, params: shownArguments(fields.params, settings.secret), requestTime: String(Date.now()), r };
      try {
        const { head, body, isPacked } = await this.send(fields, told, settings, cancelled);
        if (head.ret === 0) return isPacked ? unpackAnswer(body) : body;
        if (reposts > 0 && settings.gone?.codes.includes(head.ret)) return settings.gone.answer;
        if (head.ret !== ErrorCode.OutSession) {
          log.error("API:post, /invoke, reply:", head);
          throw new InvokeError(head.msg, { code: head.ret });
        }
        log.error("API:post, /invoke, params:", told, `, __retryNum ${reposts} outsession`);
        this.token = undefined;
        // The service that it was sent to has died, and the browser has sent it to the next one by itself.
        if (settings.isOnce) throw outcomeUnknown();
        if (reposts === mostReposts) return body;
      } catch (raised) {
        const isUnanswered = raised instanceof TransportError && raised.httpStatus === undefined;
        const error = settings.isOnce && isUnanswered ? outcomeUnknown() : raised;
        throw error instanceof Error ? Object.assign(error, { params: told }) : error;
      }
    }
  }

  private async send(fields: Fields, told: ToldFields, settings: PostSettings, cancelled?: AbortSignal): Promise<Reply> {
    const startedAt = Date.now();
    const httpIpcToken = String(await (this.token ??= this.ask("token", this.road.getToken)));
    const form = new URLSearchParams({ ...fields, httpIpcToken, requestTime: told.requestTime }).toString();
    // Not always: a header of our own costs a page a second request, in which its browser asks whether it may send it.
    const proof = form.length > longestWithoutToken && { Authorization: `Bearer ${httpIpcToken}` };
    const headers = { "Content-Type": "application/x-www-form-urlencoded", ...proof };

    const sending = withRetries(settings, cancelled, async (timeout) => {
      const port = await (this.port ??= this.ask("port", this.road.getPort)); // each time: the service may have been started anew
      return this.road.post(`http://127.0.0.1:${port}/invoke?r=${told.r}`, form, { headers, timeout, signal: cancelled });
    });
    log.info(`post params /invoke params.method = ${fields.method}`, told); // while the service is at work
    const reply = await sending;

    const { requestCostedTime, handleCostedTime, responseStartTime } = reply.params;
    const now = Date.now();
    log.info(
      `api method-${fields.method} total[${now - startedAt}ms] send[${requestCostedTime}ms] handle[${handleCostedTime}ms] ` +
        `receive[${now - responseStartTime}ms] await[${fields.withoutRemoteAwait}]`,
    );
    return reply;
  }

  /** The first calls share one question; a failed one is asked again by the next call. */
  private async ask<Value>(what: "token" | "port", question: () => Value | Promise<Value>): Promise<Value> {
    const askedAt = Date.now();
    try {
      const answer = await Promise.resolve().then(question); // a failure at once would be forgotten before it is remembered
      if (what === "port") log.info(`get node svr port costed time ${Date.now() - askedAt}ms port is ${String(answer)}`);
      return answer;
    } catch (error) {
      this[what] = undefined;
      throw error;
    }
  }
}

function shownArguments(params: string, secret: readonly number[] = []): string {
  if (secret.length === 0) return params;
  return writeJson((JSON.parse(params) as unknown[]).map((argument, place) => (secret.includes(place) ? "***" : argument)));
}
