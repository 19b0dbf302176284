import { bigIntSafeJsonParse } from "@/node/model/logic_model/bigIntSafeJson";
import type { RecordType, Sendable } from "@/node/model/logic_model/record";

type Transform = (text: string) => unknown;

/** What an endpoint needs of the drive service's client. */
export interface RestClient {
  post(
    path: string,
    body: Record<string, unknown>,
    transform: Transform,
    timeoutMs?: number,
  ): Promise<{ readonly body?: unknown }>;
}

export type Endpoint<Request, Reply> = (client: RestClient, request: Request, timeoutMs?: number) => Promise<Reply>;

/** One call of the server, "<group>/<cgi>": a request record goes out, the reply's body comes back as a record. */
export const defineEndpoint =
  <Request extends Sendable, Reply>(path: string, reply: RecordType<Reply>): Endpoint<Request, Reply> =>
  async (client, request, timeoutMs) => {
    const { body } = await client.post(path, request.convertToBigIntSafeJsonObject(), bigIntSafeJsonParse, timeoutMs);
    if (typeof body !== "object" || body === null) throw new Error(`no reply body from ${path}`);
    return reply.createFromBigIntSafeJsonObject(body);
  };
