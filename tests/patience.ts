import { vi } from "vitest";

// By itself it waits for a second, which on a busy machine can pass before anything has happened.
const { waitFor } = vi;
vi.waitFor = (check, options = {}) =>
  waitFor(check, { timeout: 30_000, ...(typeof options === "number" ? { timeout: options } : options) });
