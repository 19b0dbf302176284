/** What is counted beside an event's name. */
export type UsageFields = Readonly<Record<string, string | number | boolean>>;
export type ReportUsage = (name: string, fields: UsageFields) => void;

let report: ReportUsage | undefined;

/** Usage events of this process. Nobody waits for a report, and a failed one changes nothing for its caller. */
export const lumiq = {
  /** Once per process: before that, events are dropped. */
  setReport(next: ReportUsage): void {
    report = next;
  },

  onEvent(name: string, fields: UsageFields = {}): void {
    report?.(name, fields);
  },
};
