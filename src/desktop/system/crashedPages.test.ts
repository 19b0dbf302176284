/*
 * Crashes one page three times on a faked `performance` clock, then asks for a retry, and compares
 * the addresses loaded.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { retryChannel } from "@/common/contract/crashedPage";
import { createMemoryDesktop } from "@/desktop/memory";

test("each crash after a calm minute counts as a first one", async () => {
  vi.useFakeTimers({ toFake: ["performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const desktop = createMemoryDesktop();
  const window = desktop.windows.create({});
  const page = desktop.pageOf(window);
  const main = "http://nimbra.localhost/index.html";
  await page.load(main);
  // The first crash has none before it and the second comes 120,000 ms later, so both reload;
  // 54,000 ms is under the minute and brings the crash page.
  for (const minutes of [5, 2, 0.9]) {
    vi.advanceTimersByTime(minutes * 60_000);
    page.emit("crashed");
    await desktop.settled();
  }
  page.bridge.send(retryChannel);
  await desktop.settled();
  expect(page.loads.map(({ url }) => url)).toEqual([main, main, main, `http://nimbra.localhost/crashed.html#${main}`, main]);
});
