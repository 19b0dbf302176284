import type { RecordType, Sendable } from "@/node/model/logic_model/record";

export type RequestOptions = {
  readonly timeoutMs?: number;
  /** Where the server is, when its name can't be found. */
  readonly ipAddress?: string;
  /** Cancels the request, which then yields nothing. */
  readonly signal?: AbortSignal;
};

/** What an endpoint needs of the drive service's client. */
export interface RestClient {
  post(
    path: string,
    body: Readonly<Record<string, unknown>>,
    transform?: (text: string) => unknown,
    options?: RequestOptions,
  ): Promise<{ readonly body?: unknown } | undefined>;
}

export type Endpoint<Request, Reply> = (client: RestClient, request: Request, options?: RequestOptions) => Promise<Reply>;

/** One call of the server, "<group>/<cgi>": a request record goes out, the reply's body comes back as a record. */
export const defineEndpoint =
  <Request extends Sendable, Reply>(path: string, reply: RecordType<Reply>): Endpoint<Request, Reply> =>
  async (client, request, options) => {
    const form = request.convertToBigIntSafeJsonObject();
    const received = await client.post(path, form, reply.restTransformResponse, options);
    if (typeof received?.body !== "object" || received.body === null) throw new Error(`no reply body from ${path}`);
    return reply.createFromBigIntSafeJsonObject(received.body);
  };
