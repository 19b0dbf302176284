import { readFile } from "node:fs/promises";
import { Agent } from "node:https";
import { hostname, release } from "node:os";
import type { AxiosError, AxiosResponse } from "axios";
import { SSE_TYPE } from "@/common/constants/SSE_TYPE";
import type { ServiceOf } from "@/common/contract/calls";
import { Logger } from "@/common/logsink";
import { version } from "@/common/packageFacts";
import { FromType, outOfSession } from "@/common/wire/driveService";
import type { InvokeShell } from "@/node/lib/invoke";
import { parseWithTextIds } from "@/node/model/logic_model/bigIntSafeJson";
import type { RequestOptions, RestClient } from "@/node/model/logic_model/endpoint";
import type { LoginAccount } from "@/node/service/login/LoginAccount";
import { readSessionCookies, writeCookies } from "@/node/service/rest/cookies";
import { encodeForm } from "@/node/service/rest/encodeForm";
import { HttpError } from "@/node/service/rest/HttpError";
import type { SseManager } from "@/node/service/sse/SseManager";
import type { StatusManager } from "@/node/service/status/StatusManager";

type Form = Readonly<Record<string, unknown>>;
type Transform = (text: string) => unknown;
type Reply = { readonly head?: { readonly ret: number; readonly msg: string }; readonly body?: unknown };
type Server = { readonly url: string; readonly cacertPath: string };

/** What a request yields whose session has run out and could not be renewed. */
export const renewalFailed = { silentFollowHalyxLoginSuccess: false } as const;

const commonTimeoutMs = 40_000;
const mostRenewals = 3;

/** These groups are all served under the name of the first one. */
const servedByDisk = /^(?:disk(?:addr|login|mng|preview)|feedback|whiteboard|\/info)\//;

/** Renewing a session sends it: renewing it in turn would never end. */
const isCodeSignIn = (path: string, body: Form): boolean => path === "disklogin/login" && body["from"] === FromType.kHalyxPc;

/** The client of the drive server. Its address and certificate authority come from the host app, by way of the shell. */
export class RestManager implements ServiceOf<"RestManager">, RestClient {
  private readonly log = new Logger("node/service/RestManager");
  private readonly posts = new Map<string, number>();
  private server: Server = { url: "", cacertPath: "" };
  private trust?: { readonly cacertPath: string; readonly agent: Promise<Agent> };

  constructor(
    private readonly account: LoginAccount,
    private readonly invokeShell: InvokeShell,
    private readonly renewSession: () => Promise<boolean>,
    private readonly statusManager: StatusManager,
    private readonly sseManager: SseManager,
  ) {}

  /** How often each address was posted to since the process began. */
  getPostMap(): ReadonlyMap<string, number> {
    return this.posts;
  }

  async getAdminServerConfigBashUrl(): Promise<string> {
    return (await this.getAdminServerConfig()).url;
  }

  /** Posts a form to "<group>/<cgi>". A session that has run out is renewed and the request sent again, a few times at most. */
  async post(path: string, body: Form, transform: Transform = parseWithTextIds, options: RequestOptions = {}): Promise<Reply> {
    for (let renewals = 0; ; renewals++) {
      const reply = await this.send(path, body, transform, options.timeoutMs ?? commonTimeoutMs);
      if (!reply.head) throw new HttpError("response has not head param", { url: path });
      const { ret, msg } = reply.head;
      if (ret === 0) return reply;
      if (ret !== outOfSession || isCodeSignIn(path, body)) throw new HttpError(msg, { ret, url: path });
      if (renewals === mostRenewals || !(await this.renewSession())) return renewalFailed as Reply;
    }
  }

  private async send(path: string, body: Form, transform: Transform, timeoutMs: number): Promise<Reply> {
    const startedAt = performance.now();
    this.posts.set(path, (this.posts.get(path) ?? 0) + 1);
    if (this.statusManager.onLine === false) this.sseManager.broadcast({ type: SSE_TYPE.REQUEST_WITH_NO_NETWORK });
    try {
      const { data, status } = await this.exchange(path, encodeForm(body), timeoutMs);
      this.log.info(`${path} ${status} ${Math.round(performance.now() - startedAt)} ms`);
      return transform(data) as Reply;
    } catch (error) {
      this.trust = undefined; // the authority's file may have been renewed
      const { message, code } = error as NodeJS.ErrnoException;
      const { status } = (error as AxiosError).response ?? {};
      this.log.error(`${path} fail: ${message}`);
      throw new HttpError(message, { code, url: path, response: status === undefined ? undefined : { status } });
    }
  }

  private async exchange(path: string, form: string, timeout: number): Promise<AxiosResponse<string>> {
    const [server, kept] = await Promise.all([this.getAdminServerConfig(), this.getKeptCookies()]);
    if (!server.url) throw new Error("the address of the drive server is not known");
    const httpsAgent = await this.getAgent(server.cacertPath);
    const { session } = this.account;
    const { default: axios } = await import("axios");
    const request = axios.request<string>({
      method: "POST",
      url: `${server.url}/cgi-bin/${path.replace(servedByDisk, "disk/")}?${describeRequest(session.vlSid)}`,
      data: form,
      headers: {
        "Content-Type": "application/x-www-form-urlencoded",
        "Accept-Encoding": "gzip, deflate, br",
        "User-Agent": `Nimbra/${version} System/${process.platform}`,
        Cookie: writeCookies(kept, session),
      },
      timeout,
      httpsAgent,
      proxy: false,
      maxRedirects: 0, // session and trust are for this server alone
      responseType: "text",
      transformResponse: (text: string) => text,
    });
    const response = await this.reportReach(request);
    await this.takeCookies(response.headers["set-cookie"] ?? [], session.vlSid);
    return response;
  }

  /** Any answer says that the server can be reached, but for that of a gateway in its place. */
  private async reportReach<Response>(request: Promise<Response>): Promise<Response> {
    try {
      const response = await request;
      this.statusManager.updateOnlineStatus(true);
      return response;
    } catch (error) {
      const { status } = (error as AxiosError).response ?? {};
      this.statusManager.updateOnlineStatusDelay(status !== undefined && status !== 503);
      throw error;
    }
  }

  /** Asked anew each time, since it may change with the member. While the host app is silent, its last answer holds. */
  private async getAdminServerConfig(): Promise<Server> {
    const config = await this.invokeShell("mainService.halyx_getHalyxAdminServerConfig", [true], true);
    if (config) {
      const { nimbra_enable_ssl: isSecure, nimbra_admin_address: address, nimbra_admin_port: port, cacert_path } = config;
      const url = new URL(`${isSecure ? "https" : "http"}://${address}:${port}`); // leaves out the scheme's own port
      this.server = { url: url.origin, cacertPath: cacert_path };
    }
    return this.server;
  }

  /** The company's own authority vouches for its server, and no other authority does. */
  private async getAgent(cacertPath: string): Promise<Agent | undefined> {
    if (!cacertPath) return undefined;
    if (this.trust?.cacertPath !== cacertPath) {
      this.trust = { cacertPath, agent: readFile(cacertPath).then((ca) => new Agent({ ca, keepAlive: true })) };
    }
    return await this.trust.agent;
  }

  private async getKeptCookies(): Promise<Readonly<Record<string, string | number | boolean>>> {
    try {
      return await this.invokeShell("mainService.getAllCookie", [{}], true);
    } catch (error) {
      this.log.warn("the session's own cookies go alone:", error);
      return {};
    }
  }

  /** Only while the session is still the one that asked: a late answer must not mix with a newer sign-in. */
  private async takeCookies(lines: readonly string[], sid: string): Promise<void> {
    const fields = readSessionCookies(lines);
    if (Object.keys(fields).length > 0 && sid === this.account.session.vlSid) await this.account.update(fields);
  }
}

const describeRequest = (sid: string): URLSearchParams =>
  new URLSearchParams({
    r: `${Math.floor(Math.random() * 1e13)}${Date.now()}`,
    sid,
    appVersion: version,
    hostname: hostname(),
    platform: process.platform,
    release: release(),
  });
