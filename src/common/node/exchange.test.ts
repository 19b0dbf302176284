/*
 * Runs exchange and readWhole against real servers on loopback, each made to answer, stall, break
 * off or refuse in its own way. Most tests get an address from serve, which also closes the server
 * when the test is over; those about TLS or a mute server open their own. Servers and client share
 * one process, so a test can compare counters of both sides to see how far a transfer has come.
 * Several tests depend on real, short waits, so their limits have to stay well apart from each
 * other.
 */
import { once } from "node:events";
import { Agent, createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { Agent as SecureAgent, createServer as createSecureServer } from "node:https";
import { type AddressInfo, createServer as createTcpServer } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { gzipSync } from "node:zlib";
import { expect, onTestFinished, test } from "vitest";
import { issueServerCertificate } from "../../../standins/certificates";
import { exchange, readWhole, type Request, wasHeard } from "@/common/node/exchange";

async function serve(answer: (request: IncomingMessage, response: ServerResponse) => unknown): Promise<string> {
  const server = createServer((request, response) => void answer(request, response)).listen(0, "127.0.0.1");
  await once(server, "listening");
  // Closing only stops new connections; those of servers that never finish an answer have to be
  // cut as well.
  onTestFinished(() => server.close().closeAllConnections());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
}

const mebibyte = Buffer.alloc(1024 * 1024, 7);

test("a redirection is an answer like others", async () => {
  const address = await serve((_request, response) =>
    response.writeHead(302, { location: "/elsewhere", "x-own": "1" }).end("gone"),
  );
  const answer = await exchange(address, {});
  expect(answer).toMatchObject({ status: 302, headers: { location: "/elsewhere", "x-own": "1" } });
  expect((await readWhole(answer)).toString()).toBe("gone");
});

test("a server is found at an address given for its name, and has to prove that name", async () => {
  const address = await serve((request, response) => response.end(request.headers.host));
  // The lookup made from ipAddress replaces DNS, while the Host header still carries the name and
  // port of the url, which the server echoes.
  const named = address.replace("127.0.0.1", "drive.test");
  const answer = await exchange(named, { ipAddress: "127.0.0.1" });
  expect((await readWhole(answer)).toString()).toBe(new URL(named).host);

  const { authority: ca, certificate: cert, key } = await issueServerCertificate();
  const server = createSecureServer({ cert, key }).listen(0, "127.0.0.1");
  await once(server, "listening");
  onTestFinished(() => void server.close());
  const secure = `https://drive.test:${(server.address() as AddressInfo).port}/`;
  // The agent accepts the issuer, so the only thing left to fail is the name in the certificate.
  const asked = exchange(secure, { ipAddress: "127.0.0.1" }, { agent: new SecureAgent({ ca }) });
  await expect(asked).rejects.toThrow("does not match certificate");
});

const silent = (request: IncomingMessage): unknown => request.resume();
const beginsOnly = (_request: IncomingMessage, response: ServerResponse): unknown => response.write("begun");
/**
 * A byte every 20ms keeps the connection from falling silent, so only a total limit or a signal
 * can end this answer. The loop stops once write returns false, as it does when the connection is
 * gone.
 */
async function trickles(_request: IncomingMessage, response: ServerResponse): Promise<void> {
  while (response.write(".")) await wait(20);
}

const cancelSoon = (): AbortSignal => {
  const cancelling = new AbortController();
  setTimeout(() => cancelling.abort(new Error("signed out")), 100);
  return cancelling.signal;
};
/**
 * The limits are functions because cancelSoon starts its 100ms when called; made with the table,
 * its signal would run out during earlier tests.
 */
const ends = [
  { name: "no answer", answer: silent, limits: () => ({ silenceMs: 100 }), failure: "nothing was sent or received for 100ms" },
  {
    name: "half an answer",
    answer: beginsOnly,
    limits: () => ({ silenceMs: 100 }),
    failure: "nothing was sent or received for 100ms",
  },
  { name: "an endless answer", answer: trickles, limits: () => ({ timeoutMs: 200 }), failure: "timeout of 200ms exceeded" },
  { name: "a cancelled request", answer: silent, limits: () => ({ signal: cancelSoon() }), failure: "signed out" },
  { name: "a cancelled answer", answer: trickles, limits: () => ({ signal: cancelSoon() }), failure: "signed out" },
  {
    name: "a request cancelled before it begins",
    answer: silent,
    limits: () => ({ signal: AbortSignal.abort(new Error("signed out")) }),
    failure: "signed out",
  },
];
// The body is read in the same chain, so a row passes whether exchange itself rejects or, as with
// half an answer, the reading does.
test.each(ends)("$name ends with the reason", async ({ answer, limits, failure }) => {
  const address = await serve(answer);
  await expect(exchange(address, limits()).then(readWhole)).rejects.toThrow(failure);
});

test("a request that has failed tells whether the server may have carried it out", async () => {
  const { authority: ca, certificate: cert, key } = await issueServerCertificate();
  const server = createSecureServer({ cert, key }, silent).listen(0, "127.0.0.1");
  await once(server, "listening");
  onTestFinished(() => server.closeAllConnections());
  onTestFinished(() => void server.close());
  const secure = `https://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const send = async (address: string, way = {}): Promise<unknown> => {
    // A POST is not sent again by exchange, so each outcome stems from a single attempt. A failure
    // turns into what wasHeard says of it.
    const sent = exchange(address, { method: "POST", body: "a", timeoutMs: 200 }, way).then(readWhole);
    return sent.then(() => "answered", wasHeard);
  };
  const mute = createTcpServer(() => {}).listen(0, "127.0.0.1"); // takes the connection, and says nothing of TLS
  await once(mute, "listening");
  onTestFinished(() => void mute.close());
  const agent = new SecureAgent({ ca });
  onTestFinished(() => agent.destroy());
  const outcomes = [
    await send(await serve(silent)),
    await send(await serve((request) => request.socket.destroy())),
    await send(await serve(beginsOnly)),
    await send(secure, { agent }),
    await send(secure), // its certificate is refused
    await send(`https://127.0.0.1:${(mute.address() as AddressInfo).port}/`, { agent }),
    await send("http://127.0.0.1:1/"),
  ];
  // The first four fail after the connection, and for https its handshake, was complete. The last
  // three never get that far: a refused certificate, a handshake without reply, a port where
  // nobody listens.
  expect(outcomes).toEqual([true, true, true, true, false, false, false]);
});

test("an answer that is read later still tells why it ended", async () => {
  const answer = await exchange(await serve(beginsOnly), { silenceMs: 50 });
  // By now the body is destroyed and its events have passed, so readWhole has to take the reason
  // from the stream's stored error.
  await new Promise((resolve) => answer.body.once("close", resolve));
  await expect(readWhole(answer)).rejects.toThrow("nothing was sent or received for 50ms");
});

test("bytes wait at the server for a slow reader, which is no silence", async () => {
  let sent = 0;
  const address = await serve(async (_request, response) => {
    for (; sent < 64; sent++) if (!response.write(mebibyte)) await once(response, "drain");
    response.end();
  });
  const { body } = await exchange(address, { silenceMs: 1000 });
  // Nobody reads yet, so the buffers fill and the socket goes quiet for a second. The limit sees a
  // full buffer and starts anew instead of ending the request.
  await once(body.socket, "timeout");
  // Fewer than 32 of the 64 writes went through, so the rest still waits at the server rather than
  // in the client's memory.
  expect(sent).toBeLessThan(32);
  let length = 0;
  for await (const part of body as AsyncIterable<Buffer>) length += part.length;
  expect(length).toBe(64 * mebibyte.length);
});

test("a stream is read as fast as the server takes it", async () => {
  let read = 0;
  async function* countMebibytes(): AsyncGenerator<Buffer> {
    for (; read < 64; read++) yield mebibyte;
  }
  const address = await serve(async (request, response) => {
    await wait(300);
    // Taken before the server reads anything: after 300ms an upload without a brake would have run
    // through all 64 parts. The whole answer is then "true 67108864".
    response.write(`${read < 32}`);
    let length = 0;
    for await (const part of request as AsyncIterable<Buffer>) length += part.length;
    response.end(` ${length}`);
  });
  const answer = await exchange(address, { method: "POST", body: countMebibytes() });
  expect((await readWhole(answer)).toString()).toBe(`true ${64 * mebibyte.length}`);
});

test("a kept connection that the server closes at that moment costs who reads nothing; who sends hears of it", async () => {
  const used = new Set<object>();
  const address = await serve(({ socket }, response) => {
    // A connection is reset on its second use. The second GET therefore fails on the first socket
    // and is repeated on a new one, which makes two in the set; the POST then meets that one again
    // and is not repeated.
    if (used.has(socket)) return socket.resetAndDestroy();
    used.add(socket);
    return response.end("here");
  });
  const agent = new Agent({ keepAlive: true });
  for (let reading = 0; reading < 2; reading++) {
    expect((await readWhole(await exchange(address, {}, { agent }))).toString()).toBe("here");
    await wait(10); // the connection is free again
  }
  expect(used.size).toBe(2);
  await expect(exchange(address, { method: "POST", body: "a" }, { agent })).rejects.toThrow();
  agent.destroy();
});

test("what fails while it is read fails the request", async () => {
  async function* broken(): AsyncGenerator<Buffer> {
    yield mebibyte;
    throw new Error("the disk is gone");
  }
  // The first part is sent before the source throws, so the error comes in the middle of the
  // upload and must replace the silence of the server as the reason.
  const request: Request = { method: "POST", body: broken() };
  await expect(exchange(await serve(silent), request)).rejects.toThrow("the disk is gone");
});

test("a refusal in the middle of an upload is heard, and ends it", async () => {
  let isOver = false;
  async function* endlessMebibytes(): AsyncGenerator<Buffer> {
    try {
      for (;;) yield mebibyte;
    } finally {
      isOver = true;
    }
  }
  const address = await serve((_request, response) => response.writeHead(403).end("no room"));
  // The server never reads the body, so the upload can't finish by itself. Once the answer has
  // been read to its end, the request is destroyed, which closes the generator and runs its
  // finally block.
  const answer = await exchange(address, { method: "POST", body: endlessMebibytes() });
  expect([answer.status, (await readWhole(answer)).toString()]).toEqual([403, "no room"]);
  // Polled, because that happens only after the reader has got the last byte.
  await expect.poll(() => isOver).toBe(true);
});

test("a request leaves from the address that it is given", async () => {
  const address = await serve((request, response) => response.end(request.socket.remoteAddress));
  const answer = await exchange(address, {}, { localAddress: "127.0.0.2" });
  expect((await readWhole(answer)).toString()).toBe("127.0.0.2");
});

const packed = gzipSync(mebibyte);
// The limit holds twice. A mebibyte of equal bytes packs to far less, so one byte too few is
// noticed only by the unpacking, while 10 bytes are exceeded by the packed body itself.
test.each([
  { name: "as long as allowed", mostBytes: mebibyte.length, length: mebibyte.length },
  { name: "longer only once it is unpacked", mostBytes: mebibyte.length - 1, length: undefined },
  { name: "longer as it comes", mostBytes: 10, length: undefined },
])("a packed answer $name", async ({ mostBytes, length }) => {
  const address = await serve((_request, response) => response.writeHead(200, { "content-encoding": "gzip" }).end(packed));
  const reading = exchange(address, {}).then((answer) => readWhole(answer, mostBytes));
  if (length === undefined) await expect(reading).rejects.toThrow();
  else expect(await reading).toHaveLength(length);
});

test("an answer that breaks off is none", async () => {
  const address = await serve((_request, response) => {
    response.writeHead(200, { "content-length": 10 }).write("half");
    // Four of the ten announced bytes arrive first; the delay lets exchange resolve, so that the
    // break is met while reading the body.
    setTimeout(() => response.destroy(), 50);
  });
  await expect(exchange(address, {}).then(readWhole)).rejects.toMatchObject({ code: "ECONNRESET" });
});
