import type { WindowMessage } from "@/common/constants/windowMessages";
import type { Desktop } from "@/desktop/types";

/** Every window hears it, hidden ones too. */
export function broadcast(desktop: Desktop, ...[channel, ...args]: WindowMessage): void {
  for (const window of desktop.windows.all()) window.page.send(channel, ...args);
}

/** Every window of one face. */
export function tellFace(desktop: Desktop, appId: string, ...[channel, ...args]: WindowMessage): void {
  for (const window of desktop.windows.all()) if (window.appId === appId) window.page.send(channel, ...args);
}
