/*
 * Runs the real request code against a stubbed `fetch`, and checks the form it sends and how it
 * deals with an ended session. `start` sets up both ends: `reply` decides each answer from the
 * form, `asked` keeps what went out, and `loginBoard` counts the sign-ins. Time is faked, because
 * the limit on sign-ins depends on `Date.now()`.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createBBRendererRest } from "@/renderer/pages/blackboard/tasks/bbRendererRest";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const ended = { head: { ret: -20002 } };
const fine = { head: { ret: 0 }, body: {} };

/** The server answers with what `reply` gives for each request. */
function start(reply: (form: string) => object, loginBoard = vi.fn<() => Promise<void>>(async () => {})) {
  const asked: string[] = [];
  vi.stubGlobal("fetch", async (address: string, { body }: { body: string }) => {
    asked.push(`${address} ${body}`);
    return new Response(JSON.stringify(reply(body)));
  });
  const { request } = createBBRendererRest({ serverBase: () => "/~/drive", loginBoard });
  return { request, asked, loginBoard, ask: (id: string) => request("getbbtasks", { black_id: id }) };
}

test("lists repeat their key, and records go as JSON text with every digit", async () => {
  const { request, asked } = start(() => ({ ...fine, body: { post_id: 1 } }));
  await request("getbbtasks", { black_id: "7", table_ids: ["3"], row_ids: ["9"] });
  // Above 2^53, where a plain number can't hold each odd integer: it would lose its last digit.
  // The `&` in the name must be encoded, or it would split the form.
  const vid_value = { vid: 10977524091715585n, name: "a&b", image_url: "" };
  await request("modifybbtask", { black_id: "7", table_id: "3", row_id: "9", opers: [{ column_id: "c", vid_value }] });
  const opers = '{"column_id":"c","vid_value":{"vid":10977524091715585,"name":"a&b","image_url":""}}';
  expect(asked).toEqual([
    "/~/drive/blackboard/getbbtasks black_id=7&table_ids=3&row_ids=9",
    `/~/drive/blackboard/modifybbtask black_id=7&table_id=3&row_id=9&opers=${encodeURIComponent(opers)}`,
  ]);
});

test("requests whose session has ended wait for one sign-in, and go out again", async () => {
  // Each form is refused the first time and accepted the second: two requests, sent twice, make
  // four.
  const known = new Set<string>();
  const { ask, asked, loginBoard } = start((form) => (known.has(form) ? fine : (known.add(form), ended)));
  await Promise.all([ask("1"), ask("2")]);
  expect(asked).toHaveLength(4);
  expect(loginBoard).toHaveBeenCalledTimes(1);
});

test("a failed sign-in is the request's failure, and the next request signs in anew", async () => {
  const loginBoard = vi.fn(async () => {});
  loginBoard.mockRejectedValueOnce(new Error("offline"));
  // The reply stays `ended` until the second sign-in, so the second `ask` succeeds only if the
  // failed one isn't kept.
  const { ask } = start(() => (loginBoard.mock.calls.length > 1 ? fine : ended), loginBoard);
  await expect(ask("1")).rejects.toThrow("offline");
  await expect(ask("1")).resolves.toEqual({});
});

test("after ten sign-ins in vain the refusal is told, and a minute later they begin anew", async () => {
  const { ask, loginBoard } = start(() => ended);
  await expect(ask("1")).rejects.toMatchObject(ended);
  // At 59 s the count still stands at ten, so the request fails without a sign-in. At 61 s more
  // than the 60 s have passed since the last one, and ten more follow.
  vi.advanceTimersByTime(59_000);
  await expect(ask("1")).rejects.toMatchObject(ended);
  expect(loginBoard).toHaveBeenCalledTimes(10);
  vi.advanceTimersByTime(2_000);
  await expect(ask("1")).rejects.toMatchObject(ended);
  expect(loginBoard).toHaveBeenCalledTimes(20);
});
