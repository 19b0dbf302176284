import type { Invoke } from "@/common/contract/calls";
import { Logger } from "@/renderer/platform/Logger";

/** Passes on what the browser says of the network; the local service tells every window. */
export function reportOnlineStatus(invoke: Invoke): void {
  const logger = new Logger("lifeCycle");
  for (const onLine of [true, false])
    window.addEventListener(onLine ? "online" : "offline", () => {
      logger.info(`onlineStatusChange: onLine ${onLine} `);
      invoke("StatusManager.updateOnlineStatus", onLine).catch(() => {}); // logged by the client
    });
}
