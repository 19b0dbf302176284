/*
 * Builds the connections that the other services share: events, pushes to the pages, online state
 * and requests through a proxy. The road is made on top of the proxy, and a change of either the
 * online state or the proxy settings closes its idle connections.
 */
import { BusyRoad } from "@/common/node/BusyRoad";
import { Proxy } from "@/common/node/Proxy";
import { StandAlone } from "@/common/standAlone";
import { createEventCenter } from "@/node/lib/serviceEvents";
import type { ServiceHost } from "@/node/service/ServiceHost";
import type { Stores } from "@/node/service/createStores";
import { SseManager } from "@/node/service/sse/SseManager";
import { StatusManager } from "@/node/service/status/StatusManager";

export type Network = ReturnType<typeof createNetwork>;

/** The roads to the servers, to the pages and between the services. */
export function createNetwork({ invokeShell, cleanup }: ServiceHost, { proxySettings }: Pick<Stores, "proxySettings">) {
  const events = createEventCenter();
  // Without a stored row the proxy gets an empty object instead of a missing one.
  const proxy = new Proxy(async () => (await proxySettings.getOne()) ?? {});
  const road = new BusyRoad(proxy);
  events.on("ONLINE_CHANGE", () => road.closeIdle());
  return {
    events,
    sseManager: new SseManager(cleanup),
    statusManager: new StatusManager(invokeShell, events),
    standAlone: new StandAlone(() => invokeShell("mainService.checkIsStandalongLogin", [], true)),
    proxy: {
      updateProxy(): void {
        // The settings come first, so that connections opened after the idle ones are closed
        // already follow them.
        proxy.updateProxy();
        road.closeIdle();
      },
    },
    road,
  };
}
