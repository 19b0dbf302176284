/*
 * Runs the HTTP application on a real loopback port and talks to it as its callers do, mostly with
 * fetch, and with a bare request where the body must stay away. Calls go through the
 * InvokeController to the members of Sample, as far as the call table names them; event streams go
 * through the SseController to the hub. Server, controller and hub are shared by all tests, so
 * call counts and open streams carry over from one to the next. That is why counts are compared
 * with an earlier reading and streams are closed at the end.
 */
import { once } from "node:events";
import { createServer, request, type OutgoingHttpHeaders } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Cleanup } from "@/common/cleanup";
import type { CallRules } from "@/common/contract/call";
import { LogicError } from "@/common/error/LogicError";
import { setLogSink } from "@/common/logsink";
import { createHttpApp } from "@/node/app";
import type { CallFields } from "@/node/controller/baseController";
import { InvokeController } from "@/node/controller/invokeController";
import { SseController } from "@/node/controller/sseController";
import { createFindService } from "@/node/service/findService";
import { SseManager } from "@/node/service/sse/SseManager";

/**
 * Has to carry the same token as the one given to the InvokeController below.
 */
const authorization = "Bearer 77";
const form = "application/x-www-form-urlencoded";

/**
 * Contains itself, so JSON.stringify throws on it; the call then fails with -5003.
 */
const circle: Record<string, unknown> = {};
circle["self"] = circle;

/**
 * One member for each kind of outcome that a call can have. Some are methods on the prototype,
 * others are functions held in fields, and both must be found.
 */
class Sample {
  private readonly greeting = "hello";
  readonly facts = { a: 1 };
  readonly empty = "";
  greet = undefined;
  hidden = (): string => "not in the table";
  /**
   * Reads this.greeting, so the answer shows that the method was called on its own object and not
   * torn off it.
   */
  add(...numbers: number[]): unknown {
    return { greeting: this.greeting, sum: numbers.reduce((sum, number) => sum + number, 0) };
  }
  /**
   * A default applies to undefined only. The call with "[null]" gets 0, so null in the list must
   * arrive here as an argument left out.
   */
  zero = (number = 0): number => number;
  nothing = (): void => {};
  circle = (): unknown => circle;
  /**
   * 2n ** 63n is 9223372036854775808, more than a JavaScript number holds exactly. The small 2n
   * becomes text too: the type decides, not the size.
   */
  bigNumber = (): unknown => ({ id: 2n ** 63n, list: [1, 2n] });
  /**
   * Returned, not thrown, and still answered as a failure with the error's own code.
   */
  returnFailure = (): Error => new LogicError({ code: -5005 });
  async failWithRet(): Promise<never> {
    throw Object.assign(new Error("full"), { ret: -9003 });
  }
  async loseAnswer(): Promise<never> {
    throw Object.assign(new Error("socket hang up"), { wasHeard: true });
  }
  fail(): never {
    throw new Error("broken");
  }
  hang = (): Promise<never> => new Promise(() => {});
}

/**
 * "hidden" is left out on purpose, so that a member which exists but is not in the table can be
 * refused. "loseAnswer" gets its entry below, with a rule of its own.
 */
const members = [
  "facts",
  "empty",
  "greet",
  "add",
  "zero",
  "nothing",
  "circle",
  "bigNumber",
  "returnFailure",
  "failWithRet",
  "fail",
  "hang",
];
const table = new Map<string, CallRules>(members.map((member) => [`Sample.${member}`, {}]));
// The first argument is secret; the log test below looks for it in vain.
table.set("Sample.zero", { secret: [0] });
table.set("Sample.loseAnswer", { isAwaitedAtEnd: true });
const controller = new InvokeController(
  createFindService({ Sample: new Sample() }, () => ({})),
  "77",
  table,
);
const cleanup = new Cleanup();
const hub = new SseManager(cleanup);
/**
 * Port 0 lets the system pick a free one. The session key contains "&", so it only arrives whole
 * if the caller encodes it.
 */
const server = createServer(createHttpApp(controller, new SseController(hub, () => "s&key"))).listen(0, "127.0.0.1");
let address: string;

beforeAll(async () => {
  // The event may have come already, and waiting for it then would never end.
  if (!server.listening) await once(server, "listening");
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  cleanup.run();
  server.close();
});

/**
 * URLSearchParams as a body sets the form content type unless `headers` names another. The "?r=1"
 * shows that a path is found without regard to its query.
 */
const post = (fields: Record<string, string>, headers = {}): Promise<Response> =>
  fetch(`${address}/invoke?r=1`, { method: "POST", body: new URLSearchParams(fields), headers });

type Fields = { readonly method: string } & CallFields;
type Reply = { readonly head: { readonly ret: number }; readonly body?: unknown; readonly params: Record<string, unknown> };

/**
 * Given fields replace the defaults, such as the token. The status is 200 for refused calls too:
 * success or failure stands in head.ret.
 */
async function call(fields: Fields) {
  const response = await post({ params: "[]", httpIpcToken: "77", requestTime: String(Date.now()), ...fields });
  expect([response.status, response.headers.get("access-control-allow-origin")]).toEqual([200, "*"]);
  return (await response.json()) as Reply;
}

const successes = [
  { name: "arguments in their order, own fields", method: "Sample.add", params: "[1,2]", body: { greeting: "hello", sum: 3 } },
  { name: "a third piece of the name", method: "Sample.add.more", body: { greeting: "hello", sum: 0 } },
  { name: "a false-like result, an argument left out", method: "Sample.zero", params: "[null]", body: 0 },
  { name: "no result", method: "Sample.nothing", body: undefined },
  { name: "64 bits as text", method: "Sample.bigNumber", body: { id: "9223372036854775808", list: [1, "2"] } },
  { name: "a value in place of a function", method: "Sample.facts", body: { a: 1 } },
  { name: "an answer that nobody waits for", method: "Sample.hang", withoutRemoteAwait: "true", body: undefined },
];
test.each(successes)("answers: $name", async ({ name: _name, body, ...fields }) => {
  const reply = await call(fields);
  // cgi repeats the name as it was sent, so "Sample.add.more" comes back whole although Sample.add
  // has answered.
  expect(reply).toMatchObject({ head: { cgi: fields.method, ret: 0, msg: "" } });
  expect([reply.body, "body" in reply]).toEqual([body, body !== undefined]);
});

/**
 * With withoutRemoteAwait, a failure is still reported if the member throws before it returns, as
 * Sample.fail does; Sample.hang above, which has only begun, is answered as a success.
 */
const failures = [
  { name: "wrong token", fields: { method: "Sample.add", httpIpcToken: "78" }, ret: -20002, msg: "out session" },
  { name: "no JSON", fields: { method: "Sample.add", params: "[1" }, ret: -5000 },
  { name: "no list", fields: { method: "Sample.add", params: "{}" }, ret: -5000 },
  { name: "unknown service", fields: { method: "Simple.add" }, ret: -5001 },
  { name: "inherited name for a service", fields: { method: "constructor.name" }, ret: -5001 },
  { name: "no member", fields: { method: "Sample" }, ret: -5002 },
  { name: "member that the table does not name", fields: { method: "Sample.hidden" }, ret: -5002 },
  { name: "inherited member", fields: { method: "Sample.constructor" }, ret: -5002 },
  { name: "member without a value", fields: { method: "Sample.greet" }, ret: -5002 },
  { name: "empty text in place of a function", fields: { method: "Sample.empty" }, ret: -5004 },
  { name: "result that is no JSON", fields: { method: "Sample.circle" }, ret: -5003 },
  { name: "failure with its own ret", fields: { method: "Sample.failWithRet" }, ret: -9003, msg: "full" },
  { name: "failure without", fields: { method: "Sample.fail" }, ret: -5004, msg: "broken" },
  { name: "change whose answer got lost", fields: { method: "Sample.loseAnswer" }, ret: -5009 },
  { name: "returned failure", fields: { method: "Sample.returnFailure" }, ret: -5005, msg: "文档已被删除" },
  { name: "failure before the start", fields: { method: "Sample.fail", withoutRemoteAwait: "true" }, ret: -5004 },
];
test.each(failures)("refuses: $name", async ({ fields, ret, msg }) => {
  const reply = await call(fields);
  // Rows without a msg leave the text unchecked: spreading undefined adds no property to the
  // expectation.
  expect(reply).toMatchObject({ head: { cgi: fields.method, ret, ...(msg && { msg }) }, body: {} });
  expect(reply.params).not.toHaveProperty("handleCostedTime");
});

test("long arguments don't come back with the answer", async () => {
  const headers = { "content-type": form, authorization };
  const returned = async (length: number): Promise<number> => {
    // The brackets and quotes make four characters, so params is exactly `length` long. At 65,536
    // it comes back whole, at 65,537 as empty text.
    const body = `method=Sample.nothing&httpIpcToken=77&params=["${"x".repeat(length - 4)}"]`;
    const response = await fetch(`${address}/invoke`, { method: "POST", headers, body });
    return String(((await response.json()) as Reply).params["params"]).length;
  };
  expect([await returned(65_536), await returned(65_537)]).toEqual([65_536, 0]);
});

test("tells a long call that the service before this one gave its token, so that it is sent again", async () => {
  // Five million characters are far above what is read without a token. Because an Authorization
  // header is there, the body is passed over and the answer is -20002 instead of status 413.
  const fields = { method: "Sample.nothing", httpIpcToken: "78", params: `["${"x".repeat(5_000_000)}"]` };
  const response = await post(fields, { authorization: "Bearer 78" });
  expect([response.status, ((await response.json()) as Reply).head.ret]).toEqual([200, -20002]);
});

test("counts what the call table names, and keeps nothing of what a stranger asks for", async () => {
  const counts = controller.getRenderRequestMap();
  const before = counts.get("Sample.add") ?? 0;
  // Counted although the token is wrong, and under the name in the table, without the third piece.
  // `counts` was fetched before the call, so it must be the live map and not a copy.
  await call({ method: "Sample.add.more", httpIpcToken: "78" });
  expect(counts.get("Sample.add")).toBe(before + 1);
  expect([...counts.keys()].filter((name) => !table.has(name))).toEqual([]);
});

test("serves calls only, and reads nothing into the names of their fields", async () => {
  expect((await fetch(`${address}/invoke`)).status).toBe(405);
  expect((await fetch(`${address}/other`)).status).toBe(404);
  expect((await post({})).status).toBe(500);
  // The form reader takes "method[a]" as a plain name and builds no nested object, so this call
  // has no method, like the empty one before it.
  expect((await post({ "method[a]": "Sample.add" })).status).toBe(500);
  expect((await post({ method: "Sample.add" }, { "content-type": "text/plain" })).status).toBe(500);
});

/** Sends the head of a request and no body: who answers has not waited for one. */
function askWithoutBody(headers: OutgoingHttpHeaders): Promise<number | undefined> {
  const asking = request(`${address}/invoke`, {
    method: "POST",
    headers: { "content-type": form, "content-length": 5, ...headers },
  });
  // Sends the head at once; otherwise Node would hold it back until a body or the end of the
  // request.
  asking.flushHeaders();
  return new Promise((resolve, reject) => {
    asking.on("response", ({ statusCode }) => resolve(statusCode)).on("error", reject);
    // A second of silence means that the server accepted the head and waits for the body. The
    // error that destroy() brings comes after resolve and no longer changes the result.
    asking.setTimeout(1000, () => {
      asking.destroy();
      resolve(undefined);
    });
  });
}

/**
 * The status is undefined where the head is accepted. The limit itself still passes: 50 * 1024 *
 * 1024 is not greater than `longest`, while 51 MB is. 70,000 bytes are too many only because no
 * token is shown.
 */
const strangers = [
  { name: "a page of another site", headers: { origin: "https://example.com" }, status: 403 },
  { name: "a page without an origin of its own", headers: { origin: "null" }, status: 403 },
  { name: "a page of another local server", headers: { origin: "http://nimbra.localhost:8080" }, status: 403 },
  { name: "a name that was led here", headers: { host: "example.com:80" }, status: 403 },
  { name: "another port's name", headers: { host: "127.0.0.1:1" }, status: 403 },
  { name: "a long body without the token", headers: { "content-length": 70_000 }, status: 413 },
  { name: "more than 50 MB", headers: { "content-length": 51 * 1024 * 1024, authorization }, status: 413 },
  { name: "not 50 MB with the token", headers: { "content-length": 50 * 1024 * 1024, authorization }, status: undefined },
  { name: "nothing of an own page", headers: { origin: "http://nimbra.localhost" }, status: undefined },
];
test.each(strangers)("refuses before the body comes: $name", async ({ headers, status }) => {
  expect(await askWithoutBody(headers)).toBe(status);
});

test("reads one sign as fast as another", async () => {
  const postLong = async (sign: string): Promise<number> => {
    const body = `method=Sample.add&httpIpcToken=77&skip=${sign.repeat(5 * 1024 * 1024)}`;
    const startedAt = performance.now();
    const response = await fetch(`${address}/invoke`, { method: "POST", headers: { "content-type": form, authorization }, body });
    expect([response.status, ((await response.json()) as Reply).head.ret]).toEqual([200, 0]);
    return performance.now() - startedAt;
  };
  // A first run whose time is thrown away, so that warming up does not count. The limit is a
  // ratio, which keeps the speed of the machine out of it.
  await postLong("x");
  expect(await postLong("+")).toBeLessThan(5 * (await postLong("x"))); // fifty times as long when each is replaced by itself
});

test("a stranger's words are short in the log and begin no line; secret arguments are not there", async () => {
  const lines: string[] = [];
  setLogSink(({ msg }) => lines.push(msg.join(" ")), 1);
  await call({ method: `Sample.none\n[fatal] forged ${"x".repeat(1000)}`, params: "p".repeat(1000), httpIpcToken: "78" });
  await call({ method: "Sample.zero", params: '["hush"]' });
  // The rule for secret arguments must also hold when the name has a third piece.
  await call({ method: "Sample.zero.more", params: '["hush"]' });
  expect(lines.filter((line) => line.includes("Sample.none")).length).toBe(2);
  expect(lines.filter((line) => line.length > 500 || /\n|hush/.test(line))).toEqual([]);
});

test("only who knows the session key hears the service, and no more than 51 at a time", async () => {
  // "%26" is decoded to "&". A bare "&" would end the parameter and leave "s", which is the first
  // key refused here.
  const open = (skey = "s%26key") => fetch(`${address}/sse?skey=${skey}`);
  expect((await open("s")).status).toBe(500);
  expect((await open("")).status).toBe(500);

  // All 51 streams stay open together, so the next request finds no place left.
  const [first, ...others] = await Promise.all(Array.from({ length: 51 }, () => open()));
  expect(first!.headers.get("content-type")).toContain("text/event-stream");
  expect(await (await open()).text()).toBe("sse client num overflow");

  // The percent sign, the line break and the character outside ASCII each get lost or break the
  // event if the data is not encoded: a bare line break would end the data line.
  hub.broadcast({ type: "file_delete_error", data: { err: { ret: 1 }, fileItems: ["100%\n", "文"] as never } });
  let text = "";
  for await (const chunk of first!.body!) {
    text += Buffer.from(chunk).toString();
    if (text.includes("file_delete_error")) break; // which closes the stream
  }
  expect(text).toMatch(/^event: message\nretry: 1000\ndata: 💓\n\n/);
  // The greeting has a data line as well, and it is not encoded; the last one belongs to the
  // broadcast. "data: " is six characters long, hence slice(6).
  const sent = text.split("\n").findLast((line) => line.startsWith("data: "))!;
  expect(JSON.parse(decodeURIComponent(sent.slice(6)))).toMatchObject({ data: { fileItems: ["100%\n", "文"] } });

  const reopen = async (): Promise<string | null> => (await open()).headers.get("content-type");
  // The server learns a little later that the first stream has closed, so a new one is tried until
  // a place is free.
  await expect.poll(reopen).toContain("text/event-stream");
  await Promise.all(others.map(async ({ body }) => body?.cancel()));
});
