import { execFileSync } from "node:child_process";
import { cpSync, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { entryFile } from "@/common/entryFile";
import { version } from "@/common/packageFacts";
import { endAll, invokeFrom, leftProcesses, newProfile, processesOf, startForTest } from "./nimbra";

/**
 * Two folders up from an entry in dist/node is the folder that holds dist. Only the place of "_"
 * matters, so no such file is needed.
 */
const built = fileURLToPath(new URL("../..", entryFile("_")));
const newer = `${version}.1`;

/** The built program as the maker would release it a version later. */
function packScripts(change = (_folder: string): void => {}): string {
  const folder = mkdtempSync(join(tmpdir(), "release-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  for (const part of ["node", "pages"])
    cpSync(join(built, "dist", part), join(folder, "dist", part), { recursive: true, filter: (file) => !file.endsWith(".map") });
  for (const name of readdirSync(join(folder, "dist/node"))) {
    const file = join(folder, "dist/node", name);
    const text = readFileSync(file, "utf8");
    if (text.includes(`"${version}"`)) writeFileSync(file, text.replaceAll(`"${version}"`, `"${newer}"`));
  }
  // After the new version is written in and before packing, so that a damaged program still counts
  // as the newer one.
  change(folder);
  const archive = join(folder, "scripts.tar.gz");
  execFileSync("tar", ["-czf", archive, "-C", folder, "dist"]);
  return archive;
}

const runningVersion = (page: Page): Promise<string> => page.evaluate(() => (globalThis as any).desktop.facts.version as string);

/** For a program that starts itself again. */
async function useProfile(): Promise<string> {
  const profile = await newProfile();
  // The order matters: a process that is still running could write into the folder while it is
  // removed.
  onTestFinished(async () => {
    endAll(await processesOf(profile));
    await leftProcesses(profile);
    rmSync(profile, { recursive: true, force: true });
  });
  return profile;
}

/**
 * Goes to startForTest as it is, so that the next start has the same profile and the same servers.
 */
type Started = { readonly profile: string; readonly join: string };

async function update(context: Parameters<typeof startForTest>[0], archive: string): Promise<Started> {
  const profile = await useProfile();
  const { profile: servers } = await startForTest(context); // the servers live on with it: without them the member would be signed out
  const { mainWindow, control, shell } = await startForTest(context, { profile, join: servers });
  expect(await runningVersion(mainWindow)).toBe(version);
  await control.offerUpdate({ kind: "hot", version: newer, base: version }, { path: archive });
  const agree = mainWindow.getByRole("button", { name: "重启并安装更新" });
  await agree.click({ noWaitAfter: true }).catch(() => {}); // the page goes with the program
  // The exit code is null while the process runs, so this waits for the end and also asks for a
  // clean one.
  await expect.poll(() => shell.exitCode).toBe(0);
  return { profile, join: servers };
}

const stateOf = (profile: string): string => {
  const file = join(profile, "scripts/state.json");
  return existsSync(file) ? (JSON.parse(readFileSync(file, "utf8")) as { stage: string }).stage : "none";
};

async function quit(profile: string): Promise<void> {
  // Asked to end first; what is still there after the wait is ended with the default of endAll.
  endAll(await processesOf(profile), "SIGTERM");
  endAll(await leftProcesses(profile, 5_000));
}

test("newer scripts take over when the member agrees, and stay", async (context) => {
  const started = await update(context, packScripts());
  const { profile } = started;
  // Quitting earlier would not do: the next test quits at "trying" and then finds the installed
  // version running.
  await expect.poll(() => stateOf(profile)).toBe("good");
  await quit(profile);
  const { mainWindow } = await startForTest(context, started);
  expect(await runningVersion(mainWindow)).toBe(newer);
});

test("after newer scripts that don't work the installed ones go on", async (context) => {
  // The service ends as soon as it starts, so the new scripts can't prove themselves.
  const breakService = (folder: string): void => writeFileSync(join(folder, "dist/node/service.js"), "process.exit(1)");
  const started = await update(context, packScripts(breakService));
  const { profile } = started;
  await expect.poll(() => stateOf(profile)).toBe("trying");
  await quit(profile);
  const { mainWindow } = await startForTest(context, started);
  // Going back also clears the stage, not only the version.
  expect([await runningVersion(mainWindow), stateOf(profile)]).toEqual([version, "none"]);
});

test("a whole new version is installed when it is the maker's, and nothing changes when it is not", async (context) => {
  const profile = await useProfile();
  const { mainWindow: page, control, shell } = await startForTest(context, { profile });
  // The list is kept on the page's global object, as each later `evaluate` is a function of its
  // own and shares no variables with this one.
  await page.evaluate(() => {
    const { desktop, told = [] } = globalThis as any;
    (globalThis as any).told = told;
    desktop.on("autoUpdateMessage", (_event: unknown, { message }: { message: string }) => told.push(message));
  });
  const offer = async (damage?: "signature"): Promise<string[]> => {
    await control.offerUpdate({ kind: "full", version: "99.0", damage }, Buffer.alloc(1_000_000, "new"));
    return page.evaluate(async () => {
      const { desktop, told } = globalThis as any;
      // Emptied in place, because the listener goes on pushing into this same array.
      told.length = 0;
      desktop.send("autoUpdate", "nimbra");
      while (!told.some((message: string) => /error|downloaded|not-available/.test(message)))
        await new Promise((resolve) => setTimeout(resolve, 20));
      // Sent after an error too, so that the damaged offer is refused even when the page asks to
      // install it.
      desktop.send("updateNow", "nimbra", "99.0");
      // Progress may be told many times; the set keeps one of each, in the order of first arrival.
      return [...new Set<string>(told)];
    });
  };
  const installed = join(profile, "standins/installed");
  await control.offerUpdate({ kind: "full", version: "99.0" }, Buffer.from("new"));
  await expect
    .poll(async () => (await invokeFrom(page, "autoUpdateManager.checkoutForUpdateByMain")).body.updateInfo?.version)
    .toBe("99.0");
  expect(await offer("signature")).toEqual(["checking-for-update", "error"]);
  // Null means that the program still runs: it neither ended nor installed anything.
  expect([shell.exitCode, existsSync(installed)]).toEqual([null, false]);
  expect(await offer()).toEqual(["checking-for-update", "update-available", "download-progress", "update-downloaded"]);
  await expect.poll(() => shell.exitCode).toBe(0);
  // The fill repeats "new" up to the exact size: 333,334 times is 1,000,002 characters, cut to
  // 1,000,000.
  expect(readFileSync(installed, "latin1")).toBe("new".repeat(333_334).slice(0, 1_000_000));
});
