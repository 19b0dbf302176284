/*
 * Drives Sse through failures, restarts and unreadable messages with a fake EventSource and a fake
 * clock. The sources that Sse opens land in one shared list, where a test takes the newest and
 * calls its handlers by hand. A test starts with one source already made but not yet reported
 * open.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Sse } from "@/renderer/platform/Sse";

/** The browser's side of a connection; the test says what happens to it. */
class FakeSource {
  static readonly all: FakeSource[] = [];
  onopen = (): void => {};
  onerror = (): void => {};
  onmessage = (_event: { data: string }): void => {};
  isClosed = false;

  constructor(readonly url: string) {
    FakeSource.all.push(this);
  }

  close(): void {
    this.isClosed = true;
  }
}

const { all } = FakeSource;
let restart: () => void;
let sse: Sse;
/**
 * Moves the clock by nothing, so no retry timer comes due, yet pending promises run: connect
 * awaits the address before it opens a source.
 */
const settle = (): Promise<unknown> => vi.advanceTimersByTimeAsync(0);
const failTimes = async (times: number): Promise<void> => {
  for (let n = 0; n < times; n++) {
    all.at(-1)?.onerror();
    await settle();
  }
};

beforeEach(async () => {
  vi.useFakeTimers();
  vi.stubGlobal("EventSource", FakeSource);
  vi.stubGlobal("desktop", { facts: { processId: 1 } });
  all.length = 0;
  sse = new Sse(
    async () => `address ${all.length}`,
    (listener) => (restart = listener),
  );
  await sse.connect();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("three quick attempts after a failure, then one every half minute, until one succeeds", async () => {
  await failTimes(4);
  // One source from the setup and three from the quick retries; the fourth failure sets the timer
  // instead.
  expect(all).toHaveLength(4);
  await vi.advanceTimersByTimeAsync(29_999);
  expect(all).toHaveLength(4);
  await vi.advanceTimersByTimeAsync(1);
  expect(all).toHaveLength(5);

  all.at(-1)?.onopen();
  await failTimes(1);
  // onopen put the count back to 0, so this failure gets its sixth source at once and not after a
  // delay.
  expect(all.map(({ isClosed }) => isClosed)).toEqual([true, true, true, true, true, false]);
});

test("who listens hears that messages were lost, and nothing of the first connection", async () => {
  let breaks = 0;
  sse.on("reopened", () => breaks++);
  all[0]?.onopen();
  expect(breaks).toBe(0);
  await failTimes(1);
  all.at(-1)?.onopen();
  expect(breaks).toBe(1);
});

test("a new local service is asked at once, however often the old one has failed", async () => {
  await failTimes(4);
  restart();
  await settle();
  expect(all.filter(({ isClosed }) => !isClosed).map(({ url }) => url)).toEqual(["address 4"]);
  // Twice the retry delay: the timer left by the fourth failure would open another source here if
  // connect did not clear it.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(all).toHaveLength(5);
});

test("messages arrive under their type; what can't be read costs nothing but its line in the log", () => {
  const heard: unknown[] = [];
  sse.on("migrate_complete", (data) => heard.push(data));
  const encoded = encodeURIComponent(JSON.stringify({ type: "migrate_complete", data: { ret: 0 } }));
  // "%" breaks decodeURIComponent and "{" breaks JSON.parse; receive catches both, and the good
  // message after them still arrives.
  for (const data of ["💓", "%", "{", encoded]) all[0]?.onmessage({ data });
  expect(heard).toEqual([{ ret: 0 }]);
});
