import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { buffer } from "node:stream/consumers";
import { expect, onTestFinished, test, vi } from "vitest";
import { Lumiq, type LumiqEvent } from "./index";

async function start(listener: RequestListener) {
  const server = createServer(listener).listen(0, "127.0.0.1");
  await new Promise((resolve) => server.once("listening", resolve));
  onTestFinished(() => server.close().closeAllConnections());
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  Lumiq.init("KEY", { enableDebug: false, enableHttps: false, versionCode: "1", hosts: { release: host, debug: "" } });
  const seen = { onAddEvent: (event: LumiqEvent) => event.addParam("A9", "WIN"), onSendSuccess: vi.fn(), onSendFail: vi.fn() };
  Lumiq.addInterceptor(seen);
  return seen;
}

test("ten events make a batch, a real-time event takes along what waits; an error status counts as delivered", async () => {
  const received: Array<{ msgs: [{ data: { events: Array<{ name: string; params: object }> } }] }> = [];
  const seen = await start(async (request, response) => {
    received.push(JSON.parse((await buffer(request)).toString()));
    response.writeHead(500).end();
  });
  for (let n = 0; n < 11; n++) Lumiq.onEvent(`event${n}`);
  Lumiq.onRealTimeEvent("now", { A9: "linux", field: 1 });
  await vi.waitFor(() => expect(seen.onSendSuccess).toHaveBeenCalledTimes(2), 10_000);
  const batches = received.map(({ msgs }) => msgs[0].data.events).toSorted((one, other) => other.length - one.length);
  expect(batches.map((events) => events.length)).toEqual([10, 2]);
  expect(batches[1]?.map(({ name }) => name)).toEqual(["event10", "now"]);
  expect(batches[1]?.[1]?.params).toMatchObject({ field: 1, A9: "WIN", cpuCores: expect.any(Number) });
});

test("a service that keeps silent holds nobody up: the send fails", async () => {
  const seen = await start(() => {});
  Lumiq.onRealTimeEvent("now");
  await vi.waitFor(() => expect(seen.onSendFail).toHaveBeenCalledTimes(1), 10_000);
});
