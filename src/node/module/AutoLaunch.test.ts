/*
 * Switches start at login on and off for macOS and Windows, whatever system runs the tests, since
 * the system's name is passed in.
 */
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { parse } from "plist";
import { expect, onTestFinished, test } from "vitest";
import { Registry } from "@/common/node/registry";
import { AutoLaunch } from "@/node/module/AutoLaunch";

async function create(system: string, executable: string) {
  const home = await mkdtemp(join(tmpdir(), "nb-launch-"));
  // Registered right after the folder is made, so it is removed even if the test fails.
  onTestFinished(() => rm(home, { recursive: true }));
  const registry = new Registry(home);
  return { home, registry, autoLaunch: new AutoLaunch(executable, registry, system, home) };
}

test.each(["Darwin", "Windows_NT"])("%s: start at login is switched on and off", async (system) => {
  const { autoLaunch } = await create(system, "/opt/nimbra");
  expect(await autoLaunch.enabled()).toBe(false);
  await autoLaunch.enable();
  expect(await autoLaunch.enabled()).toBe(true);
  await autoLaunch.disable();
  expect(await autoLaunch.enabled()).toBe(false);
});

test("a path with signs of its own still names the program", async () => {
  // `&`, `<` and `>` have a meaning in XML; parsing the file shows that the path comes back
  // unchanged.
  const mac = await create("Darwin", "/Applications/R&D <1>/Nimbra");
  await mac.autoLaunch.enable();
  const file = join(mac.home, "Library/LaunchAgents/com.quorvane.nimbra.plist");
  expect(parse(await readFile(file, "utf8"))).toEqual({
    Label: "com.quorvane.nimbra",
    ProgramArguments: ["/Applications/R&D <1>/Nimbra", "--hidden"],
    RunAtLoad: true,
  });

  const windows = await create("Windows_NT", "C:\\Program Files\\Nimbra.exe");
  await windows.autoLaunch.enable();
  const value = await windows.registry.read("Software\\Microsoft\\Windows\\CurrentVersion\\Run", "com.quorvane.nimbra");
  // The blank in the path calls for quotation marks, and `--hidden` must stay outside them to be
  // an argument of its own.
  expect(value).toBe('"C:\\Program Files\\Nimbra.exe" --hidden');
});

test("a system without such a switch says so", async () => {
  const { autoLaunch } = await create("Linux", "/opt/nimbra");
  // The error is thrown inside an async function, so it arrives as a rejection and not as a direct
  // throw.
  await expect(autoLaunch.enabled()).rejects.toThrow("ERROR_NOT_SUPPORT_Linux");
});
