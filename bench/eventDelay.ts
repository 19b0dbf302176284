import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import { Cleanup } from "@/common/cleanup";
import { TestDesktop, testPage } from "@/desktop/chromium/testDesktop.fixture";
import { createHttpApp } from "@/node/app";
import { InvokeController } from "@/node/controller/invokeController";
import { SseController } from "@/node/controller/sseController";
import { SseManager } from "@/node/service/sse/SseManager";
import { median, type Figure } from "./figure";

const events = 500;
export const now = (): number => performance.timeOrigin + performance.now();
const page = (address: string): string => `<!doctype html><script>
  const heard = [];
  const now = () => performance.timeOrigin + performance.now();
  const source = new EventSource("${address}");
  source.onmessage = ({ data }) => {
    if (data === "💓") return;
    JSON.parse(decodeURIComponent(data));
    heard.push(now());
  };
</script>`;

/** How long an event of the local service is on its way to a page. */
export async function* measureEventDelay(): AsyncGenerator<Figure> {
  const cleanup = new Cleanup();
  const hub = new SseManager(cleanup);
  const app = createHttpApp(new InvokeController(() => undefined, ""), new SseController(hub, () => "key"));
  const server = createServer(app).listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  const fixture = await TestDesktop.start(page(`http://page1.localhost:${port}/sse?skey=key`));
  try {
    const window = fixture.desktop.windows.create({});
    await window.page.load(testPage);
    while ((await window.page.run<number>("source.readyState")) !== 1) await sleep(10);

    const sentAt: number[] = [];
    for (let n = 0; n < events; n++) {
      sentAt.push(now());
      hub.broadcast({ type: "migrate_complete", data: { ret: 0 } });
      await sleep(2);
    }
    while ((await window.page.run<number>("heard.length")) < events) await sleep(10);
    const heardAt = await window.page.run<number[]>("heard");
    const ahead = await clockDifference((code) => window.page.run<number>(code));
    const delays = heardAt.map((at, n) => at - ahead - sentAt[n]!);
    yield { name: "event from the local service to a page, median", value: median(delays), unit: "ms" };
  } finally {
    await fixture.close();
    cleanup.run();
    server.close();
    server.closeAllConnections();
  }
}

/** By how much the page's clock is ahead of ours: the quickest answer tells best. */
export async function clockDifference(run: (code: string) => Promise<number>): Promise<number> {
  let best = { tookMs: Infinity, ahead: 0 };
  for (let n = 0; n < 100; n++) {
    const askedAt = now();
    const there = await run("now()");
    const tookMs = now() - askedAt;
    if (tookMs < best.tookMs) best = { tookMs, ahead: there - (askedAt + tookMs / 2) };
  }
  return best.ahead;
}
