/*
 * Builds the three ways to a newer program and connects them to page messages and timers. Full
 * updates run only when a page asks. New scripts are looked for on a timer, and a page's answer
 * accepts them or closes the matter for this run. The urgent query runs at once and then at
 * intervals, without any page. Both timers end when the program is about to quit.
 */
import { join } from "node:path";
import { pageChannels } from "@/common/constants/pageChannels";
import { Logger } from "@/common/logsink";
import type { HttpRoad } from "@/common/node/HttpRoad";
import { SignedPackages } from "@/common/node/SignedPackages";
import { version } from "@/common/packageFacts";
import { readUpdateService } from "@/common/updateService";
import { updatePaths } from "@/common/wire/updateFeed";
import { AutoUpdate, type AutoUpdateNeeds } from "@/main/updates/AutoUpdate";
import type { HotScripts } from "@/main/updates/HotScripts";
import { HotUpdateController } from "@/main/updates/HotUpdateController";
import { UrgentUpdate } from "@/main/updates/UrgentUpdate";

/**
 * 7,200,000 ms are two hours.
 */
const urgentCheckMs = 7_200_000;

type Needs = AutoUpdateNeeds & { readonly hotScripts: HotScripts; readonly road: HttpRoad };

/** Looks for new versions from now on, and obeys the pages that offer them. */
export function startUpdates(needs: Needs): void {
  const { desktop, preference, hotScripts: scripts, road } = needs;
  const { app, channels, dialogs, sessions } = desktop;
  const { address, publicKey, queryAddress, hotCheckMs } = readUpdateService();
  const log = new Logger("startUpdates");
  const report = (error: unknown): void => log.error("the update does not go on:", error);

  const full = new AutoUpdate(needs);
  // A check or an installation may reject, and no page waits for the outcome, so the failure ends
  // in the log.
  channels.on(pageChannels.autoUpdate, (_from, product: string) => void full.check(product).catch(report));
  channels.on(pageChannels.updateNow, (_from, _product: string, wanted: string) => void full.install(wanted).catch(report));

  const folder = join(app.path("userData"), "updates");
  const packages = new SignedPackages((request) => sessions.default.request(request), publicKey, folder);
  const hot = new HotUpdateController({ desktop, preference, feed: address + updatePaths.hotFeed, packages, scripts });
  channels.on(pageChannels.hotUpdateNotice, (_from, product: string, wanted: string) => {
    hot.accept(product, wanted).catch(report);
  });
  channels.on(pageChannels.closeHotUpdate, () => hot.close());
  // The first look comes only after one whole interval. No catch is needed here, since
  // gethotUpdate logs its own errors.
  const hotTimer = setInterval(() => void hot.gethotUpdate(), hotCheckMs);

  const urgent = new UrgentUpdate(queryAddress, version, road, dialogs);
  void urgent.check();
  const urgentTimer = setInterval(() => void urgent.check(), urgentCheckMs);
  app.on("willQuit", () => {
    clearInterval(hotTimer);
    clearInterval(urgentTimer);
  });
}
