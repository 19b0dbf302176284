/*
 * Tests how a peer download behaves when colleagues stall, lie or a server is silent. Each test
 * starts a real downloader with made-up parts and watches which chunks get written. Storage
 * delivers in the first two, so progress shows that no colleague can hold the file up.
 */
import { setTimeout as delay } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { decryptKeyWithToken } from "@/node/service/peers/P2PCrypto";
import { P2PDownloader, type P2PDownloaderParts } from "@/node/service/peers/P2PDownloader";
import { P2PChunkSize, peerTimes } from "@/node/service/peers/P2PRequest";
import type { Download } from "@/node/service/transfer/Download";

/**
 * Does not heed an abort signal either, so a fetch made of it stays open for good.
 */
const never = (): Promise<never> => new Promise(() => {});
const source = "10.0.0.1:2000";
const liar = "10.0.0.2:2000";

const peerCalls = {
  scanIPAddressList: async (addresses: readonly string[]) => addresses,
  // Deciphers the challenge with the right token, so every address passes as having the file.
  post: async (_address: string, { CheckKey = "" }) => ({ CheckKey: decryptKeyWithToken(CheckKey, "token") }),
  fetchChunk: never,
};

/** Of a file of 100 chunks. One colleague has it, whose chunks never come; storage gives one at once. */
function start(more: Partial<P2PDownloaderParts> = {}) {
  const written = new Set<number>();
  const chunks = {
    // Every index is still missing at the start.
    open: async () => Array.from({ length: 100 }, (_, index) => index),
    write: async (index: number) => void written.add(index),
    sizeOf: () => P2PChunkSize,
    finishedBytes: 0,
  };
  const parts = {
    chunks,
    calls: peerCalls,
    times: peerTimes,
    storage: { read: async () => "stored" },
    getToken: async () => "token",
    getOwnerList: async () => [source],
    report: () => {},
    onStart: () => {},
    onProgress: () => {},
    ...more,
  };
  const mission = { storeId: "s", size: 100 * P2PChunkSize, downloadTmpPath: "/none", finishedPath: "/none.plain" };
  const download = new P2PDownloader(mission as Download, parts as never);
  // A pause makes this promise fail, and an unhandled rejection would fail the test run.
  download.ended.catch(() => {});
  return { download, written };
}

test("a colleague who names others without end keeps no chunks from the rest", async () => {
  const { download, written } = start({
    // Runs before any chunk is given out, so all 100 indexes are free when the addresses come in.
    onStart: () => {
      for (let index = 0; index < 100; index++) download.downloadSpecifyIndexFromAddress(index, `10.0.1.${index}:2000`, "s");
    },
  });
  // Each address that is let in holds one chunk for good. More than 70 can only be written if
  // fewer than 30 are held.
  await vi.waitFor(() => expect(written.size).toBeGreaterThan(70));
  // Not awaited: a pause waits for open fetches, and these never end.
  void download.suspendP2PDownload();
});

test("who announces a chunk and does not give it is asked once", async () => {
  const fetchChunk = vi.fn(async (_address: string) => Promise.reject(new Error("nothing came")));
  const { download, written } = start({
    calls: { ...peerCalls, fetchChunk } as never,
    storage: { read: async () => (await delay(5), "stored") } as never,
  });
  // The index moves down from 99 as chunks are written, so that the liar keeps naming ones that
  // may still be free.
  const announcing = setInterval(() => download.downloadSpecifyIndexFromAddress(99 - written.size, liar, "s"));
  await vi.waitFor(() => expect(written.size).toBeGreaterThan(90));
  clearInterval(announcing);
  void download.suspendP2PDownload();
  // Filtered by address, since the honest source is asked through the same function and fails as
  // well.
  expect(fetchChunk.mock.calls.filter(([address]) => address === liar)).toHaveLength(1);
});

test("a pause waits for no server", async () => {
  const { download } = start({ getToken: never });
  // The token never comes, so this returns only if the pause cuts the wait short.
  await download.suspendP2PDownload();
  expect(download.isSuspended).toBe(true);
});
