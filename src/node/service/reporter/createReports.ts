import type { SQLiteHelper } from "@quorvane/nm-db";
import type { SessionFields } from "@/common/contract/account";
import { FaultlogHelper } from "@/common/node/FaultlogHelper";
import type { HttpRoad } from "@/common/node/HttpRoad";
import { getLogFolders } from "@/common/node/logFolder";
import { lumiq, reportByService } from "@/common/lumiq";
import { RealTimeEvents } from "@/common/lumiq/RealTimeEvents";
import type { Preference } from "@/common/node/Preference";
import { readReportServices } from "@/common/reportServices";
import type { StandAlone } from "@/common/standAlone";
import type { InvokeShell } from "@/node/lib/invoke";
import type { Services } from "@/node/service";
import type { LoginAccount } from "@/node/service/login/LoginAccount";
import { NodeCrashReporter } from "@/node/service/NodeCrashReporter";
import { ReportManager } from "@/node/service/ReportManager";
import { copyStore } from "@/node/service/reporter/copyStore";
import { LoggerUploaderServer } from "@/node/service/reporter/LoggerUploaderServer";
import { ProcessCrashReporter } from "@/node/service/reporter/ProcessCrashReporter";
import { ReportAdminLogManager } from "@/node/service/reporter/ReportAdminLogManager";
import { type DriveClient, ReportFileUploader } from "@/node/service/reporter/ReportFileUploader";
import type { StatusManager } from "@/node/service/status/StatusManager";
import type { PathRecord } from "@/node/shellapp";

type Parts = {
  readonly paths: PathRecord;
  readonly preference: Preference;
  readonly invokeShell: InvokeShell;
  readonly rest: DriveClient;
  readonly account: LoginAccount;
  readonly statusManager: StatusManager;
  readonly road: HttpRoad;
  readonly standAlone: StandAlone;
  readonly store: () => Promise<SQLiteHelper>;
};

export type Reports = {
  readonly services: Pick<Services, "ReportManager" | "LoggerUploaderServer" | "ReportAdminLogManager">;
  /** To be called after each sign-in: reports name the member from then on. */
  readonly followSignIn: (session: SessionFields) => void;
};

/** All that this process reports to others. It begins at once, still without an account. */
export function createReports(parts: Parts): Reports {
  const { paths, preference, invokeShell, rest, account, statusManager, road, standAlone, store } = parts;
  void FaultlogHelper.startForNodeProcess({ preference, road });
  const reports = new ReportManager(
    rest,
    () => (account.session.vlSid === "" ? "" : account.session.vid),
    () => statusManager.onLine === false,
  );
  const realTime = new RealTimeEvents(preference, standAlone, readReportServices(), road);
  lumiq.setReport(
    reportByService((record, options) => reports.oss(record, options)),
    (name, fields) => void realTime.report(name, fields),
  );

  const uploader = new ReportFileUploader(rest, account, road);
  const crashes = new ProcessCrashReporter(invokeShell, preference, reports, uploader);
  const sources = {
    logFolders: getLogFolders(paths.userData),
    copyStore: async (path: string) => copyStore(await store(), path),
  };
  return {
    services: {
      ReportManager: reports,
      LoggerUploaderServer: new LoggerUploaderServer(sources, uploader),
      ReportAdminLogManager: new ReportAdminLogManager(rest, account),
    },
    followSignIn({ corpId, nimbraUin, vid }) {
      void crashes.reportCrash();
      NodeCrashReporter.start();
      void FaultlogHelper.startForNodeProcess({ preference, road }, nimbraUin, vid, paths.appPath);
      lumiq.setupUserDetail(corpId, nimbraUin, vid);
    },
  };
}
