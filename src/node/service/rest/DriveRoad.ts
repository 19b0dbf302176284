import type { AdminServerAddress } from "@/common/contract/restManager";
import { DebugHost } from "@/common/DebugHost";
import { Logger } from "@/common/logsink";
import type { Proxy, RequestAgents, TrustMode } from "@/common/Proxy";
import type { InvokeShell } from "@/node/lib/invoke";
import { AdminServer } from "@/node/service/rest/AdminServer";
import { BriefAnswer } from "@/node/service/rest/BriefAnswer";
import { route, writeKeptCookies } from "@/node/service/rest/cookies";

export type Road = {
  readonly url: string;
  readonly agents: Partial<RequestAgents>;
  readonly userAgent: string;
  /** What the shell keeps for the server; nothing when it doesn't answer, then the session goes alone. */
  readonly keptCookies?: string;
};

export type RoadParts = {
  readonly invokeShell: InvokeShell;
  readonly proxy: Pick<Proxy, "getProxyConfig">;
  readonly getUserAgent: () => Promise<string>;
};

const certificateError = /certificate|CERT_UNTRUSTED|UNABLE_TO_VERIFY_LEAF_SIGNATURE/;

/** How requests get to the drive server: its address, whom to trust on the way, and what goes along whoever asks. */
export class DriveRoad {
  private readonly log = new Logger("node/service/DriveRoad");
  private readonly server: AdminServer;
  private readonly known: BriefAnswer<Road>;
  /** Stays as the last certificate error has set it. */
  private trustMode: TrustMode = "";

  constructor(
    private readonly parts: RoadParts,
    getMember: () => unknown,
  ) {
    this.server = new AdminServer(parts.invokeShell);
    this.known = new BriefAnswer(() => this.find(), getMember);
  }

  getAddress(): Promise<AdminServerAddress> {
    return this.server.getAddress();
  }

  get(): Promise<Road> {
    return this.known.get();
  }

  /** After a certificate error, `isCerError` has the system's trusted roots read anew. */
  async find(isCerError = false): Promise<Road> {
    const { proxy, getUserAgent } = this.parts;
    const address = await this.server.getAddress();
    if (!address.url) throw new Error("the address of the drive server is not known");
    const httpsAgent = await this.server.getAgent(address);
    const [agents, userAgent, keptCookies] = await Promise.all([
      httpsAgent ? { httpsAgent } : proxy.getProxyConfig(this.trustMode, { isCerError }),
      getUserAgent(),
      this.askKeptCookies(),
    ]);
    return { url: address.url, agents, userAgent, keptCookies };
  }

  /** After a failure: the server may have moved, or its authority's file been renewed. */
  forget(): void {
    this.server.forgetTrust();
    this.known.forget();
  }

  /** True for a certificate error: from then on a wider list of trusted roots counts. */
  setCertificate(message: string): boolean {
    if (!certificateError.test(message)) return false;
    this.trustMode = message.includes("certificate has expired") ? "ALL_CA_EXPECT_EXPIRED" : "ALL_CA";
    return true;
  }

  private async askKeptCookies(): Promise<string | undefined> {
    const { invokeShell } = this.parts;
    try {
      const kept = await invokeShell("mainService.getAllCookie", [{}], true);
      const isRouted = DebugHost.getDebugConfigFlag();
      const ofTestServer = isRouted ? await invokeShell("mainService.getOldCookie", [{ onlyTollan: true }], true) : [];
      return writeKeptCookies(route(kept, ofTestServer));
    } catch (error) {
      this.log.warn("the session's own cookies go alone:", error);
      return undefined;
    }
  }
}
