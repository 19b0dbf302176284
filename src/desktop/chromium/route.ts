/*
 * Opens a session's connections and remembers them, so that a change of proxy can end them all.
 * `request` picks one of three agents by the scheme and the proxy, and each agent gets its sockets
 * from `connect` or `connectDirectly` instead of opening them itself. TLS is laid over the
 * finished connection by `ServerTrust`, whichever way that connection took. The sockets pass
 * through `keep`, and `close` works on what is collected there.
 */
import { EventEmitter } from "node:events";
import { Agent, type ClientRequest, type OutgoingHttpHeaders, request as httpRequest } from "node:http";
import { Agent as SecureAgent, request as httpsRequest } from "node:https";
import { connect, type Socket } from "node:net";
import { callbackify } from "node:util";
import { isLoopback } from "@/common/node/isLoopback";
import type { ServerTrust } from "@/desktop/chromium/serverTrust";

type ProxyLogin = { readonly username: string; readonly password: string };
type RequestHead = { readonly method?: string; readonly headers: OutgoingHttpHeaders };
export type HostResolver = (host: string, port: number) => { readonly host: string; readonly port: number };

/** How one session reaches the network: directly, or through the company's proxy. */
export class Route {
  /** Asked at each connection, so that a changed setting counts at once. */
  proxyLogin: (() => Promise<ProxyLogin | undefined>) | undefined;
  /**
   * The text last accepted, by which `setProxy` tells a new proxy from a repeated setting.
   */
  private rules = "";
  private bypass: readonly string[] = [];
  private proxy: URL | undefined;
  private readonly sockets = new Set<Socket>();
  private readonly plainAgent = agentOver(new Agent({ keepAlive: true }), (host, port) => this.connect(host, port));
  /**
   * The proxy carries encrypted bytes only, and the certificate is judged for the target's host
   * and port, not for those of the proxy.
   */
  private readonly secureAgent = agentOver(new SecureAgent({ keepAlive: true }), async (host, port) =>
    this.trust.secure(await this.connect(host, port), host, port),
  );
  /**
   * Leads to the proxy itself. `connect` would look for a proxy on the way to the proxy.
   */
  private readonly proxyAgent = agentOver(new Agent({ keepAlive: true }), (host, port) => this.connectDirectly(host, port));

  constructor(
    private readonly trust: ServerTrust,
    private readonly resolveHost: HostResolver,
  ) {}

  /** The next connection goes the new way; those of the old way end. */
  setProxy({ rules, bypass }: { readonly rules: string; readonly bypass: string }): void {
    // Parsed and checked before anything is stored: a faulty address throws and leaves the old
    // setting in force.
    const proxy = rules ? new URL(rules) : undefined;
    if (proxy && !(proxy.hostname && /^(http|socks5):$/.test(proxy.protocol))) throw new Error(`not a proxy address: ${rules}`);
    // Stored even when the rules are the same, so a new bypass list counts for the next connection
    // while the open ones stay.
    this.bypass = bypass.split(",");
    if (rules === this.rules) return;
    this.rules = rules;
    this.proxy = proxy;
    this.close();
  }

  close(): void {
    for (const agent of [this.plainAgent, this.secureAgent, this.proxyAgent]) agent.destroy(); // or it would use a dead one again
    for (const socket of this.sockets) socket.destroy();
  }

  /** A connection that carries to the host whatever is written to it. */
  async connect(host: string, port: number): Promise<Socket> {
    const proxy = this.proxyFor(host);
    const socket = proxy
      ? this.keep(await connectThrough(proxy, await this.proxyLogin?.(), host, port))
      : await this.connectDirectly(host, port);
    // `proxyFor` hands out the same URL object as long as the setting stands, so comparing
    // references is enough. Login and handshake take time, and a socket that arrives after a
    // change would belong to the old way.
    if (proxy === this.proxyFor(host)) return socket;
    socket.destroy(); // the setting has changed meanwhile
    return this.connect(host, port);
  }

  /** Not yet ended: the caller writes the body. */
  async request(url: URL, head: RequestHead): Promise<ClientRequest> {
    // Needs no case for a proxy, since the secure agent gets its connection from `connect`, which
    // builds the tunnel where one is due.
    if (url.protocol === "https:") return httpsRequest(url, { ...head, agent: this.secureAgent });
    const proxy = this.proxyFor(bareHost(url.hostname));
    if (proxy?.protocol !== "http:") return httpRequest(url, { ...head, agent: this.plainAgent });
    // Company proxies want plain requests as such and often refuse a tunnel to port 80.
    const headers = { host: url.host, ...head.headers, ...loginHeader(await this.proxyLogin?.()) };
    return httpRequest(proxy, { ...head, headers, path: url.href, agent: this.proxyAgent });
  }

  /**
   * Undefined means the direct way. `<local>` fits a host without point or colon: "intranet" does,
   * "drive.test" does not. Other entries must equal the host exactly.
   */
  private proxyFor(host: string): URL | undefined {
    const isBypassed = this.bypass.some((entry) => (entry === "<local>" ? !/[.:]/.test(host) : entry === host));
    return isLoopback(host) || isBypassed ? undefined : this.proxy;
  }

  private async connectDirectly(host: string, port: number): Promise<Socket> {
    // Kept before it stands, so that `close` also ends an attempt still under way.
    const socket = this.keep(connect({ ...this.resolveHost(host, port), noDelay: true }));
    return opened(socket, "connect");
  }

  private keep(socket: Socket): Socket {
    this.sockets.add(socket);
    socket.once("close", () => this.sockets.delete(socket));
    // Stays for the socket's whole life. An "error" event without a listener would be thrown and
    // could end the process.
    socket.on("error", () => socket.destroy());
    return socket;
  }
}

/** Waits for the event that says that the connection stands. */
export function opened<S extends Socket>(socket: S, event: "connect" | "secureConnect"): Promise<S> {
  // The first event decides, as a promise settles once; a "close" after success changes nothing.
  // "close" is needed beside "error" because `destroy()` without an error emits no "error".
  return new Promise((resolve, reject) => {
    socket.once(event, () => resolve(socket));
    socket.once("error", reject);
    socket.once("close", () => reject(new Error("the connection was closed")));
  });
}

/** An address of version 6 stands in brackets inside a URL. */
export function bareHost(hostname: string): string {
  return hostname.replace(/^\[|\]$/g, "").toLowerCase();
}

async function connectThrough(proxy: URL, login: ProxyLogin | undefined, host: string, port: number): Promise<Socket> {
  if (proxy.protocol === "http:") return tunnel(proxy, login, host, port);
  // Encoded, or a sign such as "@" in the password would end the login part too early: "p@ss"
  // becomes "p%40ss".
  const user = login ? `${encodeURIComponent(login.username)}:${encodeURIComponent(login.password)}@` : "";
  const { SocksProxyAgent } = await import("socks-proxy-agent"); // late: it costs each start 60 ms
  const agent = new SocksProxyAgent(`socks5h://${user}${proxy.host}`); // "h": the proxy looks the name up
  // There is no request to hand over, so a bare emitter takes its place. TLS is left to whoever
  // asked for the connection.
  return agent.connect(new EventEmitter() as ClientRequest, { host, port, secureEndpoint: false });
}

function tunnel(proxy: URL, login: ProxyLogin | undefined, host: string, port: number): Promise<Socket> {
  // A host with colons goes in brackets, so that the port can be told from the address.
  const target = `${host.includes(":") ? `[${host}]` : host}:${port}`;
  const headers = { host: target, ...loginHeader(login) };
  return new Promise((resolve, reject) => {
    // No agent: after CONNECT the socket belongs to the tunnel and must not return to a pool.
    const request = httpRequest(proxy, { method: "CONNECT", path: target, headers, agent: false });
    request.once("error", reject);
    request.once("connect", (response, socket: Socket, head) => {
      // These bytes came along with the proxy's answer but already belong to the target's stream,
      // so they are put back to be read first.
      if (head.length > 0) socket.unshift(head);
      if (response.statusCode === 200) return resolve(socket);
      socket.destroy();
      return reject(new Error(`the proxy refused the way to ${target} with status ${response.statusCode}`));
    });
    request.end();
  });
}

function loginHeader(login: ProxyLogin | undefined): Record<string, string> {
  if (!login) return {};
  return { "proxy-authorization": `Basic ${Buffer.from(`${login.username}:${login.password}`).toString("base64")}` };
}

function agentOver<A extends Agent>(agent: A, open: (host: string, port: number) => Promise<Socket>): A {
  const openWithCallback = callbackify(open);
  // Returning undefined tells Node that the socket will come through the callback. `callbackify`
  // turns a rejection into the callback's error, which then reaches the request.
  agent.createConnection = (options, done) => {
    openWithCallback(String(options.host), Number(options.port), (error, socket) => done?.(error, socket));
    return undefined;
  };
  return agent;
}
