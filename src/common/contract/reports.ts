/** One entry of the usage reports. */
export type UsageRecord = { readonly itemname: string } & {
  readonly [Field in "CropID" | "DocID" | "JsonVal" | "corpid" | "channel1" | "extra2" | "extra3"]?: string;
};

/** One occurrence of something that is counted. */
export type MonitorRecord = { readonly sublogid: number };

/** `biz` names the area that a report belongs to. */
export type ReportOptions = { readonly biz?: string };

/**
 * Reports of the local service. All but the log upload answer at once and never fail: nobody waits for a report. Those
 * "NoAuth" go out without anybody signed in, the others wait for a sign-in.
 */
export type ReportCalls = {
  "ReportManager.oss": (record: UsageRecord, options?: ReportOptions) => void;
  "ReportManager.ossNoAuth": (record: UsageRecord, options?: ReportOptions) => void;
  "ReportManager.moniter": (record: MonitorRecord, options?: ReportOptions) => void;
  "ReportManager.moniterNoAuth": (record: MonitorRecord, options?: ReportOptions) => void;
  /** Done when the logs of that many days are with the drive service, or at `url`; it fails when there are none. */
  "LoggerUploaderServer.upload": (url?: string, reportLogDay?: number, isNeedReportDb?: boolean) => Promise<void>;
  /** Without member and company it is about the signed-in one. */
  "ReportAdminLogManager.reportAdminLog": (
    logType: number,
    vid?: string,
    corpId?: string,
    fileId?: string,
    docId?: string,
  ) => void;
  "ReportAdminLogManager.reportForward": (docId: string, docTitle: string, shareCode: string) => void;
};

export const reportCallable: Readonly<Record<keyof ReportCalls, true>> = {
  "ReportManager.oss": true,
  "ReportManager.ossNoAuth": true,
  "ReportManager.moniter": true,
  "ReportManager.moniterNoAuth": true,
  "LoggerUploaderServer.upload": true,
  "ReportAdminLogManager.reportAdminLog": true,
  "ReportAdminLogManager.reportForward": true,
};
