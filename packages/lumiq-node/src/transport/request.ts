import type { LumiqEvent } from "../types/lumiqevent";

type Endpoint = { readonly host: string; readonly path: string; readonly port?: number };

/** The application's own way to the network. It fails when no answer comes; any answer says that the events have arrived. */
export type Post = (address: string, body: string) => Promise<void>;

/** The service asks for a session and makes nothing of it. */
const sessionId = "00000000000000000000000000000001";

/** Writes events as the usage-report service reads them. */
export class HttpRequest {
  private readonly address: string;

  constructor(
    { host, path, port }: Endpoint,
    isHttps: boolean,
    /** Stand in front of every send. */
    private readonly commonFields: Readonly<Record<string, unknown>>,
    private readonly post: Post,
  ) {
    this.address = `${isHttps ? "https" : "http"}://${host}${port ? `:${port}` : ""}${path}`;
  }

  async sendEvents(events: readonly LumiqEvent[]): Promise<true> {
    const data = { id: sessionId, start: Date.now(), status: 2, duration: 1000, pages: [], events };
    await this.post(this.address, JSON.stringify({ ...this.commonFields, msgs: [{ type: 2, data }] }));
    return true;
  }
}
