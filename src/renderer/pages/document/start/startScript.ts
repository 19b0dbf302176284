import { createDocPreloadBridge } from "@/renderer/pages/document/start/DocPreloadBridge";
import { HostChannel } from "@/renderer/pages/document/start/HostChannel";
import { createProgramBridges, followPage } from "@/renderer/pages/document/start/programBridges";

declare global {
  interface Window {
    sendToHost?: (text: string) => void;
  }
}

/** Runs in a document's page before its first script. All that it may do, it asks our page for. */
const { sendToHost } = window;
if (sendToHost) {
  const channel = new HostChannel(sendToHost);
  const { TalkoraJSBridge, ...bridges } = createProgramBridges(channel);
  const DocPreloadBridge = createDocPreloadBridge(channel);
  Object.assign(window, { ...bridges, DocPreloadBridge, lettrio_preloadIPCRenderer: channel });
  Object.defineProperty(window, "TalkoraJSBridge", { value: TalkoraJSBridge }); // it can't be replaced
  followPage(channel);
}
