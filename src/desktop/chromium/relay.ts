import { randomBytes, timingSafeEqual } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { Socket } from "node:net";
import { pipeline, type Duplex } from "node:stream";
import { TLSSocket } from "node:tls";
import { OwnCertificate } from "@/desktop/chromium/ownCertificate";
import { bareHost, type Route } from "@/desktop/chromium/route";
import { closeAtOnce, listenOnLoopback } from "@/desktop/loopbackServer";
import type { ServerTrust } from "@/desktop/chromium/serverTrust";

/** Answered by the relay itself: a browser process asks for it to learn its login. */
export const loginAddress = "http://relay.invalid/";

/** What Chromium would tell its maker by itself: of updates, forms, visited pages. No page needs these hosts. */
const makersHosts = new Set([
  "clients2.google.com",
  "clientservices.googleapis.com",
  "content-autofill.googleapis.com",
  "optimizationguide-pa.googleapis.com",
  "redirector.gvt1.com",
  "safebrowsing.googleapis.com",
  "update.googleapis.com",
]);

const tunnelStands = "HTTP/1.1 200 Connection Established\r\n\r\n";

/** Headers that belong to one connection and not to the request that it carries. */
const connectionHeaders = new Set(["connection", "keep-alive", "proxy-connection", "proxy-authorization"]);

/**
 * All traffic of the browser processes goes out here. Each logs in under its session's name, since Chromium takes its proxy
 * only at start while a session's proxy changes at run time, and so that no other program can go out under the company's
 * account.
 */
export class Relay {
  readonly password = randomBytes(24).toString("base64url");
  readonly certificate = new OwnCertificate();
  private logins: Promise<unknown> = Promise.resolve();
  private readonly routes = new Map<string, Route>();
  private readonly server = createServer((request, response) => void this.answer(request, response));

  constructor(private readonly trust: ServerTrust) {
    this.server.on("connect", (request: IncomingMessage, client: Duplex, head: Buffer) => {
      client.on("error", () => client.destroy());
      this.openTunnel(request, client, head).catch(() => refuse(client, "502 Bad Gateway"));
    });
  }

  listen(): Promise<number> {
    return listenOnLoopback(this.server);
  }

  /** `user` is the session's name at the relay; it must hold no colon. */
  addSession(user: string, route: Route): void {
    this.routes.set(user, route);
  }

  /** Until then a request without a login waits: asked for one too early, the browser would show a dialog. */
  expectLogin(login: Promise<unknown>): void {
    this.logins = Promise.allSettled([this.logins, login]);
  }

  close(): void {
    closeAtOnce(this.server);
    for (const route of this.routes.values()) route.close();
  }

  private routeOf(request: IncomingMessage): Route | undefined {
    const [, text = ""] = /^Basic (.+)$/i.exec(request.headers["proxy-authorization"] ?? "") ?? [];
    const [, user = "", password = ""] = /^([^:]*):(.*)$/s.exec(Buffer.from(text, "base64").toString()) ?? [];
    const [given, wanted] = [Buffer.from(password), Buffer.from(this.password)];
    return given.length === wanted.length && timingSafeEqual(given, wanted) ? this.routes.get(user) : undefined;
  }

  private async openTunnel(request: IncomingMessage, client: Duplex, head: Buffer): Promise<void> {
    const route = this.routeOf(request);
    if (!route) await this.logins;
    if (!route) return refuse(client, '407 Proxy Authentication Required\r\nProxy-Authenticate: Basic realm="relay"');
    const [, name = "", portText] = /^(.+):(\d+)$/.exec(request.url ?? "") ?? [];
    const [host, port] = [bareHost(name), Number(portText)];
    if (makersHosts.has(host)) return refuse(client, "403 Forbidden");
    const connection = await route.connect(host, port);
    if (head.length > 0) client.unshift(head);
    if (!this.trust.isCompany(host, port)) {
      client.write(tunnelStands);
      return join(client, connection);
    }
    const server = await this.trust.secure(connection, host, port);
    const certificate = await this.certificate.pem();
    client.write(tunnelStands);
    // Chromium knows the hash of this key and so takes our word for the server's certificate.
    join(new TLSSocket(client as Socket, { isServer: true, ALPNProtocols: ["http/1.1"], ...certificate }), server);
  }

  /** Plain http: the request line holds the whole address. */
  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const route = this.routeOf(request);
    if (!route) {
      if (request.url !== loginAddress) await this.logins;
      response.writeHead(407, { "proxy-authenticate": 'Basic realm="relay"' }).end();
      return;
    }
    if (request.url === loginAddress) {
      response.writeHead(200, { "content-type": "text/html" }).end("<title>relay</title>");
      return;
    }
    try {
      const headers = Object.fromEntries(Object.entries(request.headers).filter(([name]) => !connectionHeaders.has(name)));
      const onward = await route.request(new URL(request.url ?? ""), { method: request.method, headers });
      onward.once("error", () => response.destroy());
      onward.once("response", (answer) => {
        if (answer.statusCode === 407) {
          onward.destroy();
          response.destroy(); // the company's proxy refuses; Chromium would take it for our refusal
          return;
        }
        response.writeHead(answer.statusCode ?? 502, answerHeaders(answer));
        pipeline(answer, response, () => {});
      });
      pipeline(request, onward, () => {});
    } catch {
      response.writeHead(502).end();
    }
  }
}

function answerHeaders(answer: IncomingMessage): string[] {
  const { rawHeaders } = answer; // name, value, name, value …: keeps repeated ones apart
  const isKept = (_: string, at: number): boolean => !connectionHeaders.has((rawHeaders[at - (at % 2)] ?? "").toLowerCase());
  return rawHeaders.filter(isKept);
}

function refuse(client: Duplex, status: string): void {
  client.end(`HTTP/1.1 ${status}\r\nContent-Length: 0\r\n\r\n`);
}

/** Both ways, until both have ended or one breaks. */
function join(one: Duplex, other: Duplex): void {
  pipeline(one, other, () => {});
  pipeline(other, one, () => {});
}
