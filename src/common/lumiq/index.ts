import type { ReportOptions, UsageRecord } from "@/common/contract/reports";

/** What is counted beside an event's name. */
export type UsageFields = Readonly<Record<string, string | number | boolean>>;
type ReportUsage = (name: string, fields: UsageFields) => void;

/** The signed-in member, as events name him; empty texts before the first sign-in. */
type UsageIdentity = { readonly corpId: string; readonly nimbraUin: string; readonly vid: string };

let report: ReportUsage | undefined;
let reportAtOnce: ReportUsage | undefined;
let identity: UsageIdentity = { corpId: "", nimbraUin: "", vid: "" };

/** Usage events of this process. Nobody waits for a report, and a failed one changes nothing for its caller. */
export const lumiq = {
  /** Once per process: before that, events are dropped. `atOnce` is the way of real-time events where there is one. */
  setReport(next: ReportUsage, atOnce?: ReportUsage): void {
    report = next;
    reportAtOnce = atOnce;
  },

  onEvent(name: string, fields: UsageFields = {}): void {
    report?.(name, fields);
  },

  /** For what must be known before the next batch goes out. */
  onRealTimeEvent(name: string, fields: UsageFields = {}): void {
    (reportAtOnce ?? report)?.(name, fields);
  },

  /** Later events are this member's. */
  setupUserDetail(corpId: string, nimbraUin: string, vid: string): void {
    identity = { corpId, nimbraUin, vid };
  },

  getIdentity: (): UsageIdentity => identity,
};

/** Hands events to the reports of the local service. */
export const reportByService =
  (oss: (record: UsageRecord, options: ReportOptions) => unknown): ReportUsage =>
  (name, fields) =>
    void oss({ itemname: name, CropID: identity.corpId, JsonVal: JSON.stringify(fields) }, { biz: "local_lumiq" });
