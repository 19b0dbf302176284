import { adminServerOrigin } from "@/common/adminServerOrigin";
import type { AdminServerAddress } from "@/common/contract/restManager";
import { DebugHost } from "@/common/DebugHost";
import { Logger } from "@/common/logsink";
import type { InvokeShell } from "@/node/lib/invoke";
import { route, writeKeptCookies } from "@/node/service/rest/cookies";

export type Road = {
  readonly url: string;
  /** Of the company; empty when the server has a certificate like others. */
  readonly authorityFile: string;
  readonly userAgent: string;
  /** What the shell keeps for the server; nothing when it doesn't answer, then the session goes alone. */
  readonly keptCookies?: string;
};

export type RoadParts = {
  readonly invokeShell: InvokeShell;
  readonly getUserAgent: () => Promise<string>;
};

const momentMs = 500;

/** Where the drive server is, who vouches for it, and what goes along whoever asks. */
export class DriveRoad {
  private readonly log = new Logger("node/service/DriveRoad");
  private address: AdminServerAddress = { url: "", host: "", cacertPath: "" };
  /** For whom it was asked last. */
  private asked?: { readonly member: string; readonly answer: Promise<unknown> };
  private cookies?: Promise<string | undefined>;

  constructor(private readonly parts: RoadParts) {}

  /** The host app knows, and tells by way of the shell. While it is silent, its last answer holds. */
  async getAddress(): Promise<AdminServerAddress> {
    const config = await this.parts.invokeShell("mainService.halyx_getHalyxAdminServerConfig", [true], true);
    if (config && config.nimbra_admin_address) {
      const { nimbra_admin_address: host, cacert_path } = config;
      this.address = { url: adminServerOrigin(config), host, cacertPath: cacert_path ?? "" };
    }
    return this.address;
  }

  /**
   * `member` is empty on the way to a session, which may lead to another server. A member's address is asked for once, and after
   * a failure: a host app that does not run takes its time to be silent.
   */
  async find(member: string): Promise<Road> {
    if (member === "" || this.asked?.member !== member) {
      this.asked = { member, answer: this.getAddress() };
      this.cookies = undefined; // the shell keeps others by now
    }
    await this.asked.answer;
    const { address } = this;
    if (!address.url) throw new Error("the address of the drive server is not known");
    const [userAgent, keptCookies] = await Promise.all([this.parts.getUserAgent(), this.findKeptCookies()]);
    return { url: address.url, authorityFile: address.cacertPath, userAgent, keptCookies };
  }

  /** After a failure: the server may have moved. */
  forget(): void {
    this.asked = undefined;
  }

  /** Transfers of small files ask by the hundred: one answer is for all of a moment. */
  private findKeptCookies(): Promise<string | undefined> {
    const forgetSoon = () => setTimeout(() => (this.cookies = undefined), momentMs).unref();
    this.cookies ??= this.askKeptCookies().finally(forgetSoon);
    return this.cookies;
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
