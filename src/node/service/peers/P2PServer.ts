import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Undo } from "@/common/cleanup";
import { Logger } from "@/common/logsink";
import { readWhole } from "@/common/node/exchange";
import { P2PErrMsg, P2PRequest } from "@/node/service/peers/P2PRequest";
import { mostMessageBytes } from "@/node/service/peers/PeerCalls";
import { countServerPort, getLocalIPAdress, nextPort } from "@/node/service/peers/peerPort";

export type PeerAnswers = {
  readonly handleGeneralRequest: (request: P2PRequest, response: ServerResponse) => Promise<void>;
};

/** Who reads nothing for so long gets nothing more. */
const longestSilenceMs = 60_000;
/** Strangers may open as many as they like, and the program needs files and connections of its own. */
const mostConnections = 200;
const takenPort = new Set(["EADDRINUSE", "EACCES"]);

/** Hears colleagues' machines. Whoever is signed in answers them. */
export class P2PServer {
  private readonly log = new Logger("node/service/p2p/P2PServer");
  private readonly server = createServer((request, response) => {
    this.take(request, response).catch((error: unknown) => {
      this.log.warn("a colleague gets no answer:", error);
      response.destroy();
    });
  });
  private answers: PeerAnswers | undefined;
  private macAddr: Promise<string> | undefined;
  private markStarted = (): void => {};
  /** Whether it listens or not. */
  readonly started = new Promise<void>((resolve) => (this.markStarted = resolve));

  constructor(
    private readonly getDeviceId: () => Promise<string>,
    /** The machine's address, for trying several on one; empty: that on the local network. */
    readonly fixedHost = "",
  ) {}

  /** Never fails: without it, files come from the company's storage alone. */
  async start(): Promise<void> {
    this.server.on("error", (error) => this.log.warn("P2PServer error: ", error.message));
    this.server.maxConnections = mostConnections;
    this.server.maxRequestsPerSocket = 1; // answers that wait behind another never hear that the connection has ended
    try {
      this.server.setTimeout(longestSilenceMs);
      await this.listen(countServerPort(await this.getMacAddress()));
      this.log.info("P2PServer started: ", this.serverAddress);
    } catch (error) {
      this.log.error("colleagues can't get files from this machine:", error);
    }
    this.markStarted();
  }

  close(): void {
    this.server.close();
    this.server.closeAllConnections();
  }

  /** Where colleagues find it; empty while they can't. The machine may change its network at any time. */
  get serverAddress(): string {
    const place = this.server.address() as AddressInfo | null;
    const host = this.fixedHost || getLocalIPAdress();
    return place && host ? `${host}:${place.port}` : "";
  }

  getMacAddress(): Promise<string> {
    return (this.macAddr ??= this.getDeviceId());
  }

  answerWith(answers: PeerAnswers): Undo {
    this.answers = answers;
    return () => {
      if (this.answers === answers) this.answers = undefined;
    };
  }

  private async listen(firstPort: number): Promise<void> {
    for (let port = firstPort; ;) {
      try {
        this.server.listen(port, this.fixedHost || "0.0.0.0");
        await once(this.server, "listening");
        return;
      } catch (error) {
        this.log.info(`port ${port} invaild: `, (error as Error).message);
        port = nextPort(port);
        if (!takenPort.has(String((error as NodeJS.ErrnoException).code)) || port === firstPort) throw error;
      }
    }
  }

  private async take(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.method !== "POST") return handleError(response, P2PErrMsg.InvaildMethod);
    const text = (await readWhole({ status: 0, headers: {}, body: request }, mostMessageBytes)).toString();
    const asked = P2PRequest.parse(text, request.socket.remoteAddress ?? "");
    if (!asked) return handleError(response, P2PErrMsg.UnknownAction);
    if (!this.answers) return handleError(response, P2PErrMsg.FileNotFound);
    return await this.answers.handleGeneralRequest(asked, response);
  }
}

export function handleError(response: ServerResponse, ErrMsg: string): void {
  response.writeHead(404).end(JSON.stringify({ ErrMsg }));
}
