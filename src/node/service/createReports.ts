/*
 * Sets up the reports of this process: faults, usage, memory use and log uploads. `createReports`
 * starts with nobody signed in and hands `lumiq` its ways out. The returned `followSignIn` then
 * adds the member's ids and begins the crash reports and the memory monitor. The `ReportManager`
 * is given functions instead of values, so one object serves before, during and after a sign-in.
 */
import type { SessionFields } from "@/common/contract/account";
import { FaultlogHelper } from "@/common/node/FaultlogHelper";
import { getLogFolders } from "@/common/node/logFolder";
import { lumiq, reportByService } from "@/common/lumiq";
import { RealTimeEvents } from "@/common/lumiq/RealTimeEvents";
import { MemoryUsage } from "@/common/process/memoryUsage";
import { readOwnUse } from "@/common/process/ownUse";
import { readReportServices } from "@/common/reportServices";
import type { ServiceHost, Services } from "@/node/service/ServiceHost";
import type { Session } from "@/node/service/createSession";
import type { SignIns } from "@/node/service/login/SignIns";
import { NodeCrashReporter } from "@/node/service/reporter/NodeCrashReporter";
import { ReportManager } from "@/node/service/reporter/ReportManager";
import { copyStore } from "@/node/service/reporter/copyStore";
import { LoggerUploaderServer } from "@/node/service/reporter/LoggerUploaderServer";
import { ProcessCrashReporter } from "@/node/service/reporter/ProcessCrashReporter";
import { ReportFileUploader } from "@/node/service/reporter/ReportFileUploader";
import { bindRequests } from "@/node/service/rest/bindRequests";
import type { Network } from "@/node/service/createNetwork";

type Parts = Pick<Network, "events" | "statusManager" | "standAlone" | "road"> &
  Pick<Session, "rest" | "account"> & {
    readonly signIns: SignIns<unknown>;
  };

export type Reports = {
  readonly services: Pick<Services, "ReportManager" | "LoggerUploaderServer">;
  /** A usage report, and something that counts with nobody signed in, too. */
  readonly report: Services["ReportManager"]["oss"];
  readonly count: Services["ReportManager"]["moniterNoAuth"];
  /** To be called after each sign-in: reports name the member from then on. */
  readonly followSignIn: (session: Pick<SessionFields, "corpId" | "nimbraUin" | "vid">) => void;
};

/** All that this process reports to others. It begins at once, still without an account. */
export function createReports({ paths, preference, invokeShell }: ServiceHost, parts: Parts): Reports {
  const { rest, account, events, statusManager, road, standAlone, signIns } = parts;
  void FaultlogHelper.startForNodeProcess({ preference, road });
  // An empty `vlSid` means that there is no session: requests then use the plain `rest`, and the
  // vid is empty even if the account still holds one. With a session, requests are bound to the
  // signal of the account. An `onLine` of exactly false counts as offline, any other value does
  // not.
  const reports = new ReportManager(
    () => (account.session.vlSid === "" ? rest : bindRequests(rest, account.signal)),
    () => (account.session.vlSid === "" ? "" : account.session.vid),
    () => statusManager.onLine === false,
  );
  events.on("CERTIFICATE_ERROR", () => reports.moniter({ sublogid: 3 }, { biz: "performance" }));
  const realTime = new RealTimeEvents(preference, standAlone, readReportServices(), road);
  // Two ways out: records go through the `ReportManager`, named events through `realTime`, and
  // nobody waits for the latter.
  lumiq.setReport(
    reportByService((record, options) => reports.oss(record, options)),
    (name, fields) => void realTime.report(name, fields),
  );

  const memoryUsage = new MemoryUsage(process.pid, readOwnUse);
  const uploader = new ReportFileUploader(rest, account, road);
  const crashes = new ProcessCrashReporter(invokeShell, preference, reports, uploader);
  const sources = {
    logFolders: getLogFolders(paths.userData),
    // `signIns.now` is read when a copy is asked for, so it is the store of the sign-in at that
    // moment and not of the one at start.
    copyStore: async (path: string) => copyStore(await signIns.now.signIn.tables.files.getSqliteHelper(), path),
  };
  // `report` and `count` are handed on as plain functions and would lose their `this` without
  // `bind`.
  return {
    services: {
      ReportManager: reports,
      LoggerUploaderServer: new LoggerUploaderServer(sources, uploader),
    },
    report: reports.oss.bind(reports),
    count: reports.moniterNoAuth.bind(reports),
    followSignIn({ corpId, nimbraUin, vid }) {
      void crashes.reportCrash();
      NodeCrashReporter.start();
      // The second start for this process, now with the member's ids and the application path,
      // which the first one lacked.
      void FaultlogHelper.startForNodeProcess({ preference, road }, nimbraUin, vid, paths.appPath);
      lumiq.setupUserDetail(corpId, nimbraUin, vid);
      void memoryUsage.startMonitor();
    },
  };
}
