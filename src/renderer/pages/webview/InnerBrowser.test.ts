/*
 * Drives the browser window with a fake web view whose events the test emits itself and whose
 * loads it collects. It follows one address from the bridge to a link opened from the page, then
 * to a failed load and its retry.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import type { WebView, WebViewEvents } from "@/common/contract/pageBridge";
import { Events } from "@/common/events";
import InnerBrowser from "@/renderer/pages/webview/InnerBrowser.vue";
import { openTestPage } from "@/renderer/testPage.fixture";

type TestWindow = { readonly happyDOM: { readonly settings: { enableIframePageLoading: boolean } } };

test("the window follows its page to others of the web, says when one can't be reached, and tries it again", async () => {
  (window as unknown as TestWindow).happyDOM.settings.enableIframePageLoading = true;
  const events = new Events<WebViewEvents>();
  const loads: unknown[] = [];
  const view = {
    on: (name: keyof WebViewEvents, listener: never) => events.on(name, listener),
    load: async (...load: unknown[]) => void loads.push(load),
    // Whatever script the window runs in its page, this text is the answer, and it must show up in
    // the window.
    run: async () => "帮助中心",
  } as unknown as WebView;
  const { bridge, root } = await openTestPage(InnerBrowser, { shell: { webView: () => view } });
  const urlOptions = { userAgent: "Own/1" };
  bridge.emit("MSG_WINDOW_BROWSER_LOAD_URL", { url: "https://a.test/", urlOptions });
  // Of the three only the https address may reach `load`, with the same options as the first.
  for (const url of ["https://a.test/next", "javascript:alert(1)", "file:///etc/passwd"]) events.emit("newWindow", url);
  events.emit("domReady");
  await flushPromises();
  expect(loads).toEqual([
    ["https://a.test/", urlOptions],
    ["https://a.test/next", urlOptions],
  ]);
  expect(root.textContent).toContain("帮助中心");

  events.emit("failLoad", "no network", "");
  await flushPromises();
  root.querySelector<HTMLElement>(".nb_state button")?.click();
  await flushPromises();
  // The retry takes the address reached last, not the one that the window was opened with.
  expect(loads.at(-1)).toEqual(["https://a.test/next", urlOptions]);
  expect(root.textContent).not.toContain("连接失败");
});
