import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Cleanup } from "@/common/cleanup";
import { LogicError } from "@/common/error/LogicError";
import { createHttpApp } from "@/node/app";
import { InvokeController } from "@/node/controller/invokeController";
import { SseController } from "@/node/controller/sseController";
import { SseManager } from "@/node/service/sse/SseManager";

const circle: Record<string, unknown> = {};
circle["self"] = circle;

class Sample {
  private readonly greeting = "hello";
  readonly facts = { a: 1 };
  readonly empty = "";
  greet = undefined;
  hidden = (): string => "not in the table";
  add(...numbers: number[]): unknown {
    return { greeting: this.greeting, sum: numbers.reduce((sum, number) => sum + number, 0) };
  }
  zero = (number = 0): number => number;
  nothing = (): void => {};
  circle = (): unknown => circle;
  returnFailure = (): Error => new LogicError({ code: -5005 });
  async failWithRet(): Promise<never> {
    throw Object.assign(new Error("full"), { ret: -9003 });
  }
  fail(): never {
    throw new Error("broken");
  }
  hang = (): Promise<never> => new Promise(() => {});
}

const members = ["facts", "empty", "greet", "add", "zero", "nothing", "circle", "returnFailure", "failWithRet", "fail", "hang"];
const table = new Map(members.map((member) => [`Sample.${member}`, {}]));
const controller = new InvokeController({ Sample: new Sample() }, "77", table);
const cleanup = new Cleanup();
const hub = new SseManager(cleanup);
const server = createHttpApp(controller, new SseController(hub, () => "s&key")).listen(0, "127.0.0.1");
let address: string;

beforeAll(async () => {
  if (!server.listening) await once(server, "listening");
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  cleanup.run();
  server.close();
});

const post = (fields: Record<string, string>, headers = {}): Promise<Response> =>
  fetch(`${address}/invoke?r=1`, { method: "POST", body: new URLSearchParams(fields), headers });

type Fields = { readonly method: string; readonly params?: string; readonly withoutRemoteAwait?: string };

async function call(fields: Fields) {
  const response = await post({ params: "[]", httpIpcToken: "77", requestTime: String(Date.now()), ...fields });
  expect([response.status, response.headers.get("access-control-allow-origin")]).toEqual([200, "*"]);
  return (await response.json()) as { head: object; body?: unknown; params: Record<string, unknown> };
}

const successes = [
  { name: "arguments in their order, own fields", method: "Sample.add", params: "[1,2]", body: { greeting: "hello", sum: 3 } },
  { name: "a third piece of the name", method: "Sample.add.more", body: { greeting: "hello", sum: 0 } },
  { name: "a false-like result, an argument left out", method: "Sample.zero", params: "[null]", body: 0 },
  { name: "no result", method: "Sample.nothing", body: undefined },
  { name: "a value in place of a function", method: "Sample.facts", body: { a: 1 } },
  { name: "an answer that nobody waits for", method: "Sample.hang", withoutRemoteAwait: "true", body: undefined },
];
test.each(successes)("answers: $name", async ({ name: _name, body, ...fields }) => {
  const reply = await call(fields);
  expect(reply).toMatchObject({ head: { cgi: fields.method, ret: 0, msg: "" } });
  expect([reply.body, "body" in reply]).toEqual([body, body !== undefined]);
});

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
  { name: "returned failure", fields: { method: "Sample.returnFailure" }, ret: -5005, msg: "文档已被删除" },
  { name: "failure before the start", fields: { method: "Sample.fail", withoutRemoteAwait: "true" }, ret: -5004 },
];
test.each(failures)("refuses: $name", async ({ fields, ret, msg }) => {
  const reply = await call(fields);
  expect(reply).toMatchObject({ head: { cgi: fields.method, ret, ...(msg && { msg }) }, body: {} });
  expect(reply.params).not.toHaveProperty("handleCostedTime");
  expect(controller.getRenderRequestMap().get(fields.method)).toBeGreaterThan(0);
});

test("serves calls only, forms up to 50 MB, and reads nothing into the names of their fields", async () => {
  expect((await fetch(`${address}/invoke`)).status).toBe(405);
  expect((await fetch(`${address}/other`)).status).toBe(404);
  expect((await post({})).status).toBe(500);
  expect((await post({ "method[a]": "Sample.add" })).status).toBe(500);
  expect((await post({ method: "Sample.add" }, { "content-type": "text/plain" })).status).toBe(500);

  const headers = { "content-type": "application/x-www-form-urlencoded" };
  const postLarge = (sizeMb: number): Promise<Response> =>
    fetch(`${address}/invoke`, { method: "POST", headers, body: `method=Sample.add&skip=${"x".repeat(sizeMb * 1024 * 1024)}` });
  expect((await postLarge(49)).status).toBe(200);
  expect((await postLarge(51)).status).toBe(413);
});

test("only who knows the session key hears the service, and no more than 51 at a time", async () => {
  const open = (skey = "s%26key") => fetch(`${address}/sse?skey=${skey}`);
  expect((await open("s")).status).toBe(500);
  expect((await open("")).status).toBe(500);

  const [first, ...others] = await Promise.all(Array.from({ length: 51 }, () => open()));
  expect(first!.headers.get("content-type")).toContain("text/event-stream");
  expect(await (await open()).text()).toBe("sse client num overflow");

  hub.broadcast({ type: "file_delete_error", data: { err: { ret: 1 }, fileItems: ["100%\n", "文"] as never } });
  let text = "";
  for await (const chunk of first!.body!) {
    text += Buffer.from(chunk).toString();
    if (text.includes("file_delete_error")) break; // which closes the stream
  }
  expect(text).toMatch(/^event: message\nretry: 1000\ndata: 💓\n\n/);
  const sent = text.split("\n").findLast((line) => line.startsWith("data: "))!;
  expect(JSON.parse(decodeURIComponent(sent.slice(6)))).toMatchObject({ data: { fileItems: ["100%\n", "文"] } });

  const reopen = async (): Promise<string | null> => (await open()).headers.get("content-type");
  await expect.poll(reopen).toContain("text/event-stream");
  await Promise.all(others.map(async ({ body }) => body?.cancel()));
});
