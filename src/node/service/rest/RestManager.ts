import { SSE_TYPE } from "@/common/constants/SSE_TYPE";
import type { SessionFields } from "@/common/contract/account";
import type { ServiceOf } from "@/common/contract/calls";
import type { AdminServerAddress } from "@/common/contract/restManager";
import { FaultlogHelper } from "@/common/node/FaultlogHelper";
import { wasHeard } from "@/common/node/exchange";
import { type HttpRoad, isCertificateError, type RoadRequest } from "@/common/node/HttpRoad";
import { Logger } from "@/common/logsink";
import { lumiq } from "@/common/lumiq";
import { machineFacts } from "@/common/machineFacts";
import { OSUtils } from "@/common/OSUtils";
import { version } from "@/common/packageFacts";
import { Nimbra_FromType, outOfSession } from "@/common/wire/session";
import { parseWithTextIds } from "@/common/bigIntSafeJson";
import type { RequestOptions, RestClient } from "@/node/model/logic_model/endpoint";
import type { DriveRequests } from "@/node/service/rest/bindRequests";
import { readSessionCookies, writeFormCookies, writeSessionCookies } from "@/node/service/rest/cookies";
import { DriveRoad, type Road, type RoadParts } from "@/node/service/rest/DriveRoad";
import { encodeForm } from "@/common/encodeForm";
import { HttpError } from "@/node/service/rest/HttpError";
import { RequestLog } from "@/node/service/rest/RequestLog";
import type { SseManager } from "@/node/service/sse/SseManager";
import type { StatusManager } from "@/node/service/status/StatusManager";

type Form = Readonly<Record<string, unknown>>;
type Transform = (text: string) => unknown;
type Reply = { readonly head?: { readonly ret: number; readonly msg: string }; readonly body?: unknown };

/** The HTTP response itself. `data` is the parsed reply, or a `Buffer` of a reply that is no JSON. */
type RawReply = { readonly status: number; readonly data: unknown };
type RawOptions = RequestOptions & { readonly slient: true; readonly responseType?: "arraybuffer" };

/** One request, as it is sent again after a renewal. */
type Sending = {
  readonly method: "GET" | "POST";
  /** As the caller names it, "<group>/<cgi>". */
  readonly path: string;
  /** Below the server's address. */
  readonly cgi: string;
  readonly form: Form;
  readonly query: Form;
  readonly transform: Transform;
  readonly options: RequestOptions & Partial<RawOptions>;
};

type Parts = RoadParts & {
  readonly road: Pick<HttpRoad, "read">;
  readonly account: {
    readonly session: SessionFields;
    readonly update: (fields: ReturnType<typeof readSessionCookies>) => Promise<void>;
  };
  /** Signs the member in again without asking; false when that is left to the sign-in window. */
  readonly renewSession: (client: DriveRequests, hasTokenFailed: boolean) => Promise<boolean>;
  readonly statusManager: Pick<StatusManager, "onLine" | "updateOnlineStatus" | "updateOnlineStatusDelay">;
  readonly sseManager: Pick<SseManager, "broadcast">;
  /** Counts it. */
  readonly onCertificateError: () => void;
};

/** What a request yields whose session has run out and could not be renewed. */
export const renewalFailed = { silentFollowHalyxLoginSuccess: false } as const;

const commonTimeoutMs = 40_000;
const mostRenewals = 3;
const slowTransformMs = 250;

/** These groups are all served under the name of the first one. */
const servedByDisk = /^(?:disk(?:addr|login|mng|preview)|feedback|whiteboard|\/info)\//;
export const toServedPath = (path: string): string => path.replace(servedByDisk, "disk/");

/** Addresses whose replies may have no head. */
const headless = /^\/tollan\/config\/json$|\/getconfig$/;

const signInPath = "disklogin/login";
const openingBrace = 0x7b;

/** The client of the drive server: its requests carry the session, and renew it when it has run out. */
export class RestManager implements ServiceOf<"RestManager">, RestClient {
  private readonly log = new Logger("node/service/RestManager");
  private readonly answered = new RequestLog(this.log);
  private readonly posts = new Map<string, number>();
  private readonly device = encodeForm({
    appVersion: version,
    hostname: OSUtils.getHardcodeHostname(),
    platform: machineFacts().platform,
    release: machineFacts().release,
  });
  private readonly drive: DriveRoad;

  constructor(private readonly parts: Parts) {
    this.drive = new DriveRoad(parts);
  }

  /** How often each address was posted to since the process began. */
  getPostMap(): ReadonlyMap<string, number> {
    return this.posts;
  }

  getAdminServerConfig(): Promise<AdminServerAddress> {
    return this.drive.getAddress();
  }

  getAdminServerConfigExport(): Promise<AdminServerAddress> {
    return this.drive.getAddress();
  }

  async getAdminServerConfigBashUrl(): Promise<string> {
    return (await this.drive.getAddress()).url;
  }

  /**
   * Posts a form to "<group>/<cgi>", or to a path of the server's own when that begins with "/". Yields nothing when cancelled. Without a transform, long integers of the reply are
   * decimal text.
   */
  post(path: string, form: Form, transform: Transform | undefined, options: RawOptions): Promise<RawReply | undefined>;
  post(path: string, form: Form, transform?: Transform, options?: RequestOptions): Promise<Reply | undefined>;
  async post(
    path: string,
    form: Form,
    transform: Transform = parseWithTextIds,
    options: Sending["options"] = {},
  ): Promise<unknown> {
    const served = toServedPath(path);
    const cgi = served.startsWith("/") ? served : `/cgi-bin/${served}`;
    const sending: Sending = { method: "POST", path, cgi, form, query: {}, transform, options };
    this.posts.set(path, (this.posts.get(path) ?? 0) + 1);
    try {
      return await this.sendRenewing(sending);
    } catch (error) {
      const { ret = "", code = "", response } = error as HttpError;
      const counted = { cgi, cgiRet: ret, errorCode: code };
      lumiq.onEvent("network_request_error", counted);
      if (response || !isCertificateError(error)) throw error;
      this.parts.onCertificateError();
      lumiq.onEvent("network_request_cer_error_happen", counted);
      const reply = await this.sendRenewing(sending); // by now the system's roots count, too
      lumiq.onEvent("network_request_cer_error_fixed", counted);
      return reply;
    }
  }

  /** Asks for an address below the server's own. Yields nothing when cancelled. */
  async get(
    cgi: string,
    query: Form = {},
    transform: Transform = parseWithTextIds,
    options: RequestOptions = {},
  ): Promise<unknown> {
    return await this.sendRenewing({ method: "GET", path: cgi, cgi, form: {}, query, transform, options });
  }

  /** A session that has run out is renewed and the request sent again, a few times at most. */
  private async sendRenewing(sending: Sending): Promise<unknown> {
    const { path, form, options } = sending;
    const { account, renewSession } = this.parts;
    const hasToken = path === signInPath && form["from"] === Nimbra_FromType.kPwd;
    for (let renewals = 0; ; renewals++) {
      const { vlSkey } = account.session;
      const reply = await this.send(sending);
      if (!reply) return undefined;
      if (!this.hasRunOut(sending, reply)) return options.slient ? reply : reply.data;
      if (renewals === mostRenewals) return renewalFailed;
      // Where a new session ends the one before, requests side by side would else take it from one another.
      const isRenewed = vlSkey !== account.session.vlSkey;
      if (!isRenewed && !(await renewSession(this, hasToken))) return renewalFailed;
      if (hasToken) {
        const { vlSid: sid, vlSkey: skey, vlHxticket: hxticket, vlDataTicket: ticket_key } = account.session;
        return { body: { sid, skey, hxticket, ticket_key } }; // signed in by now, and the old token is of no use
      }
    }
  }

  /** Judges a reply by its head: true when the session has to be renewed first. */
  private hasRunOut({ path, cgi, form }: Sending, { status, data }: RawReply): boolean {
    if (Buffer.isBuffer(data)) return false;
    const { head } = (data ?? {}) as Reply;
    if (!head && headless.test(cgi)) return false;
    if (!head) throw new HttpError("response has not head param", { url: path, response: { status } });
    const { ret, msg } = head;
    if (ret === 0) return false;
    // A renewal sends this one: renewing it in turn would never end.
    const isOfRenewal = path === signInPath && form["from"] === Nimbra_FromType.kHalyxPc;
    if (ret === outOfSession && !isOfRenewal) return true;
    this.log.error("response error, cgiData: ", { path, ret, msg });
    throw new HttpError(msg, { ret, url: path, response: { status } });
  }

  /** One request and its reply. */
  private async send(sending: Sending): Promise<RawReply | undefined> {
    const { method, path, cgi, options } = sending;
    const startedAt = performance.now();
    try {
      const { account } = this.parts;
      const way = await this.drive.find(path === signInPath ? "" : account.session.vlUin);
      options.signal?.throwIfAborted(); // the session of now would be another member's
      const { session } = account;
      const request = this.parts.road.read(...this.write(sending, way, session));
      const { status, headers, body } = await this.reportReach(request, options.signal);
      this.answered.note(`${method} ${cgi} ${status}`, Math.round(performance.now() - startedAt));
      if (status >= 300) throw new HttpError(`the server answered with status ${status}`, { url: path, response: { status } });
      // A sign-in's reply has the same in its body, and may be another member's.
      if (path !== signInPath) await this.takeCookies(headers["set-cookie"] ?? [], session.vlSid);
      const isBinary = options.responseType === "arraybuffer" && body[0] !== openingBrace;
      return { status, data: isBinary ? body : this.read(sending, body.toString()) };
    } catch (error) {
      const { message, code, response } = error as HttpError;
      if (options.signal?.aborted) {
        this.log.info(`[${cgi}] ${method} request canceled`, options.signal.reason);
        return undefined;
      }
      this.drive.forget();
      this.log.error(`[${cgi}] ${method} rest error`, message);
      throw new HttpError(message, { code, url: path, response, wasHeard: wasHeard(error) });
    }
  }

  private write(
    { method, cgi, form, query, options }: Sending,
    { url, authorityFile, userAgent, keptCookies }: Road,
    session: SessionFields,
  ): [address: string, request: RoadRequest] {
    const isForm = method === "POST";
    const added = encodeForm({ ...query, r: makeNonce(), sid: session.vlSid });
    const address = `${url}${cgi}${cgi.includes("?") ? "&" : "?"}${added}&${this.device}`;
    const request = {
      authorityFile,
      method,
      headers: {
        "User-Agent": userAgent,
        Cookie: isForm && keptCookies !== undefined ? writeFormCookies(keptCookies, session) : writeSessionCookies(session),
        ...(isForm && { "Content-Type": "application/x-www-form-urlencoded" }),
      },
      body: isForm ? encodeForm(form) : undefined,
      timeoutMs: options.timeoutMs ?? commonTimeoutMs,
      signal: options.signal,
      ipAddress: options.ipAddress,
    };
    return [address, request];
  }

  /** Any answer says that the server can be reached, but for that of a gateway in its place. */
  private async reportReach(request: ReturnType<HttpRoad["read"]>, signal?: AbortSignal): ReturnType<HttpRoad["read"]> {
    const { statusManager, sseManager } = this.parts;
    if (statusManager.onLine === false) sseManager.broadcast({ type: SSE_TYPE.REQUEST_WITH_NO_NETWORK });
    try {
      const answer = await request;
      if (answer.status < 300) statusManager.updateOnlineStatus(true);
      else statusManager.updateOnlineStatusDelay(answer.status !== 503);
      return answer;
    } catch (error) {
      if (!signal?.aborted) statusManager.updateOnlineStatusDelay(false);
      throw error;
    }
  }

  /** Only while the session is still the one that asked: a late answer must not mix with a newer sign-in. */
  private async takeCookies(lines: readonly string[], sid: string): Promise<void> {
    const { account } = this.parts;
    const fields = readSessionCookies(lines);
    if (Object.keys(fields).length === 0 || sid !== account.session.vlSid) return;
    await account.update(fields).catch((error: unknown) => this.log.error("_setResponseCookie error:", error));
  }

  private read({ path, transform }: Sending, text: string): unknown {
    const startedAt = performance.now();
    let data: unknown;
    try {
      data = transform(text);
    } catch (error) {
      // Its message may quote the reply.
      const { name } = error as Error;
      this.log.error(`RestManager:get, cgi success, url[${path}], but memoryModelTransformResponse error: ${name}`);
      throw new Error(`the reply can't be read: ${name}`);
    }
    const costMs = Math.round(performance.now() - startedAt);
    if (costMs > slowTransformMs) {
      const slow = `RestManager:get, url[${path}], memoryModelTransformResponse costTime ${costMs} ms`;
      this.log.warn(slow);
      if (Math.random() < 0.1) FaultlogHelper.captureMessage(slow);
    }
    return data;
  }
}

const makeNonce = (): string => `${Math.floor(Math.random() * 1e13)}${Date.now()}`;
