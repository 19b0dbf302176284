/*
 * Takes `FeedUpdater` through check, download and installation with an in-memory desktop, a real
 * package file and a real shell command. The `check` helper writes the package, runs one check and
 * returns the events heard, so that each test can go on to install. The tests share one folder,
 * and with it the package and its installed copy.
 */
import { createHash } from "node:crypto";
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import type { UpdateFeed } from "@/common/wire/updateFeed";
import { createMemoryDesktop } from "@/desktop/memory";
import { FeedUpdater } from "@/desktop/system/feedUpdater";

const folder = mkdtempSync(join(tmpdir(), "updater-"));
afterAll(() => rmSync(folder, { recursive: true }));
const copy = join(folder, "installed");
const sha256 = createHash("sha256").update("the new version").digest("hex");

/**
 * The updater appends the package's path and hash to this command. After `sh -c` and its script
 * the first of them becomes `$0`, so the script copies the package.
 */
async function check(version: string | undefined, installCommand = ["sh", "-c", `cp "$0" "${copy}"`]) {
  const file = join(folder, "full");
  writeFileSync(file, "the new version");
  const packages = {
    find: async () => (version === undefined ? undefined : ({ version, sha256 } as UpdateFeed)),
    async download(_update: UpdateFeed, onBytes = (_bytes: number, _total: number): void => {}): Promise<string> {
      // A thousand steps of a thousandth each pass through 0 to 100 percent. An event goes out
      // only when the whole percent changes, which makes 101.
      for (let n = 0; n < 1000; n += 1) onBytes(1, 1000);
      return file;
    },
  };
  const desktop = createMemoryDesktop({ app: { version: "2.0.999", command: ["start"] } });
  const updater = new FeedUpdater(desktop.app, packages, installCommand, (fault) => desktop.faults.push(fault));
  const told: string[] = [];
  for (const name of ["error", "update-available", "update-not-available", "download-progress", "update-downloaded"] as const)
    updater.on(name, () => told.push(name));
  updater.setFeed("https://feed/latest");
  await updater.check();
  return { told, updater, desktop };
}

test("a newer package is announced, and installed before the next start", async () => {
  const { told, updater, desktop } = await check("2.0.2609");
  expect(told.filter((name) => name !== "download-progress")).toEqual(["update-available", "update-downloaded"]);
  expect(told).toHaveLength(2 + 101);
  updater.installAndQuit();
  await expect.poll(() => desktop.machine.launched).toEqual([["start"]]);
  expect(readFileSync(copy, "utf8")).toBe("the new version");
  expect(desktop.faults).toEqual([]);
});

test("a package that has changed since its download is not installed", async () => {
  // The test before has left its copy here, which would look like an installation.
  rmSync(copy, { force: true });
  const { updater, desktop } = await check("2.0.2609");
  // The package is replaced after its hash was remembered. The hash taken anew at quitting
  // differs, so the command doesn't run, one fault is reported and the old version still starts
  // again.
  writeFileSync(join(folder, "full"), "a stranger's version");
  updater.installAndQuit();
  await expect.poll(() => desktop.machine.launched).toEqual([["start"]]);
  expect([existsSync(copy), desktop.faults.length]).toEqual([false, 1]);
});

test("without a program that installs it the old version goes on, and says so", async () => {
  const { told, updater, desktop } = await check("2.0.2609", []);
  updater.installAndQuit();
  await desktop.settled();
  // The updater returns before it asks for a relaunch or quits, so there is no exit code.
  expect([told.at(-1), desktop.machine.exitCode]).toEqual(["error", undefined]);
});

// An older version, the running one and an empty feed all end the check before a download.
test.each(["2.0.998", "2.0.999", undefined])("version %s is no news", async (version) => {
  expect((await check(version)).told).toEqual(["update-not-available"]);
});
