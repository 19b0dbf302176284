/*
 * Checks the log from both ends: the first test sends entries through the loggers and the sink of
 * openLogFiles, the others write straight to DailyFiles. Each test has a temporary folder of its
 * own, removed afterwards. The tests look at the disk only once flush or writeNow has followed the
 * writes.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { stripVTControlCharacters } from "node:util";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { log, Logger, setLogSink } from "@/common/logsink";
import { DailyFiles } from "@/common/node/DailyFiles";
import { openLogFiles } from "@/common/node/logFiles";

let root: string;
beforeEach(() => void (root = mkdtempSync(join(tmpdir(), "nb-log-"))));
afterEach(() => rmSync(root, { recursive: true }));

const limits = { sizeBytes: 100, fullFiles: 2, days: 10 };
const read = (folder: string, file: string): string => readFileSync(join(folder, file), "utf8");

test("lines of every process land in the day's file, in order, from info on, without secrets", async () => {
  const userData = join(root, "data");
  const folder = join(root, "Quorvane/HalyxLocal/Log");
  // openLogFiles picks its folder when it is called, and takes the host app's only if that exists
  // by then. Without this line the log would go to data/NimbraLocalLog.
  mkdirSync(folder, { recursive: true });
  new Logger("early").info("written before the files are open");

  const { sink, flush } = openLogFiles(userData);
  setLogSink(sink, 4242);
  // The entry expected below shows three rules: %s is no placeholder, the value of vlSkey is
  // masked, and a list of three is cut to two items and a note.
  new Logger("main/index").info("100%s", { vlSkey: "aKey", list: [1, 2, 3] });
  new Logger("main/index").debug("not written");
  log("off", "<Vaultry other> ", "[page]:", "relayed");
  new Logger("main/title").error("title:\n[2026-01-01 FATAL]forged \u001b[2J");
  await flush();

  const [file = ""] = readdirSync(join(folder, "NimbraLocalLog"));
  expect(file).toMatch(/^vaultry\.\d{8}\.log$/);
  // This strips the colours of the head, and would strip a raw escape sequence too. That \x1B[2J
  // is still found as text shows it was escaped before it was written.
  const lines = stripVTControlCharacters(read(join(folder, "NimbraLocalLog"), file))
    .trim()
    .split("\n");
  expect(lines.map((line) => line.replace(/^\[[\d-]+T[\d:.]+ /, "["))).toEqual([
    expect.stringMatching(/^\[INFO\]<Vaultry\[.+\]-\[.+\] node 4242> {2}\[early\]: written before the files are open$/),
    expect.stringMatching(/ {2}\[main\/index\]: 100%s \{vlSkey:\*\*\*,list:\[1,2,'\[!!skiplog:1\/3\.\.\.\]'\]\}$/),
    "[OFF]<Vaultry other>  [page]: relayed",
    expect.stringMatching(/title:$/),
    "    [2026-01-01 FATAL]forged \\x1B[2J",
  ]);
});

test("a full file is numbered, and of old days all is removed that can be", async () => {
  // A folder under a log's name can't be removed like a file: it stays, and the old files beside
  // it must go all the same.
  mkdirSync(join(root, "vaultry.20200101.1.log"));
  for (const file of ["vaultry.20200101.log", "vaultry.20200101.2.log", "vaultry.notes.log", "other.20200101.log"])
    writeFileSync(join(root, file), "");
  const files = new DailyFiles(root, "vaultry", limits);
  for (const letter of "abc") {
    files.write(letter.repeat(100));
    await files.flush();
  }
  const names = readdirSync(root).toSorted();
  expect(names.map((name) => name.replace(/2\d{7}/, "DAY"))).toEqual([
    "other.DAY.log",
    "vaultry.DAY.1.log",
    "vaultry.DAY.1.log",
    "vaultry.DAY.2.log",
    "vaultry.DAY.log",
    "vaultry.notes.log",
  ]);
  // Places 0 and 1 are the file of another name and the folder from 2020. Of today's three, number
  // 1 is the oldest and the one without a number the newest.
  expect(names.slice(2, 5).map((name) => read(root, name)[0])).toEqual(["a", "b", "c"]);
});

test("a flood costs lines and old files, but no more of the disk", async () => {
  const files = new DailyFiles(root, "vaultry", limits);
  for (let round = 0; round < 12; round++) {
    for (const length of [20, 60, 1000, 60]) files.write(String(round).repeat(length));
    await files.flush();
  }
  const names = readdirSync(root).toSorted();
  // As text, 10 sorts before 9. Numbers go on rising while older files are removed, and two full
  // files stay, as limits has it.
  expect(names.map((name) => name.split(".")[2])).toEqual(["10", "9", "log"]);
  const texts = names.map((name) => read(root, name));
  expect(Math.max(...texts.map(({ length }) => length))).toBeLessThan(300);
  expect(texts.join()).toContain("(2 lines lost: too much at once)");
});

test("each day has its file, beside those of the ten days before", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const files = new DailyFiles(root, "vaultry", limits);
  for (let day = 1; day <= 12; day++) {
    // Month 9 is October. On the 12th the files of the 2nd to the 11th lie beside the day's own,
    // 11 in all.
    vi.setSystemTime(new Date(2026, 9, day, 23, 59));
    files.write(`day ${day}`);
    await files.flush();
  }
  const kept = readdirSync(root).toSorted();
  expect([kept[0], kept.length, read(root, kept.at(-1)!)]).toEqual(["vaultry.20261002.log", 11, "day 12\n"]);
});

test("a disk that refuses costs lines, not the log, and whoever sits at the terminal hears of it once", async () => {
  const terminal = vi.spyOn(console, "error").mockImplementation(() => {});
  const folder = join(root, "logs");
  writeFileSync(folder, "a plain file where the folder should be");
  const files = new DailyFiles(folder, "vaultry", limits);
  for (const line of ["lost", "lost too"]) {
    files.write(line);
    await files.flush();
  }
  rmSync(folder);
  files.write("kept");
  await files.flush();
  // Both failures are added up, and the note on them comes before the first line that can be
  // written again.
  expect(read(folder, readdirSync(folder)[0]!)).toMatch(/^\n\(2 lines lost: EEXIST.+\)\nkept\n$/);
  expect(terminal).toHaveBeenCalledOnce();
});

test("a process that ends at once writes its last lines, once", async () => {
  const files = new DailyFiles(root, "vaultry", limits);
  files.write("first");
  files.write("last");
  // Nothing can be awaited while a process exits, so all must be on the disk when this returns.
  // The later flush must not write the lines again.
  files.writeNow();
  const written = read(root, readdirSync(root)[0]!);
  await files.flush();
  expect([written, read(root, readdirSync(root)[0]!)]).toEqual(["first\nlast\n", "first\nlast\n"]);
});
