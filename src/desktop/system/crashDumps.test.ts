/*
 * Drives `CrashDumps` over a real temporary folder, with a request function that records what it
 * is asked and answers 200. One image lies in the pending folder before the start, a second is
 * moved in while the folder is watched. Both must be sent, kept with the secret overwritten, and
 * gone from the pending folder.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { CrashDumps } from "@/desktop/system/crashDumps";
import type { SessionRequest } from "@/desktop/types";

test("a crashed page's memory image is sent and kept without the session's keys; what the last run left, too", async () => {
  const folder = mkdtempSync(join(tmpdir(), "crash-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const pending = join(folder, "dumps", "pending");
  mkdirSync(pending, { recursive: true });
  const secret = "k3y+/of the session";
  // The secret stands here plain, percent-encoded and in UTF-16LE, the forms that are blanked. The
  // three bytes at the end belong to no text and must survive.
  const image = Buffer.concat([
    Buffer.from(`MDMP ${secret} ${encodeURIComponent(secret)}`),
    Buffer.from(secret, "utf16le"),
    Buffer.from([0, 255, 7]),
  ]);
  writeFileSync(join(pending, "last.dmp"), image);

  const sent: SessionRequest[] = [];
  const reportFault = vi.fn();
  const paths = { temp: join(folder, "logs") };
  const app = { name: "Nimbra", path: () => paths.temp };
  const request = async (asked: SessionRequest) => {
    sent.push(asked);
    return { statusCode: 200, headers: {}, body: (async function* () {})() };
  };
  const crash = new CrashDumps(app, join(folder, "dumps"), request, reportFault);
  crash.start({
    product: "nimbra",
    company: "nimbra",
    submitUrl: "http://crashes/minidump",
    upload: true,
    extra: { release: "2" },
    secrets: () => [secret, ""],
  });
  onTestFinished(crash.stop);
  // `start` has already worked out its target folder, so this change must not move the kept images
  // out of `logs`.
  paths.temp = folder;
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  writeFileSync(join(folder, "new"), image);
  renameSync(join(folder, "new"), join(pending, "now.dmp")); // as Chromium does
  await vi.waitFor(() => expect(sent).toHaveLength(2));

  const kept = readdirSync(join(folder, "logs", "Nimbra Crashes", "reports"));
  expect(kept.map((name) => name.replace(/^\d+-/, ""))).toEqual(["last.dmp", "now.dmp"]);
  expect(readdirSync(pending)).toEqual([]);
  const wanted = Buffer.from(image);
  // The secret has 19 characters, so its plain copy fills bytes 5 to 23 and byte 24 is the space.
  // From 25 the encoded copy, 27 bytes, and the UTF-16LE one, 38 bytes, adjoin and end at 90 of
  // 93.
  wanted.fill("*", 5, 5 + secret.length);
  wanted.fill("*", 6 + secret.length, wanted.length - 3);
  expect(readFileSync(join(folder, "logs", "Nimbra Crashes", "reports", kept[0] ?? ""))).toEqual(wanted);
  const { body, headers } = sent[1] ?? {};
  expect(Buffer.from(body as Uint8Array).includes(wanted)).toBe(true);
  expect(headers?.["content-type"]).toMatch(/^multipart\/form-data; boundary=/);
  expect(reportFault).not.toHaveBeenCalled();
});
