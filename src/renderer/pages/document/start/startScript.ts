import { createDocPreloadBridge } from "@/renderer/pages/document/start/DocPreloadBridge";
import { HostChannel } from "@/renderer/pages/document/start/HostChannel";

declare global {
  interface Window {
    sendToHost?: (text: string) => void;
  }
}

/** Runs in a document's page before its first script. All that it may do, it asks our page for. */
const { sendToHost } = window;
if (sendToHost) {
  const channel = new HostChannel(sendToHost);
  Object.assign(window, { DocPreloadBridge: createDocPreloadBridge(channel), lettrio_preloadIPCRenderer: channel });
}
