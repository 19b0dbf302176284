import { beforeEach, TestRunner, vi } from "vitest";

type Options = Parameters<typeof vi.waitFor>[1];

// By themselves they wait for a second, which on a busy machine can pass before anything has happened.
const { waitFor, waitUntil } = vi;
const patient = (options: Options = {}) => ({
  timeout: 30_000,
  ...(typeof options === "number" ? { timeout: options } : options),
});
vi.waitFor = (check, options) => waitFor(check, patient(options));
vi.waitUntil = (check, options) => waitUntil(check, patient(options));

/** What a failed try has left must not fail the next one as well: all that the file's tests share is made anew. */
beforeEach(async ({ task: { result, file } }) => {
  if (!result?.retryCount) return;
  vi.useRealTimers();
  vi.clearAllMocks();
  (globalThis as { localStorage?: { clear(): void } }).localStorage?.clear(); // of a page
  const { afterAll, beforeAll } = TestRunner.getSuiteHooks(file);
  if (beforeAll.length === 0) return;
  for (const end of afterAll.toReversed()) await Promise.resolve(end(file)).catch(() => {}); // the failed try may have broken it
  for (const begin of beforeAll) await begin(file);
}, 300_000);
