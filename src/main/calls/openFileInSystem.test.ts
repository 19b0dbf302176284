/*
 * Asks for `openFileInSystem` as the local service does, in a scripted shell, and checks whether
 * the path was opened or shown in its folder. The table sets the company's list against the usual
 * suffixes and against files that can run; the last test keeps a missing file apart from one that
 * can't be examined.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openMainWindow } from "@/main/scriptedShell.fixture";

const cases = [
  { name: "a document is opened", file: "report.pdf", isShown: false },
  { name: "a program is shown, however its name is written", file: "SETUP.EXE", isShown: true },
  { name: "the company's list counts without dots", file: "plan.DWG", list: ["dwg"], isShown: true },
  { name: "the company's list counts by whole names", file: "report.pdf", list: ["Report.pdf"], isShown: true },
  { name: "the company's list takes the place of the usual one", file: "all.zip", list: ["dwg"], isShown: false },
  { name: "a starter is shown, whatever the list says", file: "Report.desktop", list: ["dwg"], isShown: true },
  { name: "a starter is shown that has no other name than its suffix", file: ".desktop", isShown: true },
  { name: "a script without a suffix is shown", file: "report", text: "#!/bin/sh\n", list: ["dwg"], isShown: true },
  { name: "an empty name in the list names nothing", file: "report", list: ["", "."], isShown: false },
];
// `text` is empty unless a row gives it, so in the other rows the name alone decides.
test.each(cases)("$name", async ({ file, text = "", list = [], isShown }) => {
  const { desktop, service, userData } = await openMainWindow();
  // An empty list leaves the usual suffixes in force.
  await service.ask("statesyncCommit", "updateGlobalConfig", { suffixNameList: list });
  const folder = join(userData, "files");
  mkdirSync(folder);
  writeFileSync(join(folder, file), text);

  expect((await service.ask("openFileInSystem", join(folder, file))).error).toBeUndefined();
  const { openedPaths, shownPaths } = desktop.system;
  // Compares both counts, so a file that was opened and shown as well would fail.
  expect([openedPaths, shownPaths].map(({ length }) => length)).toEqual(isShown ? [0, 1] : [1, 0]);
  expect((await service.ask("openFileInSystem", join(folder, "gone"))).error).toMatchObject({ message: "FileNotExist" });
});

test("a file that can't be looked at is not said to be gone", async () => {
  const { service, userData } = await openMainWindow();
  const loop = join(userData, "loop");
  // A link that points to itself makes `stat` fail with ELOOP, not with the error for a missing
  // file.
  symlinkSync(loop, loop);
  const { error } = await service.ask("openFileInSystem", join(loop, "plan.txt"));
  expect(error).toMatchObject({ message: expect.stringContaining("ELOOP") as string });
});
