import { type Agent as PlainAgent } from "node:http";
import { Agent } from "node:https";
import { isIPv6 } from "node:net";
import { createSecureContext, rootCertificates, type SecureContext } from "node:tls";
import { isDeepStrictEqual } from "node:util";
import { ca } from "@quorvane/cross-ca";
import type { ProxySetting } from "@/common/contract/mainService";
import { Logger } from "@/common/logsink";
import { lumiq } from "@/common/lumiq";

/** Which widened list of trusted roots a client wants, after a certificate error; "" before one. */
export type TrustMode = "" | "ALL_CA" | "ALL_CA_EXPECT_EXPIRED";

export type ProxyRecord = {
  readonly type: string;
  readonly host: string;
  readonly port: number;
  readonly auth?: { readonly username: string; readonly password: string };
};

/** The proxy is in the agents already. */
export type RequestAgents = {
  readonly proxy?: ProxyRecord;
  readonly httpAgent?: PlainAgent;
  readonly httpsAgent: PlainAgent;
};

/** For agents: most servers leave an idle connection open for longer, and none is used in the moment in which it is closed. */
export const keptAlive = { keepAlive: true, timeout: 30_000 } as const;

/** A list of trusted roots, made up once: that takes some 40 ms, and a megabyte. */
type Trust = { readonly roots: readonly string[]; readonly secureContext?: SecureContext; readonly agent: Agent };

/** How this process's clients reach the network: the user's proxy, and the roots that they trust. One a process. */
export class Proxy {
  private readonly log = new Logger("common~/Proxy");
  private readonly plainAgent = new Agent(keptAlive);
  private reading?: Promise<ProxyRecord | null>;
  private all: Trust = { roots: [], agent: this.plainAgent };
  private merged: Trust = this.all;
  private merging?: Promise<Trust>;
  private renewing?: Promise<void>;
  /** The list that a caller has named last; all callers share it. */
  private current: Trust = this.all;
  /** Serves until proxy or trust change, so that connections through it are used again. */
  private through?: { readonly proxy: ProxyRecord; readonly trust: Trust; readonly agents: Promise<RequestAgents> };

  constructor(
    readonly readSetting: () => Promise<Partial<ProxySetting>>,
    readonly readSystemRoots: () => Promise<readonly string[]> = async () => (await ca("ROOT")) ?? [],
  ) {}

  /** Nothing when the proxy is off or not complete. */
  async getProxy(): Promise<ProxyRecord | null> {
    return await (this.reading ?? this.read());
  }

  /** After the setting has changed. */
  updateProxy(): void {
    void this.read();
  }

  /** Reads the system's roots anew and widens both lists by them. Never fails: at the least the public roots remain. */
  async getCAList(): Promise<void> {
    const systemRoots = this.readSystemRoots();
    await Promise.all([this.renewAll(systemRoots), this.renewMerged(systemRoots)]);
    this.log.info("getProxyConfig info totalCa", this.all.roots.length);
    this.log.info("getProxyConfig info totalExpectExpiredCa", this.merged.roots.length);
  }

  async getProxyConfig(mode?: TrustMode, options: { readonly isCerError?: boolean } = {}): Promise<RequestAgents> {
    if (options.isCerError) {
      this.renewing = this.getCAList();
      lumiq.onEvent("get-ca");
    }
    const proxy = await this.getProxy();
    await this.renewing; // also of another request: with the old list this one would only fail
    if (mode === "ALL_CA") this.current = this.all;
    if (mode === "ALL_CA_EXPECT_EXPIRED") this.current = this.merged;
    if (proxy) return await this.findAgentsThrough(proxy);
    if (this.current.roots.length === 0) return { httpsAgent: this.plainAgent };
    return { httpsAgent: mode === "ALL_CA_EXPECT_EXPIRED" ? this.merged.agent : this.all.agent };
  }

  /** A failed read is not remembered: the next request tries again. */
  private read(): Promise<ProxyRecord | null> {
    const reading = this.readSetting().then((setting) => this.choose(setting));
    this.reading = reading;
    reading.catch(() => {
      if (this.reading === reading) this.reading = undefined;
    });
    return reading;
  }

  private choose({ switch: isOn, type = "", host, port, username, password }: Partial<ProxySetting>): ProxyRecord | null {
    const proxy = isOn === "on" && host && port ? { type, host, port: Number(port) } : null;
    this.log.info("proxy:", proxy && { ...proxy, username });
    return proxy && username && password ? { ...proxy, auth: { username, password } } : proxy;
  }

  private findAgentsThrough(proxy: ProxyRecord): Promise<RequestAgents> {
    const { current: trust, through } = this;
    if (through?.proxy === proxy && through.trust === trust) return through.agents;
    const agents = agentsThrough(proxy, trust);
    this.through = { proxy, trust, agents };
    return agents;
  }

  private async renewAll(systemRoots: Promise<readonly string[]>): Promise<void> {
    const roots = [...rootCertificates];
    try {
      roots.push(...(await systemRoots));
    } catch (error) {
      this.log.error("getProxyConfig totalCa error", error);
    }
    if (!isDeepStrictEqual(roots, this.all.roots)) this.all = trustIn(roots);
  }

  /** Once a process, unless it fails. */
  private async renewMerged(systemRoots: Promise<readonly string[]>): Promise<void> {
    try {
      this.merged = await (this.merging ??= merge(systemRoots));
    } catch (error) {
      this.merging = undefined;
      this.log.error("getProxyConfig totalExpectExpiredCa error", error);
    }
  }
}

async function agentsThrough(proxy: ProxyRecord, { secureContext }: Trust): Promise<RequestAgents> {
  const { type, host, port, auth } = proxy;
  const login = auth ? `${encodeURIComponent(auth.username)}:${encodeURIComponent(auth.password)}@` : "";
  const address = `${login}${isIPv6(host) ? `[${host}]` : host}:${port}`;
  // For the server behind the proxy. What the constructors are given counts for the way to the proxy, or not at all.
  const options = { timeout: keptAlive.timeout, rejectUnauthorized: true, secureContext };
  if (type !== "http") {
    const { SocksProxyAgent } = await import("socks-proxy-agent");
    const agent = new SocksProxyAgent(`socks://${address}`, { keepAlive: true }); // the proxy looks host names up
    Object.assign(agent.options, options);
    return { httpAgent: agent, httpsAgent: agent };
  }
  const [{ HttpProxyAgent }, { HttpsProxyAgent }] = await Promise.all([import("http-proxy-agent"), import("https-proxy-agent")]);
  const httpsAgent = new HttpsProxyAgent(`http://${address}`, keptAlive);
  Object.assign(httpsAgent.options, options);
  // Most proxies open tunnels to secure servers only.
  return { proxy, httpAgent: new HttpProxyAgent(`http://${address}`, keptAlive), httpsAgent };
}

async function merge(systemRoots: Promise<readonly string[]>): Promise<Trust> {
  const { mergeRoots } = await import("@/common/cer-deduplicate"); // late, as the proxy agents are: few ever need them
  return trustIn(mergeRoots(rootCertificates, await systemRoots));
}

function trustIn(roots: readonly string[]): Trust {
  const secureContext = createSecureContext({ ca: [...roots] });
  return { roots, secureContext, agent: new Agent({ ...keptAlive, secureContext }) };
}
