import type { Undo } from "@/common/cleanup";
import type { AdminServerConfig, HalyxVidReply, ProxySetting } from "@/common/contract/mainService";
import type { Language } from "@/common/contract/shellModules";
import { decryptText, encryptText } from "@/main/halyx/ConnectionCrypto";
import type { HalyxTransport, LinkRecord } from "@/main/halyx/HalyxSocket";
import { HalyxRequests, type RequestOptions } from "@/main/halyx/HalyxRequests";
import type { ShellModule } from "@/main/lib/ShellModule";

type IpcRequestOptions = RequestOptions & {
  /** Answers the whole reply with its result code, not its data alone. */
  readonly slient?: boolean;
};

type Reply<Data> = { readonly ret?: number; readonly data?: Data };
type ProxyData = {
  readonly isSet?: boolean;
  readonly type?: number;
  readonly ip?: string;
  readonly port?: number | string;
  readonly account?: string;
  readonly password?: string;
};

type ConnectionFacts = {
  readonly appVersion: string;
  readonly appPath: string;
  readonly isStandalone: () => Promise<boolean>;
  /** The drive server of who is signed in without Halyx. */
  readonly ownDrive: () => Promise<AdminServerConfig | undefined>;
  readonly isDebugging: () => boolean;
  /** The language while Halyx names none. */
  readonly ownLanguage: () => Promise<Language>;
  /** Pages start in it without asking. */
  readonly languageKnown: (language: Language) => void;
  /** Has the program use the proxy that Halyx uses; without one, that of its own setting. */
  readonly applyProxy: (setting?: ProxySetting) => void;
};

const languages: ReadonlyArray<Language | undefined> = [undefined, "zh-CN", "zh-TW", "en"];
const proxyTypes: ReadonlyArray<ProxySetting["type"]> = ["", "http", "socks", "socks"];
const serverConfigLifeMs = 3_000;
const languageLimitMs = 2_000;
const settingLimitMs = 1_500;

/** Asks Halyx, the host messenger, whose sign-in, proxy, server address and language the program follows. */
export class AppConnectionManager extends HalyxRequests implements ShellModule<"appConnectionManager"> {
  private readonly pageHandlers = new Map<(record: object) => void, Map<string, Undo>>();
  private language: Language | undefined;
  private ownLanguage: Language | undefined;
  private serverConfig: { readonly askedAtMs: number; readonly reply: Reply<AdminServerConfig> } | undefined;
  private lastServer: AdminServerConfig | undefined;

  constructor(
    transport: HalyxTransport,
    private readonly facts: ConnectionFacts,
  ) {
    super(transport);
  }

  /** Any request by its path, "halyx/getCustomName"; answers the data of the reply. */
  async appIpcRequest(path: string, fields: LinkRecord = {}, { slient, ...options }: IpcRequestOptions = {}): Promise<object> {
    const reply = (await this.facts.isStandalone())
      ? { ret: 0, data: await this.answerAlone(path) }
      : await this.winEventPromise<Reply<object>>(
          path.replace("/", "_"),
          { ...fields, is_encrypted: Number(fields["is_encrypted"] ?? 1) },
          options,
        );
    return slient ? reply : (reply.data ?? {});
  }

  /** What a program without Halyx knows by itself. */
  private async answerAlone(path: string): Promise<object> {
    return path === "halyx/getHalyxLangConfig" ? { type: await this.readOwnLanguage() } : {};
  }

  /** For pages. "off" takes the handler that "on" was given; the undo does the same when the page ends. */
  async appIpcMessage(mode: "on" | "off", name: string, handler: (record: object) => void): Promise<Undo | undefined> {
    const known = this.pageHandlers.get(handler) ?? new Map<string, Undo>();
    known.get(name)?.();
    known.delete(name);
    if (known.size === 0) this.pageHandlers.delete(handler);
    if (mode === "off") return undefined;
    // Before anything is waited for: an "off" that comes meanwhile has to find it.
    this.pageHandlers.set(handler, known.set(name, this.transport.on(name, handler)));
    if (await this.facts.isStandalone()) return this.appIpcMessage("off", name, handler);
    return () => void this.appIpcMessage("off", name, handler);
  }

  /** Sends any message to Halyx and answers its reply: for trying out, in debug mode alone. */
  async nimbra_winTest(name: string, fields: object): Promise<object> {
    if (!this.facts.isDebugging()) throw new Error("nimbra_winTest needs the debug mode");
    return this.winEventPromise(name, fields as LinkRecord, { timeout: languageLimitMs });
  }

  /** Enciphers what links on the clipboard carry: only clients beside a Halyx of the same kind can read it. */
  async halyx_encryptKeyWithToken(text: string): Promise<string> {
    return encryptText(text, this.transport.keys().token);
  }

  async halyx_decryptKeyWithToken(text: string): Promise<string> {
    return decryptText(text, this.transport.keys().token);
  }

  /** The member of Halyx, and unless told otherwise a code with which the drive lets that member in. */
  async halyx_getVid({ isNotNeedCode = false, timeout = 2_000 } = {}): Promise<HalyxVidReply> {
    if (await this.facts.isStandalone()) throw new Error("can not halyx_getVid in standalong version");
    const { appVersion, appPath } = this.facts;
    return await this.winEventPromise("halyx_getVid", { isNotNeedCode, appVersion, appPath, is_encrypted: 0 }, { timeout });
  }

  /** Kept from the first answer on; a later change arrives as a message. */
  async halyx_getHalyxLangConfig(): Promise<Language> {
    if (this.language || (await this.facts.isStandalone())) return this.language ?? (await this.readOwnLanguage());
    const fields = { is_encrypted: 0 };
    const { ret, data } = await this.winEventPromise<Reply<{ type?: number }>>("halyx_getHalyxLangConfig", fields, {
      timeout: languageLimitMs,
    });
    return await this.takeLanguage(ret === 0 ? data?.type : 0);
  }

  /** The same until the program ends: one that is chosen meanwhile holds from the restart on, in all windows. */
  private async readOwnLanguage(): Promise<Language> {
    return (this.ownLanguage ??= await this.facts.ownLanguage());
  }

  /** As Halyx numbers it; 0 leaves the choice to us. */
  async takeLanguage(type = 0): Promise<Language> {
    this.language = languages[Number(type)] ?? (await this.readOwnLanguage());
    this.facts.languageKnown(this.language);
    return this.language;
  }

  /** 0 when Halyx reports none. */
  async halyx_getHalyxFontConfig(): Promise<number> {
    const options = { timeout: languageLimitMs };
    const reply = await this.winEventPromise<Reply<{ type?: number }>>("halyx_getHalyxFontConfig", { is_encrypted: 0 }, options);
    return (reply.ret === 0 && reply.data?.type) || 0;
  }

  /** The folder that the member has chosen in Halyx. */
  async halyx_nimbraDownloadPath(): Promise<string | undefined> {
    return await this.askSettings("halyx_nimbraDownloadPath", true, async () => {
      const reply = await this.winEventPromise<Reply<string>>("halyx_nimbraDownloadPath", {}, { timeout: settingLimitMs });
      return reply.ret === 0 ? reply.data : undefined;
    });
  }

  async halyx_getHalyxProxyConfig(wantsResult = false): Promise<ProxySetting | "" | undefined> {
    if (await this.facts.isStandalone()) {
      this.facts.applyProxy();
      return undefined;
    }
    return await this.askSettings("halyx_getHalyxProxyConfig", wantsResult, async () => {
      const reply = await this.winEventPromise<Reply<ProxyData>>("halyx_getHalyxProxyConfig", {}, { timeout: settingLimitMs });
      if (reply.ret !== 0) return undefined;
      const setting = this.readProxy(reply.data ?? {});
      this.facts.applyProxy(setting);
      return setting;
    });
  }

  /**
   * Where the company's drive server is. While Halyx is silent its last good answer holds: a local service that starts then has no other
   * way to learn it.
   */
  async halyx_getHalyxAdminServerConfig(wantsResult = false): Promise<AdminServerConfig | "" | undefined> {
    const own = await this.facts.ownDrive();
    if (own) return wantsResult ? own : undefined;
    const answer = await this.askSettings("halyx_getHalyxAdminServerConfig", wantsResult, async () => {
      const askedAtMs = Date.now();
      if (!this.serverConfig || askedAtMs - this.serverConfig.askedAtMs > serverConfigLifeMs) {
        const reply = await this.winEventPromise<Reply<AdminServerConfig>>(
          "halyx_getHalyxAdminServerConfig",
          {},
          { timeout: settingLimitMs },
        );
        this.serverConfig = { askedAtMs, reply };
        if (reply.ret === 0) this.lastServer = reply.data;
      }
      return this.serverConfig.reply.ret === 0 ? this.serverConfig.reply.data : undefined;
    });
    return answer === "" ? (this.lastServer ?? "") : answer;
  }

  /** Another company may have another one, which must not get the session of the first. */
  forgetServer(): void {
    this.serverConfig = this.lastServer = undefined;
  }

  /** Settings are wished for, never needed: a failure answers the empty text. */
  private async askSettings<T>(name: string, wantsResult: boolean, ask: () => Promise<T>): Promise<T | "" | undefined> {
    try {
      const answer = await ask();
      return wantsResult ? answer : undefined;
    } catch (error) {
      this.log.error(`${name} fail:`, error);
      return wantsResult ? "" : undefined;
    }
  }

  private readProxy({ isSet, type = 0, ip = "", port = "", account = "", password = "" }: ProxyData): ProxySetting {
    return {
      switch: isSet ? "on" : "off",
      type: proxyTypes[type] ?? "",
      host: ip,
      port,
      username: account,
      password: password && decryptText(password, this.transport.keys().proxyPassword),
    };
  }
}
