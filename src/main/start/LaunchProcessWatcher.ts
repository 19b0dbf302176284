import { Logger } from "@/common/logsink";
import { lumiq } from "@/common/lumiq";
import type { Preference } from "@/common/node/Preference";
import type { ShellModule } from "@/main/lib/ShellModule";

const resultKey = "launch_success";

/** Reports whether the main page was there a minute after Halyx had asked for it. */
export class LaunchProcessWatcher implements ShellModule<"LaunchProcessWatcher"> {
  private readonly log = new Logger("LaunchProcessWatcher");
  private isFirst = true;
  private timer: NodeJS.Timeout | undefined;

  constructor(
    private readonly preference: Preference,
    /** Who is signed in, or was last. */
    private readonly member: Readonly<Record<"corpId" | "vid", string>>,
    /** The main page is there. */
    private readonly onLaunched = (): void => {},
    private readonly patienceMs = 60_000,
  ) {}

  /** A further request begins the minute anew. */
  async startWatch(): Promise<void> {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.check(), this.patienceMs).unref();
    await this.setLaunchResult(0);
  }

  async setLaunchResult(result: 0 | 1): Promise<void> {
    if (result === 1) this.onLaunched();
    await this.preference.set(resultKey, result);
  }

  private async check(): Promise<void> {
    const { isFirst } = this;
    this.isFirst = false;
    if ((await this.preference.get<number>(resultKey)) === 1) {
      this.log.info("launch success");
      if (isFirst) lumiq.onEvent("nimbra_firstlaunch_success");
      return;
    }
    this.log.error("launch error: no main page after a minute");
    lumiq.onEvent("nimbra_launch_fail", { isFirstLaunch: Number(isFirst) });
    const { corpId: expectCorpId, vid: expectVid } = this.member;
    if (isFirst) lumiq.onEvent("nimbra_firstlaunch_fail", { expectCorpId, expectVid });
  }
}
