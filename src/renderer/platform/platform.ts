import { inject, onScopeDispose, type InjectionKey } from "vue";
import type { WindowMessages } from "@/common/constants/windowMessages";
import type { PageBridge } from "@/common/contract/pageBridge";
import { createInvoke, type InvokeClient } from "@/common/invoke";
import { MsgType } from "@/common/ipc/MsgType";
import { Logger } from "@/common/logsink";
import { StandAlone } from "@/common/standAlone";
import { AdEventEmitter } from "@/renderer/platform/AdEventEmitter";
import { createApi, type Api } from "@/renderer/platform/Api";
import type { CallHost } from "@/renderer/platform/api/frame";
import { createAppIPC, type AppIPC } from "@/renderer/platform/AppIPC";
import { createEventsCenter, type EventsCenter, type Subscribe } from "@/renderer/platform/EventsCenter";
import { createGetGlobal, type GetGlobal } from "@/renderer/platform/getGlobal";
import { createLogic, type Logic } from "@/renderer/platform/Logic";
import { createPostFromPage } from "@/renderer/platform/postFromPage";
import { createSetting, type Setting } from "@/renderer/platform/Setting";
import { Sse } from "@/renderer/platform/Sse";
import { createTransmitter, type Transmitter } from "@/renderer/platform/Transmitter";

declare global {
  interface Window {
    /** In place before the page's first script. */
    readonly desktop: PageBridge;
  }
}

/** All that a page reaches beyond itself, by name. */
export type Platform = {
  readonly AdEventEmitter: AdEventEmitter;
  readonly Api: Api;
  readonly AppIPC: AppIPC;
  readonly EventsCenter: EventsCenter;
  readonly Logic: Logic;
  readonly Setting: Setting;
  readonly Transmitter: Transmitter;
  readonly getGlobal: GetGlobal;
  readonly invoke: InvokeClient;
  readonly Sse: Sse;
  readonly standAlone: StandAlone;
};

export function createPlatform(bridge: PageBridge, host: CallHost): Platform {
  const getGlobal = createGetGlobal(bridge);
  const EventsCenter = createEventsCenter(bridge);
  const AppIPC = createAppIPC(bridge, getGlobal);
  const onRestart = (listener: () => void): void => EventsCenter.nodeSvrRestart("on", listener);
  const getToken = async (): Promise<number> => {
    await getGlobal("BaseController").getNodeServerState();
    return getGlobal("httpIpcToken");
  };
  const getPort = async (): Promise<number> => {
    const { getNodeServerState, getConfig } = getGlobal("BaseController");
    await getNodeServerState(); // a service that starts anew may end up at another port
    return (await getConfig()).NODE_SVR_PORT;
  };
  const post = createPostFromPage(bridge.facts.pageId);
  const invoke = createInvoke({ getToken, getPort, onRestart, post });
  const Logic = createLogic(bridge, getGlobal, invoke);
  // The browser opens six connections to one host at most, for all windows together, and each stream holds one for good:
  // under a host name of its own no page takes them from another, nor from its calls.
  const getSseUrl = async (): Promise<string> =>
    `http://page${bridge.facts.pageId}.localhost:${await getPort()}/sse?skey=${encodeURIComponent(Logic.getVlSkey())}`;
  const standAlone = new StandAlone(async () => {
    const isStandalone = (await bridge.invoke(MsgType.MSG_APP_ISSTANDALONGLOGIN)) as boolean;
    new Logger("standalone").info(`rendererIsStandAlone= ${isStandalone}`);
    return isStandalone;
  });
  return {
    AdEventEmitter: new AdEventEmitter(),
    Api: createApi({ invoke, AppIPC, getGlobal, Logic, standAlone }, host),
    AppIPC,
    EventsCenter,
    Logic,
    Setting: createSetting(bridge, getGlobal, invoke),
    Transmitter: createTransmitter({ bridge, invoke, getGlobal, Logic }),
    getGlobal,
    invoke,
    Sse: new Sse(getSseUrl, onRestart),
    standAlone,
  };
}

export const platformKey: InjectionKey<Platform> = Symbol("platform");

export function usePlatform(): Platform {
  const platform = inject(platformKey);
  if (!platform) throw new Error("the page was started without its platform");
  return platform;
}

/** Hears the shell for as long as the component lives. */
export function useShellEvent<Name extends keyof WindowMessages>(
  subscribe: Subscribe<Name>,
  handler: Parameters<Subscribe<Name>>[1],
): void {
  subscribe("on", handler);
  onScopeDispose(() => subscribe("off", handler));
}
