/*
 * Runs the invoke client over real HTTP against a loopback server that follows a script. A test
 * fills `answers` and makes its calls; each arriving post is noted in `posts` and takes the next
 * answer, so the notes show how often and with what a call was sent. Hooks start the server and
 * build a new client around each test, while log lines gather in one list for the whole run. Some
 * tests go below the client, to `API` or `withRetries`, to set ports and limits themselves.
 */
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createInvoke, type InvokeClient } from "@/common/invoke";
import { API } from "@/common/invoke/API";
import { postFromNode } from "@/common/node/postFromNode";
import { withRetries } from "@/common/invoke/retry";
import { setLogSink } from "@/common/logsink";

/** Answers one post: a `head.ret`, a body, or whatever else is done to the response. */
type Answer = (response: ServerResponse, request: IncomingMessage) => void;

/**
 * With a `ret` of 0 the caller gets the body; with -9003 and "full" the call fails with that code
 * and message.
 */
const reply =
  (body: unknown, ret = 0, msg = ""): Answer =>
  (response) =>
    response.end(JSON.stringify({ head: { cgi: "", ret, msg }, body, params: { responseStartTime: Date.now() } }));
/**
 * Makes the client give up its token: the next post carries a new one.
 */
const refuse = reply({}, -20002, "out session");
/**
 * Closes the connection before any status is sent, so the call fails on the way, without a code
 * from the service.
 */
const cut: Answer = (response) => response.destroy();
const hang: Answer = () => {};

let answers: Answer[];
let posts: Array<Record<string, string>>;
let restart: () => void;
let ports: number;
let invoke: InvokeClient;
/**
 * Not emptied between tests, so a check of the whole log also covers the lines of earlier tests.
 */
const log: string[] = [];
setLogSink(({ msg }) => log.push(msg.join(" ")), 1);

const server = createServer(async (request, response) => {
  const { searchParams } = new URL(request.url!, "http://x");
  const { authorization = "" } = request.headers;
  // The note is made once the body is in, and the answer is taken in the same turn: when a test
  // sees three posts, three answers have been handed out. A missing authorization header is noted
  // as empty text.
  posts.push({ ...Object.fromEntries(new URLSearchParams(await text(request))), r: searchParams.get("r")!, authorization });
  answers.shift()!(response, request);
});

beforeEach(async () => {
  [answers, posts, ports] = [[], [], 0];
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  // Counts from the start for each client, so the first token of a test is "secret1".
  let tokens = 0;
  invoke = createInvoke({
    getToken: () => `secret${++tokens}`,
    getPort: async () => {
      ports++;
      return (server.address() as AddressInfo).port;
    },
    // Keeps the client's listener, so that a test can play a restart of the service by calling it.
    onRestart: (listener) => void (restart = listener),
    post: postFromNode,
  });
});
afterEach(async () => {
  // An answer such as `hang` leaves its connection open, and `close` would go on waiting for it.
  server.closeAllConnections();
  await new Promise((done) => server.close(done));
});

const method = "RestManager.getAdminServerConfigBashUrl";
const arrived = (count: number): Promise<void> => expect.poll(() => posts.length).toBe(count) as Promise<void>;

test("sends arguments as JSON with a new mark each time, and keeps the token out of the log", async () => {
  answers = [reply("address"), reply(undefined)];
  expect(await invoke("LoginManager.setLastTimeLoginInfo", "1", "&=+ 中")).toBe("address");
  expect(await invoke.invokeWithoutRemoteAwait(method)).toBe(undefined);
  expect(posts).toMatchObject([
    { method: "LoginManager.setLastTimeLoginInfo", params: '["1","&=+ 中"]', httpIpcToken: "secret1" },
    { method, params: "[]", withoutRemoteAwait: "true" },
  ]);
  expect(posts[0]!["r"]).not.toBe(posts[1]!["r"]);
  // Two calls, two lines: the count holds because no earlier test has posted.
  expect(log.filter((line) => line.includes("post params")).length).toBe(2);
  expect(log.join()).not.toContain("secret");
});

test("a failure tells what was asked, but neither the token nor secret arguments; nor does the log", async () => {
  answers = [reply({}, -1, "wrong code"), cut];
  for (const failure of [{ code: -1 }, { name: "TransportError" }]) {
    const params = { method: "LoginManager.checkVerifyCode", params: '["***","86","***"]', r: expect.any(String) };
    const failing = invoke("LoginManager.checkVerifyCode", "47110815", "86", "13800000000");
    await expect(failing).rejects.toMatchObject({ ...failure, params });
    await failing.catch((error: object) => expect(JSON.stringify(error)).not.toContain("secret"));
  }
  // The service still gets the true arguments; only what is told about the call is masked.
  expect(posts[0]!["params"]).toBe('["47110815","86","13800000000"]');
  expect(log.join()).not.toMatch(/47110815|13800000000/);
});

test("shows its token in the head of a long request alone", async () => {
  answers = [reply(1), reply(2)];
  await invoke("LoginManager.getUserName", "1", "x".repeat(50_000));
  // Only 10,000 characters, but 90,000 once encoded for the form, nine for each, against 50,000
  // for the call before. A count of characters, or of the 30,000 UTF-8 bytes, would rank it below
  // that one.
  await invoke("LoginManager.getUserName", "1", "文".repeat(10_000));
  expect(posts.map(({ authorization }) => authorization)).toEqual(["", "Bearer secret1"]);
});

test("a refused token is fetched anew, up to four posts in all", async () => {
  // The first call takes two answers and succeeds with "secret2". The second is refused four
  // times, then returns the body of the last refusal, an empty record, instead of failing.
  answers = [refuse, reply("address"), refuse, refuse, refuse, refuse];
  expect(await invoke(method)).toBe("address");
  expect(posts.map(({ httpIpcToken }) => httpIpcToken)).toEqual(["secret1", "secret2"]);
  expect(await invoke(method)).toEqual({});
  expect(posts.length).toBe(6);
});

test("what makes something new is not sent again when the service has died under it", async () => {
  answers = [refuse, cut, reply({}, -9003, "full"), reply("made")];
  const make = () => invoke("FileOperator.createDirectory", "new", "1", "2", "3");
  // Each call posts once. The refusal and the cut both end in -5009, since a repeat might make a
  // second folder, while an ordinary failure keeps its own -9003. The refusal still costs the
  // token, as the second post shows.
  for (const code of [-5009, -5009, -9003]) await expect(make()).rejects.toMatchObject({ code });
  expect(await make()).toBe("made");
  expect(posts.map(({ httpIpcToken }) => httpIpcToken)).toEqual(["secret1", "secret2", "secret2", "secret2"]);
});

test("a port that could not be told is asked for again by the next call", async () => {
  answers = [reply("address")];
  const getPort = vi.fn(() => (server.address() as AddressInfo).port);
  // Fails for the first call only. Had the client kept that failed result, the second call would
  // fail too, without asking.
  getPort.mockImplementationOnce(() => {
    throw new Error("not started");
  });
  const api = new API({ getToken: () => 1, getPort, onRestart: () => {}, post: postFromNode });
  const ask = (): Promise<unknown> => api.post({ method, params: "[]" }, { timeout: 0, retry: 0 });
  await expect(ask()).rejects.toThrow("not started");
  expect(await ask()).toBe("address");
});

test("a failure of the service keeps its code; one of the way is tried again only where that was asked for", async () => {
  const error: Answer = (response) => response.writeHead(500).end('"no"');
  // The five calls take 1, 1, 2, 2 and 2 of these. A reply with a code is final even where a retry
  // is allowed, and the last call gets its second attempt although it uses plain `invoke`.
  answers = [reply({}, -9003, "full"), error, cut, reply("address"), cut, cut, cut, reply("by the call table")];
  await expect(invoke.invokeWithRetry(method)).rejects.toMatchObject({ name: "InvokeError", code: -9003, message: "full" });
  await expect(invoke(method)).rejects.toMatchObject({ httpStatus: 500, httpResponseData: '"no"' });
  expect(await invoke.invokeWithRetry(method)).toBe("address");
  await expect(invoke.invokeWithRetry(method)).rejects.toThrow();
  const setting = { id: "1", isNormalFile: true };
  expect(await invoke("FileAuthManager.getFileAuthSetting", setting)).toBe("by the call table");
  expect(answers).toEqual([]);
});

test("an attempt that hangs is given up and made again", async () => {
  const stop: Answer = (response) => void response.write('{"head":');
  // The first sends nothing and the second stops in the middle of its body, so the limit must
  // cover reading the body too. Doubled from 50 ms, the third attempt has 200.
  answers = [hang, stop, reply("address")];
  const api = new API({
    getToken: () => 1,
    getPort: () => (server.address() as AddressInfo).port,
    onRestart: () => {},
    post: postFromNode,
  });
  expect(await api.post({ method, params: "[]" }, { timeout: 50, retry: 2 })).toBe("address");
});

test("each further attempt gets twice the time", async () => {
  const limits: number[] = [];
  const attempt = async (timeoutMs: number): Promise<never> => {
    limits.push(timeoutMs);
    throw new Error("too slow");
  };
  await expect(withRetries({ timeout: 15_000, retry: 4 }, undefined, attempt)).rejects.toThrow("too slow");
  // 15,000 times 2 to the power of 0 up to 4: the first attempt and four more. The limits are only
  // noted, not waited for, so the test is quick.
  expect(limits).toEqual([15_000, 30_000, 60_000, 120_000, 240_000]);
});

test("a newer call replaces the older of its method, and a change of route ends all but the protected", async () => {
  let finish = (): void => {};
  // Holds its post open until `finish` is called, so that the protected call can be answered after
  // the cancel.
  const later: Answer = (response, request) => void (finish = () => reply("protected")(response, request));
  answers = [later, hang, hang, hang, reply("other")];
  const kept = invoke.invokeForbidCancelWhenRouteChange(method);
  const plain = invoke(method);
  // Answers go out in order of arrival, so each wait settles which call takes which answer.
  await arrived(2);
  const older = invoke.invokeWillCancelPreviousSameMethod(method);
  await arrived(3);
  const newer = invoke.invokeWillCancelPreviousSameMethod(method);
  expect(await older).toBe(undefined);
  await arrived(4);
  // Another method has another list, so this call leaves `newer` waiting.
  expect(await invoke.invokeWillCancelPreviousSameMethod("LoginManager.loginOut")).toBe("other");

  invoke.cancel();
  expect(await Promise.all([plain, newer])).toEqual([undefined, undefined]);
  finish();
  expect(await kept).toBe("protected");
});

test("after a restart the port is asked for again", async () => {
  answers = [reply(1), reply(2), reply(3)];
  // Both start before the port is known, yet share one question for it.
  await Promise.all([invoke(method), invoke(method)]);
  expect(ports).toBe(1);
  restart();
  await invoke(method);
  expect(ports).toBe(2);
});
