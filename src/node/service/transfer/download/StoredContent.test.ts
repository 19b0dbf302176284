/*
 * Runs `StoredContent.read` against a local server whose headers fit the request but whose body is
 * too long, too short, endless or cut off. Each case must reject with the same error code and hand
 * on no more than `taken` bytes.
 */
import { once } from "node:events";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, test } from "vitest";
import { StoredContent } from "@/node/service/transfer/download/StoredContent";
import { testRoad } from "@/node/service/transfer/engines.fixture";

const wantedBytes = 100_000;
type Case = { name: string; give: (response: ServerResponse) => void; taken: number };
const cases: Case[] = [
  { name: "gives too much", give: (response) => response.end(Buffer.alloc(wantedBytes + 1)), taken: wantedBytes },
  {
    name: "never ends",
    give: (response) => void setInterval(() => response.write(Buffer.alloc(60_000)), 5).unref(),
    taken: wantedBytes,
  },
  { name: "gives too little", give: (response) => response.end(Buffer.alloc(9)), taken: 9 },
  { name: "breaks off", give: (response) => response.write(Buffer.alloc(9), () => response.socket?.resetAndDestroy()), taken: 9 },
];
test.each(cases)("a server that $name, and says no length, fails the block without a byte beyond it", async ({ give, taken }) => {
  const server = createServer((_request, response) => {
    // The range has to match what `read` expects, here `bytes 0-99999/200000`. Otherwise the
    // headers alone would fail it, and the counting of the body would go untested.
    give(response.writeHead(206, { "content-range": `bytes 0-${wantedBytes - 1}/200000` }));
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const address = { url, cookie: "", authorityFile: "" };
  const content = new StoredContent(testRoad(), address, async () => address, new AbortController().signal);
  let bytes = 0;
  const reading = content.read(0, wantedBytes, 200_000, (part) => (bytes += part.length));
  await expect(reading).rejects.toMatchObject({ errorCode: -50019 });
  // Not an exact count: a part that crosses the end is dropped whole, so 100,001 bytes in a single
  // part would give 0.
  expect(bytes).toBeLessThanOrEqual(taken);
  server.closeAllConnections();
  server.close();
});
