import { HttpRoad, isCertificateError, type ReadRequest, type WholeAnswer } from "@/common/node/HttpRoad";
import type { Proxy } from "@/common/node/Proxy";
import { RequestThread, type ThreadNetwork } from "@/common/node/RequestThread";

/** So many in a second cost the thread that makes them a tenth of its time. */
const manyPerSecond = 100;

/**
 * The way to all servers of a process that sometimes makes thousands of short requests, for small files: then a thread carries these.
 * It knows the network as it was when it began, and makes way for another one when that changes.
 */
export class BusyRoad extends HttpRoad {
  private thread?: Promise<RequestThread | undefined>;
  private recent = { since: 0, count: 0 };

  constructor(
    private readonly ownProxy: Proxy,
    private readonly mostByItself = manyPerSecond,
  ) {
    super(ownProxy);
  }

  override async read(address: string | URL, request: ReadRequest): Promise<WholeAnswer> {
    const isStream = Symbol.asyncIterator in Object(request.body);
    if (isStream || !(this.thread || this.hasMany())) return super.read(address, request);
    const beginning = (this.thread ??= this.beginThread());
    const thread = await beginning;
    if (!thread) return super.read(address, request);
    try {
      return await thread.read(String(address), request);
    } catch (error) {
      if (this.thread === beginning) this.learnFrom(error); // a newer one knows it already
      throw error;
    }
  }

  override learnFrom(error: unknown): void {
    super.learnFrom(error);
    if (isCertificateError(error)) this.leaveThread();
  }

  /** After the proxy has changed, too. */
  override closeIdle(): void {
    super.closeIdle();
    this.leaveThread();
  }

  private hasMany(): boolean {
    const now = performance.now();
    if (now - this.recent.since > 1000) this.recent = { since: now, count: 0 };
    return ++this.recent.count > this.mostByItself;
  }

  /** Nothing when the machine has no thread left, or nobody can tell the proxy now: a later request tries again. */
  private beginThread(): Promise<RequestThread | undefined> {
    const forget = (): void => {
      if (this.thread === beginning) this.thread = undefined;
    };
    const begin = async (): Promise<RequestThread | undefined> => {
      try {
        return new RequestThread(await this.describeNetwork(), forget);
      } catch (error) {
        this.log.warn("requests go on without a thread of their own:", error);
        forget();
        return undefined;
      }
    };
    const beginning = begin();
    return beginning;
  }

  private async describeNetwork(): Promise<ThreadNetwork> {
    const { trustMode, ownProxy } = this;
    const [proxySetting, systemRoots] = await Promise.all([ownProxy.readSetting(), trustMode ? ownProxy.readSystemRoots() : []]);
    return { proxySetting, systemRoots, trustMode };
  }

  private leaveThread(): void {
    void this.thread?.then((thread) => thread?.leave());
    this.thread = undefined;
  }
}
