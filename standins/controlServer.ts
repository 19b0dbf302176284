import { randomBytes } from "node:crypto";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import { controlNames, readArguments, type Control } from "./control";
import { listenOnLoopback } from "./listenOnLoopback";
import type { Seat } from "./seats";

/** Serves one `Control` a profile: the secret in the request tells which. */
export class ControlServer {
  private readonly server: Server;
  private readonly controls = new Map<string, Control>();
  private address = "";

  /** `join` opens a Halyx for the profile of a further member. */
  constructor(private readonly join: (profile: string) => Promise<Seat>) {
    this.server = createServer((request, response) => {
      this.handle(request, response).catch((error: unknown) => {
        if (!response.headersSent) response.writeHead(400);
        response.end(error instanceof Error ? error.message : String(error));
      });
    });
    // Only clients end idle connections: else a call may be sent into one that is just being closed.
    this.server.keepAliveTimeout = 0;
  }

  async listen(fromPort: number): Promise<void> {
    this.address = `http://127.0.0.1:${await listenOnLoopback(this.server, fromPort)}`;
  }

  async close(): Promise<void> {
    const closed = new Promise((resolve) => this.server.close(resolve));
    this.server.closeAllConnections();
    await closed;
  }

  admit(control: Control): { address: string; secret: string } {
    const secret = randomBytes(24).toString("base64url");
    this.controls.set(secret, control);
    return { address: this.address, secret };
  }

  dismiss(secret: string): void {
    this.controls.delete(secret);
  }

  private async handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const control = this.controls.get(request.headers.authorization?.replace(/^Bearer /, "") ?? "");
    const name = request.url?.slice(1) ?? "";
    if (!control) return void response.writeHead(403).end("wrong secret");
    const args = readArguments(await text(request));
    if (name === "join") return this.serveJoined(response, String(args[0]));
    if (!Object.hasOwn(controlNames, name)) return void response.writeHead(404).end("no such function");
    const call = control[name as keyof Control] as (...given: unknown[]) => Promise<unknown>;
    response.end(JSON.stringify((await call(...args)) ?? null));
  }

  /** The answer stays unfinished for as long as the other program lives: its end, however sudden, closes its Halyx. */
  private async serveJoined(response: ServerResponse, profile: string): Promise<void> {
    const joined = await this.join(profile);
    const leave = (): void => void joined.close();
    if (response.destroyed) return leave();
    response.once("close", leave);
    response.write(`${JSON.stringify(joined.file)}\n`);
  }
}
