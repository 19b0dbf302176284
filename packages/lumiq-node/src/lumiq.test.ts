import { expect, test, vi } from "vitest";
import { Lumiq, type LumiqEvent, type Post } from "./index";

function start(post: Post) {
  Lumiq.init("KEY", { enableDebug: false, enableHttps: false, versionCode: "1", hosts: { release: "usage", debug: "" }, post });
  const seen = { onAddEvent: (event: LumiqEvent) => event.addParam("A9", "WIN"), onSendSuccess: vi.fn(), onSendFail: vi.fn() };
  Lumiq.addInterceptor(seen);
  return seen;
}

test("ten events make a batch, and a real-time event takes along what waits", async () => {
  const received: Array<{ msgs: [{ data: { events: Array<{ name: string; params: object }> } }] }> = [];
  const post = vi.fn(async (_address: string, body: string) => void received.push(JSON.parse(body)));
  const seen = start(post);
  for (let n = 0; n < 11; n++) Lumiq.onEvent(`event${n}`);
  Lumiq.onRealTimeEvent("now", { A9: "linux", field: 1 });
  await vi.waitFor(() => expect(seen.onSendSuccess).toHaveBeenCalledTimes(2));
  expect(post.mock.calls[0]?.[0]).toBe("http://usage:8080/analytics/upload?tp=rp");
  const batches = received.map(({ msgs }) => msgs[0].data.events);
  expect(batches.map((events) => events.length)).toEqual([10, 2]);
  expect(batches[1]?.map(({ name }) => name)).toEqual(["event10", "now"]);
  expect(batches[1]?.[1]?.params).toMatchObject({ field: 1, A9: "WIN", cpuCores: expect.any(Number) });
});

test("a send that fails holds nobody up, and is told", async () => {
  const seen = start(() => Promise.reject(new Error("no answer")));
  Lumiq.onRealTimeEvent("now");
  await vi.waitFor(() => expect(seen.onSendFail).toHaveBeenCalledTimes(1));
});
