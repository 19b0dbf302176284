import { createHash, generateKeyPairSync, sign, type KeyObject } from "node:crypto";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import type { UpdateService } from "@/common/updateService";
import { signedText, updatePaths, type UpdateAnswer, type UpdateFeed } from "@/common/wire/updateFeed";
import { listenOnLoopback } from "../listenOnLoopback";

/** A newer version as the maker offers it. */
export type Offer = Pick<UpdateFeed, "kind" | "version"> & {
  readonly content: Uint8Array;
  /** Of a hot package: the installed version that it fits. */
  readonly base?: string;
  /** The running version may no longer be used. */
  readonly force?: boolean;
  /** Ahead of the general release. */
  readonly isAdvance?: boolean;
  /** "signature": a stranger's; "cut": the connection ends in the middle of the package. */
  readonly damage?: "signature" | "cut";
};

type Released = { readonly offer: Offer; readonly feed: UpdateFeed };

/** What has changed on its way to the installer's own folder is not installed. */
const installScript = `
  own=$(mktemp -d) && trap 'rm -r "$own"' EXIT
  cp "$1" "$own/package"
  echo "$2  $own/package" | sha256sum --check --quiet
  cp "$own/package" "$0"`;

/** The maker's service for new versions. It offers none until it is told to. */
export class UpdateServer {
  private readonly server: Server;
  private readonly maker = generateKeyPairSync("ed25519");
  private readonly released = new Map<UpdateFeed["kind"], Released>();
  private isRunningVersionBroken = false;
  private address = "";

  constructor() {
    this.server = createServer((request, response) => {
      this.handle(request, response).catch((error: unknown) => response.writeHead(400).end(String(error)));
    });
  }

  /** Answers the settings that lead a program here. `installed` is where it puts packages that it installs. */
  async listen(fromPort: number, installed: string): Promise<UpdateService> {
    this.address = `http://127.0.0.1:${await listenOnLoopback(this.server, fromPort)}`;
    return {
      address: this.address,
      publicKey: this.maker.publicKey.export({ type: "spki", format: "der" }).toString("base64"),
      queryAddress: `${this.address}/disk/queryupdate`,
      hotCheckMs: 5_000,
      installCommand: ["sh", "-ec", installScript, installed],
    };
  }

  async close(): Promise<void> {
    const closed = new Promise((resolve) => this.server.close(resolve));
    this.server.closeAllConnections();
    await closed;
  }

  offer(offer: Offer): void {
    const { kind, version, base = "", content, damage } = offer;
    const facts = { kind, version, base, sha256: createHash("sha256").update(content).digest("hex") };
    const key: KeyObject = damage === "signature" ? generateKeyPairSync("ed25519").privateKey : this.maker.privateKey;
    const signature = sign(null, signedText(facts), key).toString("base64");
    const feed = { ...facts, signature, url: `package/${kind}`, updatePageUrl: `${this.address}/release/${version}` };
    this.released.set(kind, { offer, feed });
  }

  /** From now on programs are told that their version is broken. */
  callBack(): void {
    this.isRunningVersionBroken = true;
  }

  private async handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname } = new URL(request.url ?? "/", this.address);
    const json = (answer: object): unknown => response.setHeader("content-type", "application/json").end(JSON.stringify(answer));
    if (pathname === "/disk/queryupdate") {
      const form = new URLSearchParams(await text(request));
      const { cli_ver: version, platform } = JSON.parse(form.get("client_info") ?? "{}") as Record<string, unknown>;
      if (form.get("func") !== "2" || typeof version !== "string" || platform !== 7) throw new Error("not understood");
      return void json({ head: { ret: 0 }, body: { has_bug: this.isRunningVersionBroken } });
    }
    if (pathname === updatePaths.check) return void json(this.check());
    for (const [path, kind] of [
      [updatePaths.fullFeed, "full"],
      [updatePaths.hotFeed, "hot"],
    ] as const) {
      const released = this.released.get(kind);
      if (pathname === path && released) return void json(released.feed);
      if (pathname === path) return void response.writeHead(204).end();
      if (pathname === `/package/${kind}` && released) return this.give(released.offer, response);
    }
    if (!pathname.startsWith("/release/")) return void response.writeHead(404).end();
    const version = pathname.replace(/^\/release\/|[^\d.]/g, "");
    response.setHeader("content-type", "text/html; charset=utf-8");
    response.end(`<!doctype html><title>Nimbra ${version}</title><h1>Nimbra ${version}</h1><p>修复了一些已知问题</p>`);
  }

  private check(): UpdateAnswer {
    const { offer, feed } = this.released.get("full") ?? {};
    if (!offer || !feed) return { force: false, needUpdateHalyx: false };
    const { force = false, isAdvance = false } = offer;
    const { version, updatePageUrl } = feed;
    return {
      force,
      needUpdateHalyx: false,
      updateInfo: {
        version,
        feedUrl: this.address + updatePaths.fullFeed,
        standardUpdate: true,
        updatePageUrl,
        updateInstallPackageUrl: `${this.address}/package/full`,
        ...(isAdvance && { advanceTargetVersion: version, advanceUpdatePageUrl: updatePageUrl }),
      },
    };
  }

  private give({ content, damage }: Offer, response: ServerResponse): void {
    response.writeHead(200, { "content-type": "application/octet-stream", "content-length": content.length });
    if (damage === "cut") response.write(content.subarray(0, content.length / 2), () => response.destroy());
    else response.end(content);
  }
}
