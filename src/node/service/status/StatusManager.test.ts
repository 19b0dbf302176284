import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { InvokeShell } from "@/node/lib/invoke";
import { createEventCenter } from "@/node/lib/serviceEvents";
import { StatusManager } from "@/node/service/status/StatusManager";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("windows hear of each change once, and of lost answers only when none comes for 40 seconds", () => {
  const told: unknown[] = [];
  const invokeShell = (async (_method: string, params: readonly unknown[]) => told.push(params)) as unknown as InvokeShell;
  const events = createEventCenter();
  const isBack = vi.fn();
  events.on("SERVER_BACK", isBack);
  const status = new StatusManager(invokeShell, events);
  const online = ["status_update", { onLine: true }];
  const offline = ["status_update", { onLine: false }];

  status.updateOnlineStatusDelay(true);
  status.updateOnlineStatus(true);
  expect(told).toEqual([online]);
  expect(isBack).not.toHaveBeenCalled();

  for (let n = 0; n < 3; n++) {
    status.updateOnlineStatusDelay(false);
    vi.advanceTimersByTime(10_000);
  }
  status.updateOnlineStatusDelay(true);
  vi.advanceTimersByTime(60_000);
  expect(told).toEqual([online]);
  expect(isBack).toHaveBeenCalledOnce();

  status.updateOnlineStatusDelay(false);
  vi.advanceTimersByTime(30_000);
  status.updateOnlineStatusDelay(false);
  vi.advanceTimersByTime(10_000);
  expect(told).toEqual([online, offline]);
  expect(status.getOnLine()).toBe(false);
});
