import { once } from "node:events";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { Readable } from "node:stream";
import { expect, onTestFinished, test, vi } from "vitest";
import { BusyRoad } from "@/common/node/BusyRoad";
import { Proxy } from "@/common/node/Proxy";

/** Has a thread for the first request already. */
const openRoad = (): BusyRoad => new BusyRoad(new Proxy(async () => ({})), 0);

async function serve(answer: RequestListener): Promise<string> {
  const server = createServer(answer).listen(0, "127.0.0.1");
  await once(server, "listening");
  onTestFinished(() => server.close().closeAllConnections());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
}

const echo: RequestListener = (request, response) => {
  request.pipe(response.writeHead(201, { "x-own": "1" }));
};

const shared = new Uint8Array(new SharedArrayBuffer(300_000)).fill(7);
test.each([
  { name: "a text", body: "short", want: Buffer.from("short") },
  { name: "parts in shared memory", body: [Buffer.from("head"), shared], want: Buffer.concat([Buffer.from("head"), shared]) },
  { name: "a stream", body: Readable.from([Buffer.from("a stream")]), want: Buffer.from("a stream") },
])("request and answer stay the same: $name", async ({ body, want }) => {
  const answer = await openRoad().read(await serve(echo), { method: "POST", body });
  expect(answer).toMatchObject({ status: 201, headers: { "x-own": "1" } });
  expect(answer.body.equals(want)).toBe(true);
});

test("a cancelled request ends at the server, too, and fails with the reason", async () => {
  const stop = new AbortController();
  let hasEnded = false;
  const address = await serve((_request, response) => {
    response.on("close", () => (hasEnded = true));
    stop.abort(new Error("signed out"));
  });
  const road = openRoad();
  await expect(road.read(address, { signal: stop.signal })).rejects.toThrow("signed out");
  await expect.poll(() => hasEnded).toBe(true);
  await expect(road.read(address, { signal: stop.signal })).rejects.toThrow("signed out");
});

test("what limits an answer holds in the thread, and its failures keep their codes", async () => {
  const road = openRoad();
  const long = await serve((_request, response) => response.end("too long"));
  await expect(road.read(long, { mostBytes: 3 })).rejects.toThrow("longer than 3 bytes");
  const silent = await serve(() => {});
  await expect(road.read(silent, { silenceMs: 50 })).rejects.toMatchObject({ code: "ETIMEDOUT" });
  await expect(road.read("http://127.0.0.1:1/", {})).rejects.toMatchObject({ code: "ECONNREFUSED" });
});

test("requests that are under way when the network changes come to their end", async () => {
  const road = openRoad();
  const address = await serve((_request, response) => {
    road.closeIdle();
    setTimeout(() => response.end("late"), 50);
  });
  const reading = road.read(address, {});
  expect((await reading).body.toString()).toBe("late");
});

test("requests of a thread that dies fail like those of a lost connection, and the next ones have another thread", async () => {
  const address = await serve(echo);
  const road = openRoad();
  vi.stubEnv("NB_BUILT", "file:///nowhere/_");
  await expect(Promise.allSettled([road.read(address, {}), road.read(address, {})])).resolves.toMatchObject([
    { status: "rejected", reason: { code: "ECONNRESET" } },
    { status: "rejected", reason: { code: "ECONNRESET" } },
  ]);
  vi.unstubAllEnvs();
  expect(await road.read(address, {})).toMatchObject({ status: 201 });
});

test("where no thread can begin, requests are made without one", async () => {
  vi.stubEnv("NB_BUILT", "http://nowhere/");
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await openRoad().read(await serve(echo), {})).toMatchObject({ status: 201 });
});
