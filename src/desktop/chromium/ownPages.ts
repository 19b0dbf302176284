import { randomBytes, timingSafeEqual } from "node:crypto";
import { readFile } from "node:fs/promises";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { extname, join, normalize } from "node:path";

/** Chromium leads this name to the port of our server, so that storage and cached files outlive a change of port. */
export const ownOrigin = "http://nimbra.localhost";
const ownHost = new URL(ownOrigin).host;

const contentTypes: Readonly<Record<string, string>> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".woff2": "font/woff2",
};

/** Text in, text out: the bridge knows what they mean. */
export type BlockingCall = (body: string) => Promise<string>;

/** The server of the program's own pages on 127.0.0.1. Only browser processes of ours hold the cookie that opens it. */
export class OwnPages {
  /** Set in every browser process before its first page loads. */
  readonly guard = { name: "guard", value: randomBytes(24).toString("base64url") } as const;
  blockingCall: BlockingCall | undefined;
  private readonly server = createServer((request, response) => {
    this.answer(request, response).catch((error: unknown) => {
      this.reportFault(error);
      if (!response.headersSent) response.writeHead(500);
      response.end();
    });
  });

  constructor(
    private readonly pagesFolder: string,
    private readonly reportFault: (error: unknown) => void,
  ) {}

  async listen(): Promise<number> {
    await new Promise<void>((resolve, reject) => {
      this.server.once("error", reject);
      this.server.listen(0, "127.0.0.1", resolve);
    });
    return (this.server.address() as AddressInfo).port;
  }

  close(): void {
    this.server.close();
    this.server.closeAllConnections();
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!this.isFromOwnPage(request)) {
      response.writeHead(403).end();
      return;
    }
    const path = decodeURIComponent(new URL(request.url ?? "/", ownOrigin).pathname);
    if (path === "/_sync" && this.blockingCall) {
      response.end(await this.blockingCall(await readText(request)));
      return;
    }
    await this.sendPageFile(path, response);
  }

  private isFromOwnPage(request: IncomingMessage): boolean {
    if (request.headers.host !== ownHost) return false;
    const wanted = Buffer.from(`${this.guard.name}=${this.guard.value}`);
    return (request.headers.cookie ?? "").split("; ").some((cookie) => {
      const given = Buffer.from(cookie);
      return given.length === wanted.length && timingSafeEqual(given, wanted);
    });
  }

  private async sendPageFile(path: string, response: ServerResponse): Promise<void> {
    const name = /^\/([\w-]+)\.(html|js|css)$/.exec(path)?.[1];
    const file = join(this.pagesFolder, name ? `pages/${name}${path}` : normalize(path));
    const content = await readFile(file).catch(() => undefined);
    if (!content) {
      response.writeHead(404).end();
      return;
    }
    response.writeHead(200, { "content-type": contentTypes[extname(file)] ?? "application/octet-stream" }).end(content);
  }
}

async function readText(request: IncomingMessage): Promise<string> {
  const parts: Buffer[] = [];
  for await (const part of request) parts.push(part as Buffer);
  return Buffer.concat(parts).toString("utf8");
}
