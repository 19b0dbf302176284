import type { WindowMessages } from "@/common/constants/windowMessages";
import type { BridgeListener, PageBridge } from "@/common/contract/pageBridge";

/** "on" adds the handler, "off" removes that same handler. */
export type Subscribe = (mode: "on" | "off", handler: BridgeListener) => void;
export type EventsCenter = ReturnType<typeof createEventsCenter>;

/** What the shell tells pages, by name, so that no page spells a channel. */
export function createEventsCenter(bridge: PageBridge) {
  const channel =
    (name: keyof WindowMessages): Subscribe =>
    (mode, handler) => {
      if (mode === "on") bridge.on(name, handler);
      else bridge.off(name, handler);
    };
  return {
    nodeSvrRestart: channel("node_svr_restart"),
    maximize: channel("MSG_WINDOW_NIMBRA_MAXIMIZE"),
    unmaximize: channel("MSG_WINDOW_NIMBRA_UNMAXIMIZE"),
    enterFullScreen: channel("MSG_WINDOW_NIMBRA_ENTERFULLSCREEN"),
    leaveFullScreen: channel("MSG_WINDOW_NIMBRA_LEAVEFULLSCREEN"),
  };
}
