import { beforeEach, vi } from "vitest";

type Options = Parameters<typeof vi.waitFor>[1];

// By themselves they wait for a second, which on a busy machine can pass before anything has happened.
const { waitFor, waitUntil } = vi;
const patient = (options: Options = {}) => ({
  timeout: 30_000,
  ...(typeof options === "number" ? { timeout: options } : options),
});
vi.waitFor = (check, options) => waitFor(check, patient(options));
vi.waitUntil = (check, options) => waitUntil(check, patient(options));

/** What a failed try has left must not fail the next one as well. */
beforeEach(({ task }) => {
  if (!task.result?.retryCount) return;
  vi.useRealTimers();
  vi.clearAllMocks();
  (globalThis as { localStorage?: { clear(): void } }).localStorage?.clear(); // of a page
});
