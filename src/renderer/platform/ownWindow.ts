import type { OwnWindow } from "@/renderer/components/widgetHost";
import { Logger } from "@/renderer/platform/Logger";
import type { Platform } from "@/renderer/platform/platform";

const logger = new Logger("renderer/closeminmax");

export function createOwnWindow({ Logic, EventsCenter }: Pick<Platform, "Logic" | "EventsCenter">): OwnWindow {
  const { maximize, enterFullScreen, unmaximize, leaveFullScreen } = EventsCenter;
  return {
    isMax: Logic.isCurrentWindowMax,
    onMaxChange(listener) {
      const grow = (): void => listener(true);
      const shrink = (): void => listener(false);
      const change = (mode: "on" | "off"): void => {
        for (const event of [maximize, enterFullScreen]) event(mode, grow);
        for (const event of [unmaximize, leaveFullScreen]) event(mode, shrink);
      };
      change("on");
      return () => change("off");
    },
    min: Logic.minWindow,
    toggleMax: Logic.maxWindow,
    close() {
      logger.info("close the window");
      return Logic.closeWindow();
    },
  };
}
