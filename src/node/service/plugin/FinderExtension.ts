import type { ShellManager } from "@/node/service/shell/ShellManager";

const extensionId = "com.quorvane.nimbra.findersync";
const checkEveryMs = 2_000;

/** macOS switches its Finder extensions off at times: as long as ours does not call, it is switched on again. */
export class FinderExtension {
  private missedChecks = 0;

  constructor(
    private readonly isConnected: () => boolean,
    private readonly shell: Pick<ShellManager, "run">,
  ) {}

  watch(): NodeJS.Timeout {
    this.doCheckConnection();
    return setInterval(() => this.doCheckConnection(), checkEveryMs).unref();
  }

  doCheckConnection(): void {
    if (this.isConnected()) {
      this.missedChecks = 0;
      return;
    }
    if (this.missedChecks % 5 === 0) this.shell.run("pluginkit", ["-e", "use", "-i", extensionId]);
    this.missedChecks += 1;
    if (this.missedChecks === 10) this.shell.run("killall", ["Finder"]); // the system starts it again, once is enough
  }
}
