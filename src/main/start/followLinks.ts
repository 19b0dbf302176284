import type { Dispatcher } from "@/common/dispatcher/Dispatcher";
import { DispatcherType, type Action } from "@/common/dispatcher/DispatcherType";
import { Logger } from "@/common/logsink";
import { parseSchemeUrl } from "@/common/schemeUrl";
import type { Desktop } from "@/desktop/types";
import { findLink } from "@/main/start/findLink";
import { obeyLink } from "@/main/start/obeyLink";

type Needs = { readonly desktop: Pick<Desktop, "app">; readonly dispatcher: Dispatcher<Action> };

/**
 * Has the faces obey the link that this run was started with, and those that are opened while it runs: they come as the arguments
 * of another start. Each waits until the shell is ready.
 */
export function followLinks({ desktop, dispatcher }: Needs, launchArgs: readonly string[], ready: Promise<unknown>): void {
  const log = new Logger("followLinks");
  const follow = (args: readonly string[], isLaunch: boolean): void => {
    const schemeUrlString = findLink(args);
    if (schemeUrlString === undefined) return;
    const schemeUrl = parseSchemeUrl(schemeUrlString);
    log.info(`handle-scheme${isLaunch ? "[launch]" : ""}:`, schemeUrl.protocol, schemeUrl.pathname);
    const obey = (): void =>
      isLaunch
        ? dispatcher.dispatch({ action: DispatcherType.MAIN_LAUNCHSCHEMA, data: { schemeUrl } })
        : obeyLink(dispatcher, schemeUrlString);
    ready.then(obey).catch((error: unknown) => log.error("a link is not obeyed", error));
  };
  follow(launchArgs, true);
  desktop.app.on("secondStart", (args) => follow(args, false));
}
