import { WebSocket } from "ws";
import type { Undo } from "@/common/cleanup";
import type { SessionFields } from "@/common/contract/account";
import type { AdminServerAddress } from "@/common/contract/restManager";
import { Events } from "@/common/events";
import { Logger } from "@/common/logsink";
import type { HttpRoad } from "@/common/node/HttpRoad";
import { outOfSession, sessionToRenew } from "@/common/wire/session";
import { parseJSON, type JsonRecord, type SocketSpeech } from "@/main/notices/frames";

/** Of a handshake, a hello and a keep-alive: a connection that died in silence is noticed by nothing else. */
const answerLimitMs = 10_000;
/** So many failures in a row are followed by the next try at once. */
const quickRetries = 3;
const retryMs = 30_000;
/** A server that lets everybody in and closes again is not asked without a pause. */
const pauseAfterOpenMs = 1_000;
const mostRenewals = 6;

export type ConnectionNeeds = {
  readonly speech: SocketSpeech;
  readonly session: SessionFields;
  readonly road: Pick<HttpRoad, "findAgent" | "learnFrom">;
  readonly findServer: () => Promise<AdminServerAddress | undefined>;
  /** Signs in anew as Halyx knows the member. Its answer says nothing of success. */
  readonly renewSession: () => Promise<unknown>;
  /** A member at the sign-in page brings a session of his own. */
  readonly isSigningIn: () => boolean;
  readonly isStandalone: () => Promise<boolean>;
};

type ConnectionEvents = {
  "event-received": (notice: JsonRecord) => void;
  /** Notices flow again after a break. Nobody tells what has changed meanwhile. */
  resumed: () => void;
  /** The server has taken the session. */
  welcomed: () => void;
  /** It has answered a keep-alive for the first time since. */
  proven: () => void;
};

/** The socket on which a server tells the member's changes. It comes back by itself until it is ended. */
export class Connection {
  private readonly log = new Logger("Connection");
  private readonly events = new Events<ConnectionEvents>();
  private readonly ended = new AbortController();
  private readonly keepAliveTimer: NodeJS.Timeout;
  private retryTimer?: NodeJS.Timeout;
  private renewalTimer?: NodeJS.Timeout;
  /** Runs while the answer to a hello or a keep-alive is awaited. */
  private answerTimer?: NodeJS.Timeout;
  private isConnecting = false;
  private socket?: WebSocket;
  /** The last hello, which holds the session that the server knows this socket by. */
  private hello = "";
  private retries = 0;
  /** Sign-ins since the server has last taken the session. */
  private renewals = 0;
  private isRenewing = false;
  private hasBreak = false;
  private isProven = false;

  constructor(private readonly needs: ConnectionNeeds) {
    this.keepAliveTimer = setInterval(() => this.keepsock(), needs.speech.keepAliveMs);
  }

  on<Name extends keyof ConnectionEvents>(name: Name, handler: ConnectionEvents[Name]): Undo {
    return this.events.on(name, handler);
  }

  async connect(): Promise<void> {
    if (this.isConnecting || this.socket || this.ended.signal.aborted) return;
    this.isConnecting = true;
    clearTimeout(this.retryTimer);
    try {
      const { url, cacertPath } = (await this.needs.findServer()) ?? { url: "", cacertPath: "" };
      if (!url) throw new Error("the address of the drive server is not known");
      const address = url.replace(/^http/, "ws") + this.needs.speech.path;
      const agent = await this.needs.road.findAgent(address, cacertPath);
      if (!this.ended.signal.aborted) this.attach(new WebSocket(address, { agent, handshakeTimeout: answerLimitMs }));
    } catch (error) {
      this.log.error("Proxy.getProxyConfig error", error);
      this.retryLater(0);
    } finally {
      this.isConnecting = false;
    }
  }

  /** The network is back. A socket from before may be dead without a word, and earlier failures say nothing about the server. */
  networkReturned(): void {
    this.retries = 0;
    this.reconnect();
  }

  /** Gives the socket up, if there is one, for a new one. */
  reconnect(): void {
    if (this.socket) this.drop(this.socket);
    else void this.connect();
  }

  disconnect(): void {
    this.ended.abort();
    clearInterval(this.keepAliveTimer);
    for (const timer of [this.retryTimer, this.renewalTimer, this.answerTimer]) clearTimeout(timer);
    const { socket } = this;
    this.socket = undefined;
    socket?.terminate();
  }

  /** Asks whether the server still hears us. */
  keepsock(): void {
    if (this.socket?.readyState !== WebSocket.OPEN) {
      this.log.info("keepSockFlag keepsockFlag 5s reConnecting");
      return void this.connect();
    }
    this.socket.send(this.needs.speech.writeKeepAlive(this.needs.session));
    this.awaitAnswer();
  }

  /** Says hello again when the session is another one than the server knows: after a renewal, a sign-in, a change of company. */
  request(): void {
    const hello = this.needs.speech.writeHello(this.needs.session);
    if (this.socket?.readyState !== WebSocket.OPEN || hello === this.hello) return;
    if (!this.isRenewing) this.renewals = 0;
    clearTimeout(this.renewalTimer);
    this.hello = hello;
    this.socket.send(hello);
    this.awaitAnswer();
  }

  private awaitAnswer(): void {
    clearTimeout(this.answerTimer);
    this.answerTimer = setTimeout(() => this.reconnect(), answerLimitMs);
  }

  private attach(socket: WebSocket): void {
    this.socket = socket;
    let wasOpen = false;
    socket.on("open", () => {
      wasOpen = true;
      this.hello = "";
      this.request();
    });
    socket.on("message", (data: Buffer) => {
      if (socket === this.socket) this.receive(data.toString());
    });
    socket.on("error", (error) => {
      if (socket !== this.socket) return;
      this.log.warn("the notices socket has failed:", error);
      this.needs.road.learnFrom(error);
      this.drop(socket, wasOpen);
    });
    socket.on("close", () => this.drop(socket, wasOpen));
  }

  private drop(socket: WebSocket, wasOpen = true): void {
    if (socket !== this.socket) return;
    this.socket = undefined;
    clearTimeout(this.answerTimer);
    this.answerTimer = undefined;
    socket.terminate();
    this.retryLater(wasOpen ? pauseAfterOpenMs : 0);
  }

  private retryLater(leastMs: number): void {
    if (this.ended.signal.aborted) return;
    this.hasBreak = true;
    const waitMs = this.retries < quickRetries ? leastMs : retryMs;
    if (this.retries < quickRetries) this.retries++;
    clearTimeout(this.retryTimer);
    this.retryTimer = setTimeout(() => void this.connect(), waitMs);
  }

  private receive(text: string): void {
    this.retries = 0;
    // Its message may quote what people have written.
    const parse = (json: unknown): JsonRecord =>
      parseJSON(json, (error) => this.log.error("parseJSON error", (error as Error).name));
    const { scene, content } = parse(text);
    if (scene !== "notify") return this.takeAnswer(parse(content));
    this.renewals = 0;
    if (typeof content === "string" && content !== "")
      this.events.emit("event-received", parse(Buffer.from(content, "base64").toString()));
  }

  private takeAnswer(answer: JsonRecord): void {
    const { head } = answer;
    const isAwaited = this.answerTimer !== undefined;
    clearTimeout(this.answerTimer);
    this.answerTimer = undefined;
    const ret = (head as { readonly ret?: unknown } | undefined)?.ret;
    if (ret === 0) this.welcome();
    else if (ret === outOfSession) this.renewSoon();
    else if (ret === sessionToRenew) void this.needs.isStandalone().then((isStandalone) => isStandalone || this.renewSoon());
    else if (isAwaited && this.needs.speech.isKeptAlive(answer)) this.takeKeptAlive();
    else if (isAwaited) this.reconnect();
  }

  private takeKeptAlive(): void {
    this.renewals = 0;
    if (this.isProven) return;
    this.isProven = true;
    this.events.emit("proven");
  }

  private welcome(): void {
    this.log.info("login success");
    this.renewals = 0;
    this.isProven = false;
    this.events.emit("welcomed");
    if (!this.hasBreak) return;
    this.hasBreak = false;
    this.events.emit("resumed");
  }

  /** The first time at once. A server that takes none of the new sessions either is left in peace until another sign-in. */
  private renewSoon(): void {
    this.hasBreak = true;
    if (this.needs.isSigningIn() || this.isRenewing || this.renewals === mostRenewals || this.ended.signal.aborted) return;
    this.log.info("session timeout, now try socket silentLogin");
    clearTimeout(this.renewalTimer);
    this.renewalTimer = setTimeout(() => void this.renew(), this.renewals++ === 0 ? 0 : retryMs);
  }

  private async renew(): Promise<void> {
    const before = this.hello;
    this.isRenewing = true;
    try {
      await this.needs.renewSession();
    } catch (error) {
      this.log.error("the session could not be renewed", error);
    }
    this.request();
    this.isRenewing = false;
    if (this.hello === before) this.renewSoon();
  }
}
