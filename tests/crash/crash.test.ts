/*
 * Runs the crash loop for 20 seconds in a Node process of its own and wants at least one crash
 * reported; a failing loop makes execFile reject.
 */
import { execFile } from "node:child_process";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import { expect, test } from "vitest";
import { entryFile } from "@/common/entryFile";

test("processes killed at random moments lose nothing that was stored and leave nothing half-written", async () => {
  const { stdout } = await promisify(execFile)(process.execPath, [
    "--enable-source-maps",
    fileURLToPath(entryFile("crashLoop")),
    "20",
  ]);
  expect(stdout).toMatch(/[1-9]\d* crashes, nothing lost/);
});
