import { readFile } from "node:fs/promises";
import { Agent } from "node:https";
import type { AdminServerAddress } from "@/common/contract/restManager";
import type { InvokeShell } from "@/node/lib/invoke";

/** Where the company's drive server is and whom it trusts. The host app knows, and tells by way of the shell. */
export class AdminServer {
  private known: AdminServerAddress = { url: "", host: "", cacertPath: "" };
  private trust?: { readonly cacertPath: string; readonly agent: Promise<Agent> };

  constructor(private readonly invokeShell: InvokeShell) {}

  /** Asked anew each time, since it may change with the member. While the host app is silent, its last answer holds. */
  async getAddress(): Promise<AdminServerAddress> {
    const config = await this.invokeShell("mainService.halyx_getHalyxAdminServerConfig", [true], true);
    if (config && config.nimbra_admin_address) {
      const { nimbra_enable_ssl: isSecure, nimbra_admin_address: host, nimbra_admin_port: port, cacert_path } = config;
      const { origin } = new URL(`${isSecure ? "https" : "http"}://${host}:${port}`); // leaves out the scheme's own port
      this.known = { url: origin, host, cacertPath: cacert_path ?? "" };
    }
    return this.known;
  }

  /** The company's own authority vouches for its server, and no other authority does. */
  async getAgent({ url, cacertPath }: AdminServerAddress): Promise<Agent | undefined> {
    if (!cacertPath || !url.startsWith("https:")) return undefined;
    if (this.trust?.cacertPath !== cacertPath) {
      this.trust = { cacertPath, agent: readFile(cacertPath).then((ca) => new Agent({ ca, keepAlive: true })) };
    }
    return await this.trust.agent;
  }

  /** After a failure: the authority's file may have been renewed. */
  forgetTrust(): void {
    this.trust = undefined;
  }
}
