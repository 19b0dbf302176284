import { onScopeDispose, shallowRef } from "vue";
import type { WebViewEvents, WebViewOptions } from "@/common/contract/pageBridge";
import { outsideAddress } from "@/common/outsideAddress";

/** A page of others in the frame of that name. The frame has to stand before anything is shown in it. */
export function useWebView(frameName: string) {
  const view = window.desktop.webView(frameName);
  const hasFailed = shallowRef(false);
  let address = "";
  let options: WebViewOptions = {};

  const on = <E extends keyof WebViewEvents>(name: E, listener: WebViewEvents[E]): void =>
    onScopeDispose(view.on(name, listener));
  on("navigated", (url) => (address = url));
  on("failLoad", () => (hasFailed.value = true));

  async function load(url: string): Promise<void> {
    address = url;
    hasFailed.value = false;
    await view.load(url, options);
  }

  return {
    view,
    /** Until the component ends. */
    on,
    hasFailed,
    /** Nothing happens with what is no page of the web. What it has been told once holds for later pages, too. */
    show: async (url: string, changes: WebViewOptions = {}): Promise<void> => {
      const outside = outsideAddress(url);
      if (!outside) return;
      options = { ...options, ...changes };
      await load(outside);
    },
    /** The page of a document that lies on this machine, by the address that the local service has named: never by one from outside. */
    showDocument: load,
    showAgain: () => load(address),
  };
}
