import { flushPromises } from "@vue/test-utils";
import { onTestFinished, vi } from "vitest";
import type { Component } from "vue";
import { createFakeBridge, type FakeBridge, type FakeShell } from "@/renderer/platform/fakeBridge";
import { answerInvoke, type FakeService } from "@/renderer/platform/fakeService";
import { startPage, type Page } from "@/renderer/startPage";

export type TestPage = Page & { readonly bridge: FakeBridge; readonly root: HTMLElement };

/** Starts a page the way its entry does, between a fake shell and a fake service. It is gone when the test ends. */
export async function openTestPage(
  component: Component,
  { shell, service = () => undefined, prepare }: { shell?: FakeShell; service?: FakeService; prepare?: (page: Page) => void },
): Promise<TestPage> {
  const bridge = createFakeBridge(shell);
  vi.stubGlobal("desktop", bridge);
  vi.stubGlobal("fetch", answerInvoke(service));

  const page = await startPage(component);
  prepare?.(page);
  const root = document.body.appendChild(document.createElement("div"));
  page.app.mount(root);
  onTestFinished(() => {
    page.app.unmount();
    root.remove();
    vi.unstubAllGlobals();
    vi.stubGlobal("fetch", () => new Promise(() => {})); // what the page still asks goes to no real address
  });
  await flushPromises();
  return { ...page, bridge, root };
}
