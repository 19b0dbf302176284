import { createHash } from "node:crypto";
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { createMemoryDesktop } from "@/desktop/memory";
import { FeedUpdater } from "@/desktop/system/feedUpdater";
import type { SessionResponse } from "@/desktop/types";

const folder = mkdtempSync(join(tmpdir(), "updater-"));
afterAll(() => rmSync(folder, { recursive: true }));

const content = "the new version";
const sha256 = createHash("sha256").update(content).digest("hex");

async function check(version: string, served: string) {
  const feed = { version, url: "package.deb", sha256 };
  const answers: Record<string, string> = { "https://feed/latest": JSON.stringify(feed), "https://feed/package.deb": served };
  const request = async ({ url }: { url: string }): Promise<SessionResponse> => ({
    statusCode: answers[url] === undefined ? 404 : 200,
    headers: { "content-length": String(content.length) },
    body: (async function* () {
      yield Buffer.from(answers[url] ?? "");
    })(),
  });
  const desktop = createMemoryDesktop({ app: { version: "2.0.999", command: ["start"] } });
  const copy = join(folder, "installed");
  const updater = new FeedUpdater(desktop.app, folder, request, ["sh", "-c", `cp "$0" "${copy}"`], (fault) =>
    desktop.faults.push(fault),
  );
  const told: string[] = [];
  for (const name of ["error", "update-available", "update-not-available", "update-downloaded"] as const)
    updater.on(name, () => told.push(name));
  updater.setFeed("https://feed/latest");
  await updater.check();
  return { told, updater, desktop, copy };
}

test("a newer package is announced, and installed before the next start", async () => {
  const { told, updater, desktop, copy } = await check("2.0.2609", content);
  expect(told).toEqual(["update-available", "update-downloaded"]);
  updater.installAndQuit();
  await expect.poll(() => desktop.machine.launched).toEqual([["start"]]);
  expect(readFileSync(copy, "utf8")).toBe(content);
  expect(desktop.faults).toEqual([]);
});

test("a package that is not the feed's is neither announced nor kept", async () => {
  writeFileSync(join(folder, "package"), "an older one");
  const { told, updater, desktop } = await check("2.0.2609", "something else");
  expect(told).toEqual(["update-available", "error"]);
  updater.installAndQuit();
  await desktop.settled();
  expect(desktop.machine.exitCode).toBeUndefined();
  expect(existsSync(join(folder, "package.part"))).toBe(false);
});

test("an older version stays where it is", async () => {
  expect((await check("2.0.998", content)).told).toEqual(["update-not-available"]);
});
