import { isNewer } from "@/common/isNewer";
import { Logger } from "@/common/logsink";
import type { Preference } from "@/common/node/Preference";
import type { SignedPackages } from "@/common/node/SignedPackages";
import type { UpdateFeed } from "@/common/wire/updateFeed";
import type { Desktop } from "@/desktop/types";
import { broadcast } from "@/main/windows/broadcast";
import type { HotScripts } from "@/main/updates/HotScripts";

const triedKey = "hadTryToUpdateVersion";

/** What the next start shows, by the face that was renewed. */
const firstPages: Readonly<Record<string, string>> = {
  nimbra: "nimbralocal://public.action/openhomepage",
  lettrio: "nimbralocal://public.action/openlettriolistpage",
  blackboard: "chalkra://public.action/openmain",
};

type HotUpdateNeeds = {
  readonly desktop: Desktop;
  readonly preference: Preference;
  readonly feed: string;
  readonly packages: Pick<SignedPackages, "find" | "download">;
  readonly scripts: HotScripts;
};

/** Renews the program's scripts without an installation, when the member agrees. */
export class HotUpdateController {
  private readonly log = new Logger("HotUpdateController");
  private ready: UpdateFeed | undefined;
  private isChecking = false;
  private isClosed = false;

  constructor(private readonly needs: HotUpdateNeeds) {}

  /** Downloads what is new, and offers it in every window. Never fails. */
  async gethotUpdate(): Promise<void> {
    if (this.isClosed || this.isChecking) return;
    this.isChecking = true;
    try {
      await this.prepare();
      if (!this.ready || this.isClosed) return;
      const { version, updatePageUrl } = this.ready;
      broadcast(this.needs.desktop, "hotUpdate", { version, updatePageUrl });
    } catch (error) {
      this.log.error("no new scripts:", error);
    } finally {
      this.isChecking = false;
    }
  }

  /** The member wants none in this run. */
  close(): void {
    this.isClosed = true;
  }

  /** The member agrees: the program starts anew with them. */
  async accept(product: string, version: string): Promise<void> {
    const { desktop, preference } = this.needs;
    if (this.ready?.version !== version) throw new Error(`the scripts of ${version} are not here`);
    await preference.set(triedKey, version, true);
    this.needs.scripts.accept(version, this.ready.base);
    const link = firstPages[product];
    desktop.app.relaunch(link ? [link] : []);
    desktop.app.quit();
  }

  private async prepare(): Promise<void> {
    const { app } = this.needs.desktop;
    const { feed, packages, scripts } = this.needs;
    const update = await packages.find(feed, "hot");
    if (!update || update.version === this.ready?.version || !isNewer(update.version, app.version)) return;
    if (update.base !== scripts.installedVersion(app.appPath, app.version)) return;
    // It was started once, and this is still the old one.
    if ((await this.needs.preference.get<string>(triedKey)) === update.version) return;
    await scripts.unpack(await packages.download(update), update.version, app.appPath);
    this.ready = update;
    this.log.info(`scripts of ${update.version} are ready`);
  }
}
