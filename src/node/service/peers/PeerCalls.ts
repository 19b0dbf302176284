import { Agent } from "node:http";
import { connect } from "node:net";
import { Logger } from "@/common/logsink";
import { type Answer, exchange, readWhole, type Request, type Way } from "@/common/node/exchange";
import { parsePeerAddress, type PeerMessage, type PeerTimes } from "@/node/service/peers/P2PRequest";

const connectMs = 300;
const answerMs = 1_000;
export const mostMessageBytes = 64 * 1024;

/** The machine gives as many chunks as it wants to. */
export class PeerBusyError extends Error {}

/** Asks colleagues' machines. No proxy leads there. */
export class PeerCalls {
  private readonly log = new Logger("node/service/p2p/PeerCalls");
  /** Keeps no connection: the other side may close it just when it is used again. */
  private readonly agent = new Agent();

  constructor(
    /** Where requests leave from; empty: where the system thinks best. */
    private readonly localAddress: string,
    private readonly times: PeerTimes,
  ) {}

  /** Those at which something listens. */
  async scanIPAddressList(addresses: readonly string[]): Promise<string[]> {
    const areReachable = await Promise.all(addresses.map((address) => this.scanIPAddressAndPort(address)));
    return addresses.filter((_address, at) => areReachable[at]);
  }

  private scanIPAddressAndPort(address: string): Promise<boolean> {
    const place = parsePeerAddress(address);
    if (!place) return Promise.resolve(false);
    return new Promise((resolve) => {
      const socket = connect({ ...place, localAddress: this.way.localAddress });
      const limit = setTimeout(() => end(false), connectMs);
      const end = (isReachable: boolean): void => {
        clearTimeout(limit);
        socket.destroy();
        resolve(isReachable);
      };
      socket.once("connect", () => end(true)).on("error", () => end(false));
    });
  }

  async post(address: string, message: PeerMessage, signal?: AbortSignal): Promise<PeerMessage> {
    const answer = await this.send(address, message, { timeoutMs: answerMs, signal });
    const text = (await readWhole(answer, mostMessageBytes)).toString();
    const reply = this.parse(text);
    if (answer.status !== 200) throw new Error(typeof reply.ErrMsg === "string" ? reply.ErrMsg : `status ${answer.status}`);
    return reply;
  }

  /** A chunk, as it comes. */
  async fetchChunk(address: string, message: PeerMessage, signal: AbortSignal): Promise<Answer["body"]> {
    const { P2PDownloadIndexTimeout: timeoutMs, longestSilence: silenceMs } = this.times;
    const { status, body } = await this.send(address, message, { timeoutMs, silenceMs, signal });
    if (status === 200) return body;
    body.destroy();
    throw status === 500 ? new PeerBusyError("busy") : new Error(`status ${status}`);
  }

  private get way(): Way {
    return this.localAddress ? { agent: this.agent, localAddress: this.localAddress } : { agent: this.agent };
  }

  private async send(address: string, message: PeerMessage, limits: Partial<Request>): Promise<Answer> {
    if (!parsePeerAddress(address)) throw new Error("not the address of a colleague's machine");
    return await exchange(`http://${address}/`, { method: "POST", body: JSON.stringify(message), ...limits }, this.way);
  }

  private parse(text: string): PeerMessage {
    try {
      return (JSON.parse(text) as PeerMessage | null) ?? {};
    } catch {
      this.log.warn("P2PClient parse post response error: ", text.slice(0, 200));
      return {};
    }
  }
}
