import { bigIntSafeJsonParse } from "@/node/model/logic_model/bigIntSafeJson";
import type { RecordType, Sendable } from "@/node/model/logic_model/record";

/** What an endpoint needs of the drive service's client. */
export interface RestClient {
  post(path: string, body: Record<string, unknown>, transform: (text: string) => unknown): Promise<{ readonly body?: unknown }>;
}

export type Endpoint<Request, Reply> = (client: RestClient, request: Request) => Promise<Reply>;

/** One call of the server, "<group>/<cgi>": a request record goes out, the reply's body comes back as a record. */
export const defineEndpoint =
  <Request extends Sendable, Reply>(path: string, reply: RecordType<Reply>): Endpoint<Request, Reply> =>
  async (client, request) => {
    const { body } = await client.post(path, request.convertToBigIntSafeJsonObject(), bigIntSafeJsonParse);
    if (typeof body !== "object" || body === null) throw new Error(`no reply body from ${path}`);
    return reply.createFromBigIntSafeJsonObject(body);
  };
