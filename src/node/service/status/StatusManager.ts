import type { ServiceOf } from "@/common/contract/calls";
import { Logger } from "@/common/logsink";
import type { InvokeShell } from "@/node/lib/invoke";
import type { EventCenter } from "@/node/lib/serviceEvents";

/** A network that fails for a moment is not offline yet. */
const offlineAfterMs = 40_000;

/** Whether the drive server can be reached. Who talks to it reports here; every window sees it in the shared state. */
export class StatusManager implements ServiceOf<"StatusManager"> {
  private readonly log = new Logger("node/service/StatusManager");
  private timer?: NodeJS.Timeout;
  /** Unknown before the first report. */
  onLine?: boolean;

  constructor(
    private readonly invokeShell: InvokeShell,
    private readonly events: EventCenter,
  ) {}

  updateOnlineStatus(onLine: boolean): void {
    const wasSilent = this.timer !== undefined;
    clearTimeout(this.timer);
    this.timer = undefined;
    if (onLine === this.onLine) {
      if (onLine && wasSilent) this.events.emit("SERVER_BACK");
      return;
    }
    this.onLine = onLine;
    this.log.info("StatusManager.updateOnlineStatus: ", onLine);
    void this.invokeShell("mainService.statesyncCommit", ["status_update", { onLine }]);
    this.events.emit("ONLINE_CHANGE", onLine);
  }

  /** Offline counts only when no good report comes for a while. */
  updateOnlineStatusDelay(onLine: boolean): void {
    if (onLine) this.updateOnlineStatus(true);
    else this.timer ??= setTimeout(() => this.updateOnlineStatus(false), offlineAfterMs);
  }

  getOnLine(): boolean | undefined {
    return this.onLine;
  }

  noticesResumed(): void {
    this.events.emit("NOTICES_MISSED");
  }
}
