import { DEFAULT_SEND_BATCH_SIZE, REQUEST_OPTIONS, type RequestOptions, SDK_NAME, SDK_VERSION } from "./constants";
import { type Interceptor, OSDetailInterceptor } from "./interceptor/osdetailInterceptor";
import { getMac } from "./mac";
import { HttpRequest, type Post } from "./transport/request";
import { LumiqEvent, type Params } from "./types/lumiqevent";

export { getMac, HttpRequest, type Interceptor, LumiqEvent, type Post };

type LumiqOptions = {
  readonly enableDebug: boolean;
  readonly enableHttps: boolean;
  readonly versionCode: string;
  /** The hash that names the machine; of a network card's address when absent. */
  readonly mac?: string;
  /** "host", or "host:port" for a service at a port of its own. */
  readonly hosts: { readonly release: string; readonly debug: string };
  readonly post: Post;
};

/** The client of the usage-report service, one a process. A failed send is told to the interceptors and not repeated. */
export class Lumiq {
  private static request?: HttpRequest;
  private static interceptors: Interceptor[] = [];
  private static waiting: LumiqEvent[] = [];

  /** Before the first event. A second call begins anew. */
  static init(appKey: string, options: LumiqOptions): void {
    const { versionCode, mac = getMac(), enableHttps, post } = options;
    const commonFields = { appKey, versionCode, sdkName: SDK_NAME, sdkVersion: SDK_VERSION };
    this.request = new HttpRequest(findEndpoint(options), enableHttps, commonFields, post);
    this.interceptors = [new OSDetailInterceptor(mac)];
  }

  /** Later ones see, and may replace, what earlier ones have added. */
  static addInterceptor(interceptor: Interceptor): void {
    this.interceptors.push(interceptor);
  }

  static onEvent(name: string, params?: Params): void {
    this.add(new LumiqEvent(name, params));
  }

  /** Takes along what waits for a full batch. */
  static onRealTimeEvent(name: string, params?: Params): void {
    this.add(new LumiqEvent(name, params, true));
  }

  private static add(event: LumiqEvent): void {
    for (const interceptor of this.interceptors) interceptor.onAddEvent(event);
    this.waiting.push(event);
    if (event.isRealtime || this.waiting.length >= DEFAULT_SEND_BATCH_SIZE) void this.send(this.waiting.splice(0));
  }

  private static async send(events: readonly LumiqEvent[]): Promise<void> {
    try {
      if (!this.request) throw new Error("the client has not been initialised");
      await this.request.sendEvents(events);
      for (const interceptor of this.interceptors) interceptor.onSendSuccess(events);
    } catch (error) {
      for (const interceptor of this.interceptors) interceptor.onSendFail(events, error);
    }
  }
}

function findEndpoint({ enableDebug, enableHttps, hosts }: LumiqOptions) {
  const { path, isDebug, port }: RequestOptions =
    REQUEST_OPTIONS[`${enableDebug ? "DEBUG" : "RELEASE"}_${enableHttps ? "HTTPS" : "HTTP"}_OPTION`];
  const [host = "", ownPort] = hosts[isDebug ? "debug" : "release"].split(":");
  return { host, path, port: ownPort ? Number(ownPort) : port };
}
