/*
 * Gives a page under test a fake bridge as its desktop and a fetch that is answered by a function
 * of the test. A request passes from answerInvoke to askService, which wraps the result in the
 * form of a service reply. Both globals have to be stubbed before startPage is called, because it
 * reads the bridge straight away.
 */
import { flushPromises } from "@vue/test-utils";
import { onTestFinished, vi } from "vitest";
import type { Component } from "vue";
import { createFakeBridge, type FakeBridge, type FakeShell } from "@/renderer/platform/fakeBridge";
import { startPage, type Page } from "@/renderer/startPage";

/** The local service of a test. A thrown number becomes the `ret` of the reply. */
export type FakeService = (method: string, args: readonly unknown[]) => unknown;

export type TestPage = Page & { readonly bridge: FakeBridge; readonly root: HTMLElement };

/** Starts a page the way its entry does, between a fake shell and a fake service. It is gone when the test ends. */
export async function openTestPage(
  component: Component,
  { shell, service = () => undefined, prepare }: { shell?: FakeShell; service?: FakeService; prepare?: (page: Page) => void },
): Promise<TestPage> {
  const bridge = createFakeBridge(shell);
  vi.stubGlobal("desktop", bridge);
  vi.stubGlobal("fetch", answerInvoke(service));

  const page = startPage(component);
  prepare?.(page);
  const root = document.body.appendChild(document.createElement("div"));
  page.app.mount(root);
  onTestFinished(() => {
    page.app.unmount();
    root.remove();
    vi.unstubAllGlobals();
  });
  await flushPromises();
  return { ...page, bridge, root };
}

const answerInvoke =
  (service: FakeService) =>
  async (_address: string, { body, signal }: { body: URLSearchParams; signal?: AbortSignal }): Promise<Response> => {
    // Never resolves; it only loses the race below or rejects with the reason of the abort, as a
    // real fetch would.
    const cancelled = new Promise<never>((_resolve, reject) => signal?.addEventListener("abort", () => reject(signal.reason)));
    const reply = await Promise.race([cancelled, askService(service, body)]);
    return new Response(JSON.stringify({ ...reply, params: { responseStartTime: 0 } }));
  };

async function askService(service: FakeService, fields: URLSearchParams): Promise<object> {
  try {
    // A missing method is passed as an empty name and missing params as an empty list.
    const body = await service(fields.get("method") ?? "", JSON.parse(fields.get("params") ?? "[]") as unknown[]);
    return { head: { cgi: "", ret: 0, msg: "" }, body };
  } catch (error) {
    // Other errors are no refusals: they reject the fetch itself.
    if (typeof error !== "number") throw error;
    return { head: { cgi: "", ret: error, msg: "refused" } };
  }
}
