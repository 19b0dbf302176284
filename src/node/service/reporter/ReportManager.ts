import { setTimeout as delay } from "node:timers/promises";
import type { ServiceOf } from "@/common/contract/calls";
import type { MonitorRecord, ReportOptions, UsageRecord } from "@/common/contract/reports";
import { Logger } from "@/common/logsink";
import { hideSecrets } from "@/common/logsink/hideSecrets";
import { hideSecretsIn } from "@/common/logsink/hideSecretsIn";
import { type ClientReport, clientReportPath } from "@/common/wire/reports";
import type { RestClient } from "@/node/model/logic_model/endpoint";
import { retryHttpRequest } from "@/node/service/rest/retryHttpRequest";

const collectMs = 5_000;
const retryMs = 30_000;
const mostWaiting = 1_000;
const mostAtOnce = 100;

type GivenRecord = Partial<UsageRecord> | MonitorRecord;

/** The member in whose time it happened; empty when nobody was signed in. */
type Waiting = { readonly vid: string; readonly report: Omit<ClientReport, "record"> & { readonly record: GivenRecord } };

/** Usage reports and counts, sent to the drive service in batches. Nobody waits for them, and what can't be sent is dropped. */
export class ReportManager implements ServiceOf<"ReportManager"> {
  private readonly log = new Logger("ReportManager");
  private waiting: Waiting[] = [];
  private isSending = false;

  constructor(
    /** The client of whoever is signed in. */
    private readonly getClient: () => RestClient,
    /** Who is signed in; empty for nobody. */
    private readonly getVid: () => string,
    private readonly isOffline: () => boolean,
  ) {}

  oss(record: UsageRecord, options?: ReportOptions): void {
    this.add("oss", record, options);
  }

  ossNoAuth(record: UsageRecord, options?: ReportOptions): void {
    this.add("ossNoAuth", record, options);
  }

  moniter(record: MonitorRecord, options?: ReportOptions): void {
    this.add("moniter", record, options);
  }

  moniterNoAuth(record: MonitorRecord, options?: ReportOptions): void {
    this.add("moniterNoAuth", record, options);
  }

  private add(kind: ClientReport["kind"], record: GivenRecord, options: ReportOptions = {}): void {
    // The drive service's client reports each failed request: that of a report must not become the next report.
    if ("JsonVal" in record && record.JsonVal?.includes(clientReportPath)) return;
    this.waiting.push({ vid: this.getVid(), report: { kind, record, options, time: Date.now() } });
    if (this.waiting.length > mostWaiting) this.waiting.shift();
    if (!this.isSending) void this.sendAll();
  }

  /** What has to wait for a sign-in, or for the network, goes with the first report after it. */
  private async sendAll(): Promise<void> {
    this.isSending = true;
    do {
      await delay(collectMs, undefined, { ref: false });
    } while (await this.sendBatch());
    this.isSending = false;
  }

  /** The session that they are sent with says whose they are: those of a member who has left wait for his return. */
  private takeBatch(): readonly ClientReport[] {
    if (this.isOffline()) return [];
    const now = this.getVid();
    const isReady = ({ vid, report }: Waiting): boolean =>
      now === "" ? report.kind.endsWith("NoAuth") : vid === "" || vid === now;
    const taken = new Set(this.waiting.filter(isReady).slice(0, mostAtOnce));
    this.waiting = this.waiting.filter((one) => !taken.has(one));
    // Not before: each small file brings ten reports, and of thousands only the last ones are kept.
    return Array.from(taken, ({ report }) => ({ ...report, record: withoutSecrets(report.record) }));
  }

  /** Whether there was anything to send. */
  private async sendBatch(): Promise<boolean> {
    const client = this.getClient();
    const batch = this.takeBatch();
    if (batch.length === 0) return false;
    try {
      await retryHttpRequest(() => this.post(client, batch), 2, retryMs);
    } catch (error) {
      this.log.warn(`${batch.length} reports are lost`, error);
    }
    return true;
  }

  private async post(client: RestClient, batch: readonly ClientReport[]): Promise<void> {
    const reply = await client.post(clientReportPath, { items: JSON.stringify(batch) });
    if (!reply?.body) throw new Error("the session has run out");
  }
}

/** `JsonVal` is JSON text, and must still be afterwards. */
function withoutSecrets(record: GivenRecord): object {
  if (!("JsonVal" in record) || record.JsonVal === undefined) return hideSecretsIn(record);
  const { JsonVal, ...others } = record;
  return { ...hideSecretsIn(others), JsonVal: hideInJson(JsonVal) };
}

function hideInJson(text: string): string {
  try {
    return JSON.stringify(hideSecretsIn(JSON.parse(text) as unknown));
  } catch {
    return hideSecrets(text);
  }
}
