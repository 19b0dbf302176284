import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { Cleanup } from "@/common/cleanup";
import { Registry } from "@/common/node/registry";
import { guardSingleInstance } from "@/node/lib/singleInstance";

test("a local service gives way to a newer one, and only then", async () => {
  const folder = mkdtempSync(join(tmpdir(), "nb-registry-"));
  const cleanup = new Cleanup();
  onTestFinished(() => {
    cleanup.run();
    rmSync(folder, { recursive: true });
  });
  const registry = new Registry(folder);
  const read = vi.spyOn(registry, "read");
  const giveWay = vi.fn();
  guardSingleInstance(registry, cleanup, giveWay, 5);
  await vi.waitFor(() => expect(read.mock.calls.length).toBeGreaterThan(3));
  expect(giveWay).not.toHaveBeenCalled();
  await registry.write("Software\\Quorvane\\NimbraLocal", "NodePid", "1");
  await vi.waitFor(() => expect(giveWay).toHaveBeenCalled());
});

test("a service whose id can't be written goes on beside the id of an earlier one", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const giveWay = vi.fn();
  const fullDisk = { read: async () => "1", write: () => Promise.reject(new Error("ENOSPC")), remove: async () => {} };
  guardSingleInstance(fullDisk, new Cleanup(), giveWay);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(giveWay).not.toHaveBeenCalled();
});
