import { chmodSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ErrorCode } from "@/common/error/errorMsgConfig";
import { linkKeysFile, type LinkKeys, type LinkMessage } from "@/common/wire/halyxLink";
import { decryptText, encryptText } from "@/main/halyx/ConnectionCrypto";
import { HalyxSocket } from "@/main/halyx/HalyxSocket";
import { AppConnectionManager } from "@/main/halyx/AppConnectionManager";

/**
 * Three different keys of 32 characters, so that using one in place of another shows.
 */
const keys: LinkKeys = { link: "a".repeat(32), proxyPassword: "B0".repeat(16), token: "c".repeat(32) };
type Received = { readonly name: string; readonly record: Record<string, unknown>; readonly isSealed: boolean };

let folder: string;
let undos: Array<() => void> = [];
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), "nimbra-link-"))));
afterEach(() => {
  // splice(0) empties the list as it hands it over, so no undo is left for the next test. The
  // folder goes last, after sockets are closed and the working directory is restored.
  for (const undo of undos.splice(0)) undo();
  rmSync(folder, { recursive: true, force: true });
});

/** Halyx at its socket: each request goes to `answer`, which may say something. */
async function startHalyx(answer: (request: Received, say: (name: string, record: unknown) => void) => void) {
  // Written before the server listens, so a client that gets through finds the keys already there.
  writeFileSync(join(folder, linkKeysFile), JSON.stringify(keys));
  const received: Received[] = [];
  const sockets: Socket[] = [];
  const server = createServer((socket) => {
    sockets.push(socket);
    // A socket delivers pieces of any size; readline puts them together into whole lines, one
    // message each.
    createInterface({ input: socket }).on("line", (line) => {
      const message = JSON.parse(line) as LinkMessage;
      // A message carries either a cipher or a plain record, and the reply below takes the same
      // form as its request.
      const isSealed = "cipher" in message;
      const record = (isSealed ? JSON.parse(decryptText(message.cipher, keys.link)) : message.record) as Received["record"];
      const request = { name: message.name, record, isSealed };
      received.push(request);
      answer(request, (name, reply) => {
        const said = isSealed ? { name, cipher: encryptText(JSON.stringify(reply), keys.link) } : { name, record: reply };
        socket.write(`${JSON.stringify(said)}\n`);
      });
    });
  });
  // Waits until the server listens, so a client made afterwards can connect at its first try.
  await new Promise<void>((resolve) => void server.listen(join(folder, "h"), resolve));
  undos.push(() => {
    // server.close() alone would just stop new connections; destroying the open ones is what makes
    // the client notice that Halyx has ended.
    for (const socket of sockets) socket.destroy();
    server.close();
  });
  return received;
}

function connect() {
  const socket = new HalyxSocket(join(folder, "h"), 10);
  undos.push(() => socket.close());
  return new AppConnectionManager(socket, {
    appVersion: "3.0.0",
    appPath: "/opt",
    // False sends requests over the socket; when true, appIpcRequest would answer by itself and
    // halyx_getVid would throw.
    isStandalone: async () => false,
    isDebugging: () => false,
    ownLanguage: async () => "zh-CN",
    // No server of its own, so the address has to be asked of Halyx.
    ownDrive: async () => undefined,
    languageKnown: () => {},
    applyProxy: () => {},
  });
}

/**
 * A reply is recognised by its name: the request's name, a dash and its ac_id. Adding "-error" to
 * that makes it a refusal.
 */
const reply = ({ name, record }: Received): string => `${name}-${String(record["ac_id"])}`;

test("answers find their own request, sealed as it was asked", async () => {
  const received = await startHalyx((request, say) => {
    // A reply with a foreign id comes first; if it were taken, ret would be -1 and not 0.
    say(`${request.name}-other`, { ret: -1 });
    say(reply(request), {
      ret: 0,
      data: { isSet: true, type: 2, ip: "10.0.0.1", port: 1080, password: encryptText("p1密", keys.proxyPassword) },
    });
  });
  const halyx = connect();
  expect((await halyx.halyx_getVid()).ret).toBe(0);
  // Type 2 picks "socks" from the client's list, and the missing account becomes an empty
  // username. The password was enciphered with a key of its own inside the sealed message, so it
  // is deciphered twice.
  expect(await halyx.halyx_getHalyxProxyConfig(true)).toEqual({
    switch: "on",
    type: "socks",
    host: "10.0.0.1",
    port: 1080,
    username: "",
    password: "p1密",
  });
  // halyx_getVid asks for no sealing with is_encrypted: 0, while the proxy request leaves that
  // field out and goes sealed.
  expect(received.map(({ name, isSealed }) => [name, isSealed])).toEqual([
    ["halyx_getVid", false],
    ["halyx_getHalyxProxyConfig", true],
  ]);
});

test("a silent Halyx is asked twice with the same id; a refusal ends the request at once", async () => {
  const received = await startHalyx((request, say) => {
    if (request.name === "halyx_refused") say(`${reply(request)}-error`, "no such member");
  });
  const halyx = connect();
  await expect(halyx.winEventPromise("halyx_silent", {}, { timeout: 20 })).rejects.toThrow("error: time out");
  // The request can fail before the second line has been read at the other end, hence the polling.
  await expect.poll(() => received).toHaveLength(2);
  // With the same id both times, an answer to either sending would carry the name that the request
  // waits for.
  expect(received.map(({ record }) => record["ac_id"])).toEqual([received[0]?.record["ac_id"], received[0]?.record["ac_id"]]);
  await expect(halyx.winEventPromise("halyx_refused", {})).rejects.toThrow("no such member");
});

test("what Halyx was asked without a limit fails when it ends", async () => {
  const received = await startHalyx(() => {});
  const answer = connect().appIpcRequest("halyx/selectContactsForNimbra");
  // Halyx must have the question before it ends, or the test would show a failed sending instead
  // of a lost answer.
  await expect.poll(() => received).toHaveLength(1);
  // Halyx was started before connect(), so its undo is the first in the list; the client's own
  // stays for the clean-up.
  undos.splice(0, 1)[0]?.(); // Halyx ends
  await expect(answer).rejects.toThrow("ended");
});

test("what Halyx has to answer to nobody is done once it is there, and fails without a Halyx", async () => {
  const halyx = connect();
  const forward = () => halyx.appIpcRequest("halyx/forwardDocumentsToHalyx", {}, { needCallback: false });
  // With no reply to wait for, the sending itself has to report that nobody is there.
  await expect(forward()).rejects.toMatchObject({ code: ErrorCode.HalyxGone });
  const received = await startHalyx(() => {});
  await forward();
  await expect.poll(() => received).toHaveLength(1);
});

test("the link comes up when Halyx starts after the program", async () => {
  const halyx = connect();
  // A short limit with many retries gives Halyx time to appear while the request is still alive.
  const answer = halyx.winEventPromise("halyx_getVid", {}, { timeout: 100, retryNum: 20 });
  await startHalyx((request, say) => say(reply(request), { ret: 0 }));
  expect(await answer).toEqual({ ret: 0 });
});

test("who listens to the link hears when Halyx comes and goes, and at once what is known", async () => {
  const socket = new HalyxSocket(join(folder, "h"), 10);
  undos.push(() => socket.close());
  const heard: boolean[] = [];
  socket.onLink((isUp) => heard.push(isUp));
  await startHalyx(() => {});
  // The first listener hears false at once, as nothing is listening yet, then true when the link
  // comes up.
  await expect.poll(() => heard).toEqual([false, true]);
  socket.onLink((isUp) => heard.push(isUp));
  // No polling here: a new listener must be told the present state during the call itself.
  expect(heard).toEqual([false, true, true]);
  // Here the client came first, so Halyx's undo is the last one, and pop() takes it.
  undos.pop()?.(); // Halyx ends
  // Two more entries, one for each of the two listeners.
  await expect.poll(() => heard).toEqual([false, true, true, false, false]);
});

test("a program that was started without Halyx runs all the same", () => {
  const started = process.cwd();
  process.chdir(folder); // a folder of the member's own
  // The working directory belongs to the whole process, so it is put back before the folder is
  // removed.
  undos.push(() => process.chdir(started));
  const socket = new HalyxSocket("", 10);
  undos.push(() => socket.close());
  const heard: boolean[] = [];
  socket.onLink((isUp) => heard.push(isUp));
  expect(heard).toEqual([false]);
});

test("nothing is said in a folder that others may enter", async () => {
  const received = await startHalyx(() => {});
  // mkdtemp makes a folder for its owner alone; 0o755 lets others read and enter it.
  chmodSync(folder, 0o755);
  const halyx = connect();
  await expect(halyx.winEventPromise("halyx_getVid", {}, { timeout: 20 })).rejects.toThrow("error: time out");
  // The socket is there and listening, yet not even the request may reach it.
  expect(received).toEqual([]);
});

test("the server's address is asked again only after three seconds, and without Halyx the last one holds for that member", async () => {
  // Counts the answers given, so the port number tells which request an address came from.
  let asked = 0;
  let isEnding = false;
  await startHalyx((request, say) => {
    if (isEnding) say(`${reply(request)}-error`, "no answer");
    else say(reply(request), { ret: 0, data: { nimbra_admin_port: ++asked } });
  });
  const halyx = connect();
  const now = vi.spyOn(Date, "now");
  undos.push(() => now.mockRestore());
  const ports: unknown[] = [];
  // Asked at 10,000 ms. At 13,000 exactly 3,000 ms have passed, which is not more than the limit,
  // so port 1 is kept; at 13,001 it is 3,001 ms, and port 2 is fetched.
  for (const atMs of [10_000, 13_000, 13_001]) {
    now.mockReturnValue(atMs);
    ports.push(await halyx.halyx_getHalyxAdminServerConfig(true));
  }
  expect(ports).toMatchObject([{ nimbra_admin_port: 1 }, { nimbra_admin_port: 1 }, { nimbra_admin_port: 2 }]);
  // 6,999 ms after the last request the kept answer is too old, so Halyx is asked, refuses, and
  // the last good address, port 2, stands in.
  now.mockReturnValue(20_000);
  isEnding = true;
  expect(await halyx.halyx_getHalyxAdminServerConfig(true)).toMatchObject({ nimbra_admin_port: 2 });
  halyx.forgetServer();
  // Once forgotten there is nothing to fall back on, and the failed request answers the empty
  // text.
  expect(await halyx.halyx_getHalyxAdminServerConfig(true)).toBe("");
});

test("pages hear a message of Halyx until they end it or end themselves, and read what another client has enciphered", async () => {
  // Replaced at the first request, so Halyx can speak unasked only after that.
  let say = (_name: string, _record: unknown): void => {};
  await startHalyx((request, answer) => {
    say = answer;
    answer(reply(request), "no record");
  });
  const halyx = connect();
  const heard: unknown[] = [];
  const handler = (record: object): void => void heard.push(record);
  const undo = await halyx.appIpcMessage("on", "halyx_news", handler);
  // Registering the same handler for the same name replaces the earlier registration, so three
  // calls still make one message heard once.
  await Promise.all([halyx.appIpcMessage("on", "halyx_news", handler), halyx.appIpcMessage("on", "halyx_news", handler)]);
  // A reply that is no object is read as an empty one. This request also gives `say` its real
  // function.
  expect(await halyx.appIpcRequest("halyx/anything", {}, { slient: true })).toEqual({});
  say("halyx_news", { n: 1 });
  await expect.poll(() => heard).toEqual([{ n: 1 }]);
  // Takes off whatever this handler has under that name now, although the undo comes from the
  // first of the three registrations.
  undo?.();
  say("halyx_news", { n: 2 });
  // Messages on one socket keep their order, so once this answer is here, message 2 has already
  // passed and the next line needs no wait.
  expect(await halyx.appIpcRequest("halyx/anything")).toEqual({});
  expect(heard).toEqual([{ n: 1 }]);
  const card = JSON.stringify({ files: [{ name: "报告.txt" }] });
  // Both directions use the token key, and the Chinese file name shows that text beyond ASCII
  // survives the round trip.
  expect(await halyx.halyx_decryptKeyWithToken(await halyx.halyx_encryptKeyWithToken(card))).toBe(card);
});
