import { inject, onScopeDispose, type InjectionKey } from "vue";
import type { BridgeListener, PageBridge } from "@/common/contract/pageBridge";
import { createInvoke, type InvokeClient } from "@/common/invoke";
import { createApi, type Api } from "@/renderer/platform/Api";
import { createEventsCenter, type EventsCenter, type Subscribe } from "@/renderer/platform/EventsCenter";
import { createGetGlobal, type GetGlobal } from "@/renderer/platform/getGlobal";
import { createLogic, type Logic } from "@/renderer/platform/Logic";
import { postFromPage } from "@/renderer/platform/postFromPage";

declare global {
  interface Window {
    /** In place before the page's first script. */
    readonly desktop: PageBridge;
  }
}

/** All that a page reaches beyond itself, by name. */
export type Platform = {
  readonly Api: Api;
  readonly EventsCenter: EventsCenter;
  readonly Logic: Logic;
  readonly getGlobal: GetGlobal;
  readonly invoke: InvokeClient;
};

export function createPlatform(bridge: PageBridge): Platform {
  const getGlobal = createGetGlobal(bridge);
  const EventsCenter = createEventsCenter(bridge);
  const invoke = createInvoke({
    getToken: () => getGlobal("httpIpcToken"),
    async getPort() {
      const { getNodeServerState, getConfig } = getGlobal("BaseController");
      await getNodeServerState(); // a service that starts anew may end up at another port
      return (await getConfig()).NODE_SVR_PORT;
    },
    onRestart: (listener) => EventsCenter.nodeSvrRestart("on", listener),
    post: postFromPage,
  });
  return { Api: createApi(invoke), EventsCenter, Logic: createLogic(bridge, getGlobal), getGlobal, invoke };
}

export const platformKey: InjectionKey<Platform> = Symbol("platform");

export function usePlatform(): Platform {
  const platform = inject(platformKey);
  if (!platform) throw new Error("the page was started without its platform");
  return platform;
}

/** Hears the shell for as long as the component lives. */
export function useShellEvent(subscribe: Subscribe, handler: BridgeListener): void {
  subscribe("on", handler);
  onScopeDispose(() => subscribe("off", handler));
}
