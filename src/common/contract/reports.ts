import { Call } from "@/common/contract/call";

/** One entry of the usage reports. */
export type UsageRecord = { readonly itemname: string } & {
  readonly [
    Field in
      | "CropID"
      | "DocID"
      | "JsonVal"
      | "Vid"
      | "type"
      | "corpid"
      | "itemid"
      | "channel1"
      | "channel2"
      | "extra1"
      | "extra2"
      | "extra3"
      | "extra4"
      | "extra5"
  ]?: string;
};

/** One occurrence of something that is counted. */
export type MonitorRecord = { readonly sublogid: number };

/** `biz` names the area that a report belongs to. */
export type ReportOptions = { readonly biz?: string };

/**
 * Reports of the local service. All but the log upload answer at once and never fail: nobody waits for a report. Those
 * "NoAuth" go out without anybody signed in, the others wait for a sign-in.
 */
export const ReportManager = {
  oss: new Call<(record: UsageRecord, options?: ReportOptions) => void>(),
  ossNoAuth: new Call<(record: UsageRecord, options?: ReportOptions) => void>(),
  moniter: new Call<(record: MonitorRecord, options?: ReportOptions) => void>(),
  moniterNoAuth: new Call<(record: MonitorRecord, options?: ReportOptions) => void>(),
};

export const LoggerUploaderServer = {
  /** Done when the logs of that many days are with the drive service, or at `url`; it fails when there are none. */
  upload: new Call<(url?: string, reportLogDay?: number, isNeedReportDb?: boolean) => Promise<void>>(),
};

export const ReportAdminLogManager = {
  /** Without member and company it is about the signed-in one. */
  reportAdminLog: new Call<(logType: number, vid?: string, corpId?: string, fileId?: string, docId?: string) => void>(),
  reportForward: new Call<(docId: string, docTitle: string, shareCode: string) => void>({ secret: [2] }),
};
