import type { Undo } from "@/common/cleanup";
import { ErrorCode } from "@/common/error/errorMsgConfig";
import { InvokeError } from "@/common/invoke/Error";
import { withRetries, type RetrySettings } from "@/common/invoke/retry";
import { Logger } from "@/common/logsink";

/** Where a process finds the local service. */
export type ServiceRoad = {
  /** The run's token. Asked for once, and again when the service refuses it. */
  readonly getToken: () => string | number | Promise<string | number>;
  /** Waits until the service is ready. */
  readonly getPort: () => number | Promise<number>;
  /** The service was started anew, perhaps at another port. */
  readonly onRestart: (listener: () => void) => Undo | void;
  /** With what this kind of process has: pages with `fetch`, Node with its own client. */
  readonly post: PostForm;
};

/** Answers the reply envelope; anything else is a `TransportError`. A `timeout` of 0 is none. */
export type PostForm = (
  address: string,
  body: URLSearchParams,
  limits: { readonly timeout: number; readonly signal?: AbortSignal },
) => Promise<Reply>;

export type Fields = { readonly method: string; readonly params: string; readonly withoutRemoteAwait?: "true" };

/** What `POST /invoke` answers. */
export type Reply = {
  readonly head: { readonly cgi: string; readonly ret: number; readonly msg: string };
  readonly body?: unknown;
  readonly params: {
    readonly requestCostedTime?: number;
    readonly handleCostedTime?: number;
    readonly responseStartTime: number;
  };
};

const mostReposts = 3;
const log = new Logger("common/invoke");

/** Posts calls to the local service. */
export class API {
  private port?: Promise<number>;
  private token?: Promise<string | number>;

  constructor(private readonly road: ServiceRoad) {
    road.onRestart(() => {
      log.error("receive NodeSvrRestart");
      this.port = undefined;
    });
  }

  /** The body of the reply. A call that is refused again and again for its token completes with an empty record. */
  async post(fields: Fields, settings: RetrySettings, cancelled?: AbortSignal): Promise<unknown> {
    for (let reposts = 0; ; reposts++) {
      const reply = await this.send(fields, settings, cancelled);
      const { ret, msg } = reply.head;
      if (ret === ErrorCode.OutSession) {
        log.error("API:post, /invoke, params:", fields, `, __retryNum ${reposts} outsession`);
        this.token = undefined;
        if (reposts < mostReposts) continue;
      } else if (ret !== 0) {
        log.error("API:post, /invoke, reply:", reply);
        throw new InvokeError(msg, { code: ret });
      }
      return reply.body;
    }
  }

  private async send(fields: Fields, settings: RetrySettings, cancelled?: AbortSignal): Promise<Reply> {
    const startedAt = Date.now();
    const httpIpcToken = String(await (this.token ??= this.ask("token", this.road.getToken)));
    const body = new URLSearchParams({ ...fields, httpIpcToken, requestTime: String(startedAt) });

    const sending = withRetries(settings, cancelled, async (timeout) => {
      const port = await (this.port ??= this.ask("port", this.road.getPort)); // each time: the service may have been started anew
      const address = `http://127.0.0.1:${port}/invoke?r=${Math.floor(Math.random() * 1e13)}${Date.now()}`;
      return this.road.post(address, body, { timeout, signal: cancelled });
    });
    log.info(`post params /invoke params.method = ${fields.method}`, fields); // while the service is at work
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
      const answer = await question();
      if (what === "port") log.info(`get node svr port costed time ${Date.now() - askedAt}ms port is ${String(answer)}`);
      return answer;
    } catch (error) {
      this[what] = undefined;
      throw error;
    }
  }
}
