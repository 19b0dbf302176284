import type { AdminServerConfig, HalyxVidReply, ProxySetting } from "@/common/contract/mainService";
import type { Language } from "@/common/contract/shellModules";
import { Logger } from "@/common/logsink";
import { decryptText } from "@/main/base/appConnect/ConnectionCrypto";
import type { HalyxTransport, LinkRecord } from "@/main/base/appConnect/HalyxSocket";
import type { ShellModule } from "@/main/lib/ShellModule";

export type RequestOptions = {
  /** Of each send; 0 waits for ever. */
  readonly timeout?: number;
  /** How often the request is sent at most; it is sent once in any case. */
  readonly retryNum?: number;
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

export type ConnectionFacts = {
  readonly appVersion: string;
  readonly appPath: string;
  readonly isStandalone: () => Promise<boolean>;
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
/** No answer comes to what was never sent: Halyx gets a moment to start, and the member no long wait. */
const unsentPauseMs = 300;

/** Asks Halyx, the host messenger, whose sign-in, proxy, server address and language the program follows. */
export class AppConnectionManager implements ShellModule<"appConnectionManager"> {
  private readonly log = new Logger("main/common/module/appConnect");
  private language: Language | undefined;
  private serverConfig: { readonly askedAtMs: number; readonly reply: Reply<AdminServerConfig> } | undefined;

  constructor(
    private readonly transport: HalyxTransport,
    private readonly facts: ConnectionFacts,
  ) {}

  /** One request; the reply is the whole record of Halyx. */
  winEventPromise<R>(name: string, fields: LinkRecord, { timeout = 0, retryNum = 2 }: RequestOptions = {}): Promise<R> {
    const record = { ...fields, send_pipe: "halyx", ac_id: Math.random().toString(36).slice(2) };
    this.log.info(name, record);
    return new Promise<R>((resolve, reject) => {
      const startMs = Date.now();
      let sends = 0;
      let timer: NodeJS.Timeout | undefined;
      const stop = (): void => {
        clearTimeout(timer);
        offSuccess();
        offFailure();
      };
      const offSuccess = this.transport.on<R>(`${name}-${record.ac_id}`, (reply) => {
        stop();
        this.log.info(`${name} costedTime ${Date.now() - startMs}`);
        resolve(reply);
      });
      const offFailure = this.transport.on(`${name}-${record.ac_id}-error`, (reason) => {
        stop();
        reject(new Error(typeof reason === "string" ? reason : JSON.stringify(reason)));
      });
      const send = (): void => {
        sends++;
        if (timeout > 0) timer = setTimeout(expire, timeout);
        this.transport.send(name, record).catch((error: unknown) => {
          this.log.error(`${name} could not be sent`, error);
          clearTimeout(timer);
          timer = setTimeout(expire, unsentPauseMs);
        });
      };
      const expire = (): void => {
        if (sends < retryNum) return send();
        stop();
        reject(new Error("error: time out"));
      };
      send();
    });
  }

  /** Any request by its path, "halyx/getCustomName"; answers the data of the reply. */
  async appIpcRequest(path: string, fields: LinkRecord, options?: RequestOptions): Promise<object> {
    if (await this.facts.isStandalone()) throw new Error(`can not ${path} in standalong version`);
    const record = { ...fields, is_encrypted: fields["is_encrypted"] || 1 };
    return (await this.winEventPromise<Reply<object>>(path.replace("/", "_"), record, options)).data ?? {};
  }

  /** The member of Halyx, and unless told otherwise a code with which the drive lets that member in. */
  async halyx_getVid({ isNotNeedCode = false, timeout = 2_000 } = {}): Promise<HalyxVidReply> {
    if (await this.facts.isStandalone()) throw new Error("can not halyx_getVid in standalong version");
    const { appVersion, appPath } = this.facts;
    return await this.winEventPromise("halyx_getVid", { isNotNeedCode, appVersion, appPath, is_encrypted: 0 }, { timeout });
  }

  /** Kept from the first answer to the end of the process; a later change arrives as a message. */
  async halyx_getHalyxLangConfig(): Promise<Language> {
    if (this.language || (await this.facts.isStandalone())) return this.language ?? (await this.facts.ownLanguage());
    const fields = { is_encrypted: 0 };
    const { ret, data } = await this.winEventPromise<Reply<{ type?: number }>>("halyx_getHalyxLangConfig", fields, {
      timeout: 2_000,
    });
    this.language = (ret === 0 && languages[data?.type ?? 0]) || (await this.facts.ownLanguage());
    this.facts.languageKnown(this.language);
    return this.language;
  }

  async halyx_getHalyxProxyConfig(wantsResult = false): Promise<ProxySetting | "" | undefined> {
    if (await this.facts.isStandalone()) {
      this.facts.applyProxy();
      return undefined;
    }
    return await this.askSettings("halyx_getHalyxProxyConfig", wantsResult, async () => {
      const reply = await this.winEventPromise<Reply<ProxyData>>("halyx_getHalyxProxyConfig", {}, { timeout: 1_500 });
      if (reply.ret !== 0) return undefined;
      const setting = this.readProxy(reply.data ?? {});
      this.facts.applyProxy(setting);
      return setting;
    });
  }

  /** Where the company's drive server is. */
  async halyx_getHalyxAdminServerConfig(wantsResult = false): Promise<AdminServerConfig | "" | undefined> {
    return await this.askSettings("halyx_getHalyxAdminServerConfig", wantsResult, async () => {
      const askedAtMs = Date.now();
      if (!this.serverConfig || askedAtMs - this.serverConfig.askedAtMs > serverConfigLifeMs) {
        const reply = await this.winEventPromise<Reply<AdminServerConfig>>(
          "halyx_getHalyxAdminServerConfig",
          {},
          { timeout: 1_500 },
        );
        this.serverConfig = { askedAtMs, reply };
      }
      return this.serverConfig.reply.ret === 0 ? this.serverConfig.reply.data : undefined;
    });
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
