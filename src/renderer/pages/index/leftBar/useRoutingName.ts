/*
 * Joins the cookie and tag from Logic into one text while the debug flag is on, and reads both
 * again at each update event; otherwise the text stays empty.
 */
import { shallowRef } from "vue";
import { DebugHost } from "@/common/DebugHost";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";

/** The test server that developers have chosen; others have none. */
export function useRoutingName() {
  const { EventsCenter, Logic } = usePlatform();
  const logger = new Logger("renderer/pages/index/leftBar/useRoutingName");
  const routingName = shallowRef("");

  async function read(): Promise<void> {
    // Either part may be empty: "a" and "" join to "a ", which trim cuts to "a".
    routingName.value = [await Logic.getTollanCookie(), await Logic.getTollanTag()].join(" ").trim();
  }
  if (DebugHost.getDebugConfigFlag()) {
    const readAgain = (): void => void read().catch((error: unknown) => logger.warn("the test server is not known", error));
    readAgain();
    useShellEvent(EventsCenter.updateTollan, readAgain);
  }
  return routingName;
}
