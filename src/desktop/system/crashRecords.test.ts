/*
 * Lets a page of the in-memory desktop crash and reads the one record that `CrashRecords` then
 * writes to a real folder. The temporary folder is switched around `start`, which shows that the
 * target is fixed at that moment and not at the crash.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createMemoryDesktop } from "@/desktop/memory";
import { CrashRecords } from "@/desktop/system/crashRecords";

test("a crashed page leaves a record in the folder of the moment of the start, without secrets", async () => {
  const temp = mkdtempSync(join(tmpdir(), "crash-"));
  onTestFinished(() => rmSync(temp, { recursive: true }));
  const { app, windows, pageOf, settled, faults } = createMemoryDesktop();
  const crash = new CrashRecords(app, (fault) => faults.push(fault));
  const before = app.path("temp");
  app.setPath("temp", temp);
  crash.start({
    product: "nimbra",
    company: "nimbra",
    submitUrl: "",
    upload: true,
    extra: { processType: "main", release: "2" },
  });
  app.setPath("temp", before);
  const window = windows.create({});
  crash.watch(window.page);
  await window.page.load("http://nimbra.localhost/index.html?sid=0123456789abcdef");
  pageOf(window).emit("crashed");
  await settled();
  const folder = join(temp, "Nimbra Crashes", "reports");
  const [name = ""] = readdirSync(folder);
  const record = readFileSync(join(folder, name), "utf8");
  expect(name).toMatch(/\.dmp$/);
  // `extra` says `main`, but the type that a page's crash passes is spread in after it and wins.
  expect(JSON.parse(record)).toMatchObject({ product: "nimbra", processType: "render", release: "2" });
  // The session id reaches the record's text through the page's address, so it has to be hidden
  // there.
  expect(record).not.toContain("0123456789abcdef");
  expect(faults).toEqual([]);
});
