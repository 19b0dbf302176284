import { DeviceIdUtils } from "@/common/DeviceIdUtils";
import type { FaultSender } from "@/common/node/FaultlogClient";
import type { HttpRoad } from "@/common/node/HttpRoad";
import { Logger } from "@/common/logsink";
import type { Preference } from "@/common/node/Preference";
import { MathUtils } from "@/common/utils/MathUtils";

/** The exception-reporting client of one kind of process. */
export type FaultReporter = {
  captureMessage(text: string): void;
  captureException(error: unknown): void;
  addBreadcrumb(text: string): void;
};

type Needs = { readonly preference: Preference; readonly road: Pick<HttpRoad, "open"> };
type Start = (needs: Needs, nimbraUin?: string, vid?: string, appPath?: string) => Promise<void>;

const log = new Logger("FaultlogHelper");

let reporter: FaultReporter | undefined;

/** The start of a process may fail too, before anybody takes its reports. */
const early: Array<(to: FaultReporter) => void> = [];
const mostEarly = 20;

function tell(report: (to: FaultReporter) => void): void {
  if (reporter) report(reporter);
  else if (early.length < mostEarly) early.push(report);
}

/** Again after each sign-in: later reports name the member. */
const startFor =
  (kind: FaultSender["kind"]): Start =>
  async ({ preference, road }, nimbraUin = "1", vid = "1", appPath = "") => {
    try {
      const deviceId = await DeviceIdUtils.getDeviceId(preference);
      log.info(`start isMainProcess = ${kind === "main"}`, nimbraUin, vid, deviceId, appPath);
      const { FaultlogClient } = await import("@/common/node/FaultlogClient");
      FaultlogHelper.setReporter(new FaultlogClient({ kind, deviceId, nimbraUin, vid, appPath }, road));
    } catch (error) {
      log.warn("start faultlog fail ", error);
    }
  };

/** Reports failures that a developer should hear of. Nobody waits for a report, and a failed one changes nothing for its caller. */
export const FaultlogHelper = {
  startForMainProcess: startFor("main"),
  startForNodeProcess: startFor("node"),

  setReporter(next: FaultReporter): void {
    reporter = next;
    for (const report of early.splice(0)) report(next);
  },

  captureMessage(text: string, ratio = 1): void {
    log.info(`captureMessage happen ${text} ratio = ${ratio}`);
    if (MathUtils.checkRatio(ratio)) tell((to) => to.captureMessage(text));
  },

  captureException(error: unknown, ratio = 1): void {
    log.info(`captureException happen ${String(error)} ratio = ${ratio}`);
    if (MathUtils.checkRatio(ratio)) tell((to) => to.captureException(error));
  },

  /** Later reports carry it. */
  addBreadcrumb(text: string): void {
    log.info(`addBreadcrumb happen ${text}`);
    tell((to) => to.addBreadcrumb(text));
  },
};
