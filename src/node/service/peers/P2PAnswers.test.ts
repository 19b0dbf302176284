/*
 * Puts real HTTP questions to a P2PServer that has one small file to give, and checks who gets it,
 * who is refused and who is told of progress. The caller's local address decides which machine it
 * plays. For a finished copy, a caller first shows with CheckFile that it has the token, and
 * Download gives it bytes after that. The server is new for each test, so neither trust gained nor
 * guesses counted carry over.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { Agent, createServer } from "node:http";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { exchange, readWhole } from "@/common/node/exchange";
import { P2PAnswers, type AnswerParts } from "@/node/service/peers/P2PAnswers";
import { P2PClient } from "@/node/service/peers/P2PClient";
import { createChallenge, createDecryptPipeWithToken, encryptKeyWithToken } from "@/node/service/peers/P2PCrypto";
import { P2PServer } from "@/node/service/peers/P2PServer";
import { countServerPort } from "@/node/service/peers/peerPort";

const token = "the token of file f";
const [colleague, other, stranger] = ["127.0.0.3", "127.0.0.4", "127.0.0.9"] as const;
/** Another run of the tests on this machine wants the same ports. */
const host = `127.${1 + ((process.pid >> 8) % 250)}.${process.pid % 256}.2`;
const plain = Buffer.from("%PDF-1.7, a file of the company");

let folder: string;
let server: P2PServer;
let find: AnswerParts["findInCopy"];
/**
 * Notes what would be sent to other machines; nothing goes out, so the ports named in the tests
 * need no listener.
 */
const relayed = vi.fn<(address: string, message: object) => Promise<void>>(async () => {});

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "nb-answers-"));
  const path = join(folder, "f");
  writeFileSync(path, plain);
  const chunk = { path, start: 0, length: plain.length };
  // Just chunk 0 of file "f" in version "s" exists; anything else is undefined, as for a file that
  // is not here.
  find = async (fileId, storeId, index) => (fileId === "f" && storeId === "s" && index === 0 ? chunk : undefined);
  server = new P2PServer(async () => "abc", host);
  server.answerWith(
    new P2PAnswers({
      post: relayed,
      getTokenWithFileId: async () => token,
      // Calls whatever `find` is at that moment. Passing `find` itself would fix the first
      // function, and tests could not swap it later.
      findInCopy: (...which) => find(...which),
      // A download still under way is known by the key "k", not by its version "s".
      findInDownload: (fileId, storeIdMD5, index) => (fileId === "f" && storeIdMD5 === "k" && index === 0 ? chunk : undefined),
      handleReceiveNotifyIndex: () => {},
      handleReceiveNotifyComplete: () => {},
    }),
  );
  await server.start();
});
// `relayed` is shared by all tests, unlike the server, so its calls have to be cleared.
afterEach(() => {
  server.close();
  relayed.mockClear();
  rmSync(folder, { recursive: true });
});

/**
 * A string is sent as it is, so that a test can send broken JSON; objects are turned into text
 * first.
 */
async function ask(localAddress: string, message: object | string, method = "POST") {
  const body = typeof message === "string" ? message : JSON.stringify(message);
  // A fresh agent for each question, so that no connection opened from another address is used
  // again.
  const way = { localAddress, agent: new Agent() };
  const answer = await exchange(`http://${server.serverAddress}`, { method, ...(method === "POST" && { body }) }, way);
  const bytes = await readWhole(answer);
  return { status: answer.status, bytes, text: bytes.toString() };
}

const check = (host: string, text: string, storeId = "s") =>
  ask(host, { Action: "CheckFile", CheckKey: encryptKeyWithToken(text, token), FileId: "f", StoreId: storeId });
/**
 * `more` is spread last and can replace any field, the Action included.
 */
const fetchChunk = (host: string, more: object = {}) =>
  ask(host, { Action: "Download", Address: `${host}:2000`, FileId: "f", StoreId: "s", Index: 0, ...more });

test("a colleague who has the file's token gets chunks, enciphered", async () => {
  const challenge = createChallenge();
  // The server deciphers the challenge with the file's token and sends it back, which shows each
  // side that the other has the token.
  expect(JSON.parse((await check(colleague, challenge)).text)).toEqual({ CheckKey: challenge });
  const { status, bytes } = await fetchChunk(colleague);
  expect([status, createDecryptPipeWithToken(token).update(bytes)]).toEqual([200, plain]);
  // A chunk that cannot be found is an empty answer with status 200, not an error.
  const nothing = [
    fetchChunk(colleague, { Index: 1 }),
    fetchChunk(colleague, { Index: "../f" }),
    fetchChunk(colleague, { StoreId: "t" }),
  ];
  for (const { status: code, bytes: none } of await Promise.all(nothing)) expect([code, none.length]).toEqual([200, 0]);
});

test("a stranger gets no chunk, and nothing deciphered that was not a challenge", async () => {
  await check(colleague, createChallenge());
  const { bytes } = await fetchChunk(colleague);
  expect((await fetchChunk(stranger)).bytes).toHaveLength(0);
  // An enciphered chunk is sent in place of a challenge. If the server sent back whatever it
  // deciphers, this would turn the chunk into plain text for someone without the token.
  const overheard = { Action: "CheckFile", CheckKey: bytes.toString("base64"), FileId: "f", StoreId: "s" };
  expect(await ask(stranger, overheard)).toMatchObject({ status: 404, text: '{"ErrMsg":"FileNotFound"}' });
  expect((await fetchChunk(stranger)).bytes).toHaveLength(0);
});

test("who guesses often is answered no more", async () => {
  // These are enciphered with the right token, but what comes out is no challenge, so each counts
  // as a guess.
  for (let guess = 0; guess < 100; guess++) expect((await check(stranger, `${guess}, no challenge`)).status).toBe(404);
  // After a hundred guesses even a proper challenge is refused, while the colleague at another
  // address is still answered.
  expect((await check(stranger, createChallenge())).status).toBe(404);
  expect((await check(colleague, createChallenge())).status).toBe(200);
});

test.each([
  { name: "another method", message: "", method: "GET", text: '{"ErrMsg":"InvaildMethod"}' },
  { name: "an unknown action", message: { Action: "GeneralRequest" }, text: '{"ErrMsg":"UnknownAction"}' },
  { name: "a name that all objects have", message: { Action: "constructor" }, text: '{"ErrMsg":"UnknownAction"}' },
  { name: "no object", message: "[1", text: '{"ErrMsg":"UnknownAction"}' },
  { name: "another version", message: { Action: "CheckFile", FileId: "f", StoreId: "old" }, text: '{"ErrMsg":"FileNotFound"}' },
])("refused: $name", async ({ message, method, text }) => {
  expect(await ask(colleague, message, method)).toMatchObject({ status: 404, text });
});

test("a member who signs out while the folder is still being made does not answer in place of the next one", async () => {
  const signOut = new AbortController();
  const client = new P2PClient({
    manager: { server, reportAddr: async () => {} },
    getConfig: async () => ({ p2p: true }),
    disk: { ensureDownloadTempDir: async () => (signOut.abort(), folder) },
    signal: signOut.signal,
  } as never);
  await client.begin().catch(() => {});
  // Status 200 means that the answers set before each test are still in place; the client signed
  // out has not put its own there.
  expect((await check(colleague, createChallenge())).status).toBe(200);
});

test("an endless question is cut off, and the next one answered", async () => {
  // The connection breaks off, so the caller sees an error and not a status.
  await expect(ask(stranger, "x".repeat(10_000_000))).rejects.toThrow();
  expect((await ask(colleague, { Action: "Complete" })).text).toBe("{}");
});

test("five chunks go out at once; the sixth has to wait, and gets its turn when one has ended", async () => {
  await check(colleague, createChallenge());
  const findAtOnce = find;
  const letGo: Array<() => void> = [];
  // Each lookup hangs until its function in `letGo` is called, which keeps that download's place
  // taken.
  find = (...which) => new Promise((found) => letGo.push(() => found(findAtOnce(...which))));
  const open = Array.from({ length: 5 }, () => fetchChunk(colleague));
  // All five must have reached the lookup; otherwise the next request might still get one of the
  // five places.
  await vi.waitFor(() => expect(letGo).toHaveLength(5));
  expect(await fetchChunk(colleague)).toMatchObject({ status: 500, text: "" });
  letGo[0]!();
  await Promise.race(open);
  find = findAtOnce;
  // Tried repeatedly, because the place may be free only a moment after the caller has its answer.
  await vi.waitFor(async () => expect((await fetchChunk(colleague)).bytes).toHaveLength(plain.length));
  // The first is called a second time, which does nothing to a promise already resolved.
  for (const go of letGo) go();
  await Promise.all(open);
});

test("who asks for many chunks on one connection and leaves takes nobody's place for good", async () => {
  await check(colleague, createChallenge());
  const findAtOnce = find;
  find = () => new Promise(() => {});
  // Written by hand, because several requests must go out on one connection without waiting for
  // answers. The body is plain ASCII, so its length in characters is also its length in bytes.
  const ask = (Action: string): string => {
    const body = JSON.stringify({ Action, FileId: "f", StoreId: "s", Index: 0 });
    return `POST / HTTP/1.1\r\nHost: f\r\nContent-Length: ${body.length}\r\n\r\n${body}`;
  };
  const socket = connect({ host, port: 8967, localAddress: colleague });
  socket.write(ask("CheckFile") + ask("Download").repeat(5));
  // Gives the server time to take up the requests before the connection is reset.
  await delay(100);
  socket.resetAndDestroy();
  find = findAtOnce;
  // The lookups of the lost connection never end, so this succeeds only if the reset itself gave
  // the places back.
  await vi.waitFor(async () => expect((await fetchChunk(colleague)).bytes).toHaveLength(plain.length));
});

test("news of a chunk goes to all others who fetch the file, and only when it is the sender's own", async () => {
  const unfinished = { Action: "TmpDownload", StoreIdMD5: "k" };
  // The right key is enough here, without CheckFile, and from now on both count as fetching the
  // file.
  for (const host of [colleague, other]) expect((await fetchChunk(host, unfinished)).bytes).toHaveLength(plain.length);
  await fetchChunk(stranger, { ...unfinished, StoreIdMD5: "guessed" });
  const news = { Action: "FinishIndex", Address: `${colleague}:2000`, FileId: "f", StoreId: "s", Index: 3 };
  // The news names the colleague's address but comes from the stranger's, so it is not passed on.
  await ask(stranger, news);
  expect(relayed).not.toHaveBeenCalled();
  await ask(colleague, news);
  // The sender gets no copy, and neither does the stranger, whose wrong key never made it one of
  // those who fetch.
  expect(relayed.mock.calls).toEqual([[`${other}:2000`, { ...news, Action: "NotifyIndex" }]]);
  await ask(other, { Action: "Complete", Address: `${other}:2000`, FileId: "f" });
  // The other one has completed and left, so nobody remains to hear this, and the list below has
  // no second NotifyIndex.
  await ask(colleague, news);
  expect(relayed.mock.calls.slice(1)).toEqual([
    [`${colleague}:2000`, { Action: "NotifyComplete", Address: `${other}:2000`, FileId: "f" }],
  ]);
});

test("each machine has its own port, and takes the next one when it is taken", async () => {
  expect(["abc", "ABC", ""].map(countServerPort)).toEqual([8967, 8967, 45_645]);
  expect(server.serverAddress).toBe(`${host}:8967`);
  const inTheWay = createServer().listen(8968, host);
  // Starts from the same "abc" and so from 8967, which the server of this test holds; 8968 is
  // occupied as well, which leaves 8969.
  const next = new P2PServer(async () => "abc", host);
  await next.start();
  expect(next.serverAddress).toBe(`${host}:8969`);
  next.close();
  inTheWay.close();
});
