import { readFile } from "node:fs/promises";
import { Agent } from "node:http";
import { Agent as SecureAgent } from "node:https";
import { createSecureContext } from "node:tls";
import { Logger } from "@/common/logsink";
import { type Answer, exchange, packings, readWhole, type Request } from "@/common/node/exchange";
import { isLoopback } from "@/common/node/isLoopback";
import { keptAlive, type Proxy, type RequestAgents, type TrustMode } from "@/common/node/Proxy";

export type RoadRequest = Request & {
  /** File with the company's own authority. It alone vouches for a server that it is given for, and no proxy leads there. */
  readonly authorityFile?: string;
};

/** For answers that fit into memory. */
export type ReadRequest = RoadRequest & { readonly mostBytes?: number };
/** Its body is unpacked. */
export type WholeAnswer = Omit<Answer, "body"> & { readonly body: Buffer };

const certificateError = /certificate|CERT_UNTRUSTED|UNABLE_TO_VERIFY_LEAF_SIGNATURE/;

/** True when the server's certificate has failed, so that nothing was sent. */
export const isCertificateError = (error: unknown): boolean => certificateError.test((error as Error).message);

/** The way of one process to all servers. Connections are kept and used again, also those through the user's proxy. */
export class HttpRoad {
  protected readonly log = new Logger("common~/HttpRoad");
  private readonly plainAgent = new Agent(keptAlive);
  private readonly secureAgent = new SecureAgent(keptAlive);
  private company?: { readonly authorityFile: string; readonly agent: Promise<Agent> };
  /** Stays as the last certificate error has set it. */
  protected trustMode: TrustMode;
  private isTrustInDoubt: boolean;
  /** The last one for each server and its authority. Those before it are not used again. */
  private readonly used = new Map<string, Agent>();

  constructor(
    private readonly proxy: Pick<Proxy, "getProxyConfig">,
    trustMode: TrustMode = "",
  ) {
    this.trustMode = trustMode;
    this.isTrustInDoubt = trustMode !== "";
  }

  /** For long answers: their body is a stream, as it comes. */
  async open(address: string | URL, { authorityFile, ...request }: RoadRequest): Promise<Answer> {
    const agent = await this.findAgent(address, authorityFile);
    try {
      return await exchange(address, request, { agent });
    } catch (error) {
      this.learnFrom(error);
      throw error;
    }
  }

  async read(address: string | URL, { mostBytes, ...request }: ReadRequest): Promise<WholeAnswer> {
    const headers = { "accept-encoding": packings, ...request.headers };
    const answer = await this.open(address, { ...request, headers });
    return { ...answer, body: await readWhole(answer, mostBytes) };
  }

  /** For web sockets, whose owner tells `learnFrom` why one has failed. */
  async findAgent(address: string | URL, authorityFile = ""): Promise<Agent> {
    const agent = await this.chooseAgent(address, authorityFile);
    this.used.set(`${new URL(address).origin} ${authorityFile}`, agent);
    return agent;
  }

  /** When the network has changed, kept connections lead nowhere, and a request on one would wait until its time is over. */
  closeIdle(): void {
    for (const agent of this.used.values())
      for (const sockets of Object.values(agent.freeSockets)) for (const socket of sockets ?? []) socket.destroy();
  }

  private async chooseAgent(address: string | URL, authorityFile: string): Promise<Agent> {
    const { protocol, hostname } = new URL(address);
    const isSecure = protocol === "https:" || protocol === "wss:";
    if (isSecure && authorityFile) return await this.findCompanyAgent(authorityFile);
    if (!isSecure && isLoopback(hostname)) return this.plainAgent; // no proxy leads there
    const { proxy, httpAgent = this.plainAgent, httpsAgent } = await this.findUserAgents();
    const needsTunnel = protocol === "ws:" && proxy !== undefined; // proxies for plain requests don't know web sockets
    return isSecure || needsTunnel ? httpsAgent : httpAgent;
  }

  /** After a certificate error the next request reads all roots anew, and the system's count from then on. */
  learnFrom(error: unknown): void {
    if (!isCertificateError(error)) return;
    this.company = undefined;
    this.trustMode = (error as Error).message.includes("certificate has expired") ? "ALL_CA_EXPECT_EXPIRED" : "ALL_CA";
    this.isTrustInDoubt = true;
  }

  /** A setting that can't be read holds up no request, which may be the report of that very failure. */
  private async findUserAgents(): Promise<RequestAgents> {
    const isCerError = this.isTrustInDoubt;
    this.isTrustInDoubt = false;
    try {
      return await this.proxy.getProxyConfig(this.trustMode, { isCerError });
    } catch (error) {
      this.log.warn("the proxy is not known, a request goes directly:", error);
      return { httpsAgent: this.secureAgent };
    }
  }

  private findCompanyAgent(authorityFile: string): Promise<Agent> {
    if (this.company?.authorityFile !== authorityFile) {
      // Made up once: each connection would read the certificate anew.
      const trust = readFile(authorityFile).then((ca) => createSecureContext({ ca }));
      const agent = trust.then((secureContext) => new SecureAgent({ ...keptAlive, secureContext }));
      this.company = { authorityFile, agent };
      agent.catch(() => (this.company = undefined)); // not there yet
    }
    return this.company.agent;
  }
}
