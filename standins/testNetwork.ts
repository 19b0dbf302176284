import { once } from "node:events";
import { createServer, type IncomingMessage, request, type RequestListener } from "node:http";
import { createServer as createSecureServer } from "node:https";
import { type AddressInfo, connect, createServer as createSocketServer, type Server, type Socket } from "node:net";
import type { Duplex } from "node:stream";
import { Cleanup } from "@/common/cleanup";
import { issueServerCertificate, type ServerCertificate } from "./certificates";

type Upgrade = (request: IncomingMessage, socket: Duplex, head: Buffer) => void;

export const proxyLogin = { username: "company:用户", password: "p@ss: %41" };

/** For tests: servers on loopback that answer for every host name, and company proxies that lead to them. */
export class TestNetwork {
  /** What came by each proxy. */
  readonly proxied: string[] = [];
  readonly cleanup = new Cleanup();

  private constructor(
    readonly certificate: ServerCertificate,
    private readonly ports: { plain: number; secure: number },
  ) {}

  static async start(hosts: readonly string[], listener: RequestListener, upgrade?: Upgrade): Promise<TestNetwork> {
    const certificate = await issueServerCertificate(hosts);
    const network = new TestNetwork(certificate, { plain: 0, secure: 0 });
    const { key, certificate: cert } = certificate;
    const [plain, secure] = [createServer(listener), createSecureServer({ key, cert }, listener)];
    if (upgrade) for (const server of [plain, secure]) server.on("upgrade", upgrade);
    network.ports.plain = await network.listen(plain);
    network.ports.secure = await network.listen(secure);
    return network;
  }

  readonly resolveHost = (host: string, port: number): { host: string; port: number } =>
    port === 80 || port === 443 ? { host: "127.0.0.1", port: this.portFor(port) } : { host, port };

  async startHttpProxy(login: typeof proxyLogin | null = proxyLogin): Promise<string> {
    const wanted = login ? `Basic ${Buffer.from(`${login.username}:${login.password}`).toString("base64")}` : undefined;
    const server = createServer((asked, response) => {
      if (asked.headers["proxy-authorization"] !== wanted)
        return void response.writeHead(407, { "proxy-authenticate": "Basic" }).end();
      this.proxied.push(`${asked.method} ${asked.url}`);
      const { pathname } = new URL(asked.url ?? "");
      const onward = request({ port: this.ports.plain, path: pathname, method: asked.method, headers: asked.headers });
      onward.on("response", (answer) => answer.pipe(response.writeHead(answer.statusCode ?? 0, answer.headers)));
      asked.pipe(onward);
    });
    server.on("connect", (asked, client: Socket) => {
      if (asked.headers["proxy-authorization"] !== wanted) return void client.end("HTTP/1.1 407 Who\r\n\r\n");
      this.proxied.push(`CONNECT ${asked.url}`);
      client.write("HTTP/1.1 200 OK\r\n\r\n");
      this.joinServer(client, Number(asked.url?.split(":")[1]));
    });
    return `http://127.0.0.1:${await this.listen(server)}`;
  }

  async startSocksProxy(): Promise<string> {
    const server = createSocketServer(async (client) => {
      await once(client, "data"); // the ways to log in that the client knows
      client.write(Buffer.from([5, 2]));
      const [login] = (await once(client, "data")) as [Buffer];
      const { username, password } = proxyLogin;
      const [name, word] = [Buffer.from(username), Buffer.from(password)];
      const isRight = login.equals(Buffer.concat([Buffer.from([1, name.length]), name, Buffer.from([word.length]), word]));
      client.write(Buffer.from([1, isRight ? 0 : 1]));
      if (!isRight) return void client.end();
      const [wish] = (await once(client, "data")) as [Buffer];
      const port = wish.readUInt16BE(wish.length - 2);
      this.proxied.push(`SOCKS ${wish.subarray(5, -2).toString()}:${port}`);
      client.write(Buffer.from([5, 0, 0, 1, 0, 0, 0, 0, 0, 0]));
      return this.joinServer(client, port);
    });
    return `socks5://127.0.0.1:${await this.listen(server)}`;
  }

  private portFor(port: number): number {
    return port === 443 ? this.ports.secure : this.ports.plain;
  }

  private joinServer(client: Socket, port: number): void {
    const server = connect(this.portFor(port), "127.0.0.1");
    for (const [one, other] of [[client, server] as const, [server, client] as const]) {
      one.on("error", () => other.destroy());
      one.on("close", () => other.destroy());
      one.pipe(other);
    }
  }

  private async listen(server: Server): Promise<number> {
    const sockets = new Set<Socket>();
    server.on("connection", (socket: Socket) => sockets.add(socket.on("close", () => sockets.delete(socket))));
    server.listen(0, "127.0.0.1");
    await once(server, "listening");
    this.cleanup.add(() => {
      server.close();
      for (const socket of sockets) socket.destroy();
    });
    return (server.address() as AddressInfo).port;
  }
}
