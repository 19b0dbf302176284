/*
 * Sends events from a local HTTP service to a page over an event stream and takes the time each is
 * on its way. The page notes when it has decoded an event, this process when it sent it, and the
 * two lists are matched by position. As the clocks belong to different processes, their difference
 * is estimated from quick questions to the page and taken off each delay.
 */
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
/**
 * Milliseconds since the epoch with fractions, so that times of two processes can be compared.
 */
export const now = (): number => performance.timeOrigin + performance.now();
/** Run in the page, whose text may hold no script of its own. */
const listen = (address: string): string => `void (() => {
  globalThis.heard = [];
  globalThis.now = () => performance.timeOrigin + performance.now();
  globalThis.source = new EventSource("${address}");
  source.onmessage = ({ data }) => {
    if (data === "💓") return;
    JSON.parse(decodeURIComponent(data));
    heard.push(now());
  };
})()`;

/** How long an event of the local service is on its way to a page. */
export async function* measureEventDelay(): AsyncGenerator<Figure> {
  const cleanup = new Cleanup();
  const hub = new SseManager(cleanup);
  const app = createHttpApp(new InvokeController(() => undefined, ""), new SseController(hub, () => "key"));
  const server = createServer(app).listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  const fixture = await TestDesktop.start("<!doctype html>");
  try {
    const window = fixture.desktop.windows.create({});
    await window.page.load(testPage);
    await window.page.run(listen(`http://page1.localhost:${port}/sse?skey=key`));
    // 1 means that the stream is open. An event broadcast before that would not reach the page,
    // and the wait for the full count below would not end.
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
    // The nth heard is the nth sent, as one stream keeps its order and the page leaves the
    // heartbeat out. Sent at 1,000 and heard at 1,005 by a clock that is 3 ahead, an event took 2
    // ms.
    const delays = heardAt.map((at, n) => at - ahead - sentAt[n]!);
    yield { name: "event from the local service to a page, median", value: median(delays), unit: "ms" };
  } finally {
    await fixture.close();
    cleanup.run();
    server.close();
    // close() alone takes no new connections but leaves open streams as they are.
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
    // The page is taken to have read its clock halfway. Asked at 100, answered after 4 ms with
    // 105, it is 105 - 102 = 3 ahead. The error is at most half the round trip, hence the quickest
    // one is kept.
    if (tookMs < best.tookMs) best = { tookMs, ahead: there - (askedAt + tookMs / 2) };
  }
  return best.ahead;
}
