import { expect, test } from "vitest";
import { ShellManager } from "@/node/service/shell/ShellManager";

test("a path reaches the system's tools as one argument, and is hidden once", () => {
  const runs: unknown[] = [];
  const name = 'C:\\a b"; $(rm) & .Nimbra';
  const windows = new ShellManager("win32", (...run) => runs.push(run.slice(0, 2)));
  windows.hideFile(name);
  windows.hideFile(name);
  windows.lockFile(name);
  new ShellManager("darwin", (...run) => runs.push(run.slice(0, 2))).lockFile(name);
  expect(runs).toEqual([
    ["attrib", ["+h", name]],
    ["chflags", ["uchg", name]],
  ]);
});

test("a command answers what it has printed, and nothing when it fails", () => {
  const shell = new ShellManager();
  expect([shell.execShellSync("echo ' a '"), shell.execShellSync("exit 3")]).toEqual(["a", undefined]);
});
