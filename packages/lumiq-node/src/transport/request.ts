import { Agent, type ClientRequest, type IncomingMessage, request as requestPlain } from "node:http";
import { Agent as SecureAgent, request as requestSecure } from "node:https";
import type { LumiqEvent } from "../types/lumiqevent";

export type Endpoint = { readonly host: string; readonly path: string; readonly port?: number };

/** The service asks for a session and makes nothing of it. */
const sessionId = "00000000000000000000000000000001";
/** Idle for that long, a connection is given up. */
const idleMs = 2000;

/** The way to the usage-report service: one connection a send, a few at a time. */
export class HttpRequest {
  private readonly agent: Promise<Agent>;

  constructor(
    private readonly endpoint: Endpoint,
    private readonly isHttps: boolean,
    /** Stand in front of every send. */
    private readonly commonFields: Readonly<Record<string, unknown>>,
    proxy?: string,
  ) {
    this.agent = proxy ? tunnelThrough(proxy) : Promise.resolve(this.directAgent());
  }

  /** Any answer says that the events have arrived. */
  async sendEvents(events: readonly LumiqEvent[]): Promise<true> {
    const data = { id: sessionId, start: Date.now(), status: 2, duration: 1000, pages: [], events };
    const body = JSON.stringify({ ...this.commonFields, msgs: [{ type: 2, data }] });
    const agent = await this.agent;
    await new Promise<void>((resolve, reject) => {
      const request = this.open(agent, (response) => {
        response.on("error", reject).resume();
        resolve();
      });
      request.on("error", reject);
      request.on("timeout", () => request.destroy(new Error("the usage-report service does not answer")));
      request.end(body);
    });
    return true;
  }

  private open(agent: Agent, onResponse: (response: IncomingMessage) => void): ClientRequest {
    const request = this.isHttps ? requestSecure : requestPlain;
    return request({ ...this.endpoint, method: "POST", agent, timeout: idleMs }, onResponse);
  }

  private directAgent(): Agent {
    const options = { keepAlive: false, maxSockets: 20, timeout: idleMs };
    return this.isHttps ? new SecureAgent(options) : new Agent(options);
  }
}

async function tunnelThrough(proxy: string): Promise<Agent> {
  const { HttpsProxyAgent } = await import("https-proxy-agent");
  return new HttpsProxyAgent(proxy);
}
