/*
 * Gives lumiq its two outlets, a logged service call and the real time one, and hangs the other
 * reports of the main process on the shell's events. The sink is set before any listener is
 * registered, so a wake-up reported through lumiq finds it in place. The crash reporter starts at
 * the first showing of the main window from here on, while wake-ups are queued at each showing.
 * Pages get the fault address and share through a published value.
 */
import { DebounceQueue } from "@/common/debounce/DebounceQueue";
import { FaultlogHelper } from "@/common/node/FaultlogHelper";
import { lumiq, reportByService } from "@/common/lumiq";
import { RealTimeEvents } from "@/common/lumiq/RealTimeEvents";
import type { Preference } from "@/common/node/Preference";
import { NimbraCrashReporter } from "@/common/node/NimbraCrashReporter";
import { platformBranch } from "@/common/platformBranch";
import { readReportServices } from "@/common/reportServices";
import type { Shell } from "@/main/shell/index";

/** The shell's own reports, and those of crashed pages; tells pages where theirs go. */
export function startReports(shell: Shell, preference: Preference): void {
  const { desktop, invoke, mode, account, events, road } = shell;
  const services = readReportServices();
  void FaultlogHelper.startForMainProcess({ preference, road }, undefined, undefined, desktop.app.appPath);

  const realTime = new RealTimeEvents(preference, mode, services, road);
  lumiq.setReport(
    // Logged by the client. What nothing catches would be reported in turn.
    reportByService((record, options) => invoke("ReportManager.oss", record, options).catch(() => {})),
    (name, fields) => void realTime.report(name, fields),
  );

  const { faults, pageFaultShare } = services;
  desktop.published.set("pageFaults", { address: faults.render, share: pageFaultShare });
  // The account is read at each call rather than once here, so the list follows what the account
  // holds by then.
  const secrets = (): readonly string[] => {
    const { vlSid, vlSkey, vlDataTicket, vlHxticket, vlUinPwd } = account;
    return [vlSid, vlSkey, vlDataTicket, vlHxticket, vlUinPwd];
  };
  const crashes = new NimbraCrashReporter(desktop, services.crashes, secrets);
  events.once("main_window_shown", () => crashes.start());
  const wakeUps = DebounceQueue.getQueue("app_wakeup", 1_000);
  events.on("main_window_shown", () => wakeUps.addTask("drive", () => reportWakeUp(shell)));
}

/** The member has come back to the program. */
function reportWakeUp({ invoke, isAutoRun }: Shell): void {
  lumiq.onEvent("app_wakeup", { autoOpen: Number(isAutoRun()) });
  // The comparison becomes a number: 1 on a Mac, 0 elsewhere.
  const sublogid = Number(platformBranch() === "mac");
  // Logged by the client.
  invoke("ReportAdminLogManager.reportAdminLog", 1).catch(() => {});
  invoke("ReportManager.moniter", { sublogid }, { biz: "nimbra_IDKey" }).catch(() => {});
}
