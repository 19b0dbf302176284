/*
 * Starts the whole program on a profile of its own and takes something away from it: room on the
 * disk, its folders, its stores, its service or its browser. Each test then looks at what a user
 * would see, either the first space in the list or a reason in the output. Damage is done through
 * the profile's files and through signals to the processes, so the order of steps decides which
 * process meets it.
 */
import { existsSync } from "node:fs";
import { mkdir, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { limitFileSize } from "@/common/node/fullDisk.fixture";
import { Sealer } from "@/common/node/sealer";
import { openBoard } from "./boardsOnView";
import { rowOf } from "./filesOnView";
import { browserOf, keptTexts, newProfile, pageNamed, processesOf, serviceOf, startForTest } from "./nimbra";

async function readLog(profile: string): Promise<string> {
  const folder = join(profile, "NimbraLocalLog");
  const texts = await Promise.all((await readdir(folder)).map((file) => readFile(join(folder, file), "utf8")));
  return texts.join("\n");
}

async function readSession(profile: string): Promise<string> {
  // The session lies sealed in the preferences; the sealer works with what it finds in the same
  // profile, so this reads it without the program's help.
  const preferences = JSON.parse(await readFile(join(profile, "main_pref.json"), "utf8")) as Readonly<Record<string, string>>;
  return new Sealer(profile).unseal(preferences["nimbra_sid"] ?? "");
}

test("on a full disk the program goes on or says why not, and afterwards everything is as before", async (context) => {
  const profile = await newProfile();
  onTestFinished(() => rm(profile, { recursive: true, force: true }));
  const nimbra = await startForTest(context, { profile });
  const { mainWindow, shell } = nimbra;
  const firstSpace = mainWindow.locator("#commonSpaceItem0");
  await firstSpace.waitFor();
  const session = await readSession(profile);
  // Without a session at this point, the comparison after the quitting would prove nothing.
  expect(session).not.toBe("");

  const processes = [shell.pid!, await serviceOf(profile)];
  // With a limit of 0 a write that makes a file longer fails with EFBIG, which does the work of a
  // full disk for these two processes alone.
  for (const pid of processes) limitFileSize(0, pid);
  await mainWindow.reload();
  await firstSpace.waitFor();
  for (const pid of processes) limitFileSize("unlimited", pid);
  await mainWindow.reload();
  // Lines that could not be written are counted, and the count reaches the log once there is room
  // again.
  await expect.poll(() => readLog(profile)).toMatch(/\(\d+ lines lost: EFBIG/);

  // Processes inherit the limit of the one that starts them, so it must be set on the shell before
  // the service is killed.
  limitFileSize(0, shell.pid);
  process.kill(await serviceOf(profile), "SIGKILL"); // the next one can't even open its store
  await expect.poll(nimbra.output).toMatch(/Nimbra can't go on: .*(?:disk|file)/i);
  await nimbra.quit();
  expect(await readSession(profile)).toBe(session);

  const next = await startForTest(context, { profile });
  await next.mainWindow.locator("#commonSpaceItem0").waitFor();
});

test("plain files in place of folders keep nobody out", async (context) => {
  const profile = await newProfile();
  onTestFinished(() => rm(profile, { recursive: true, force: true }));
  const blocked = ["NimbraLocalLog", "NimbraLocal", "registry"];
  // Creating a folder where a plain file of that name lies fails with EEXIST; the contents show at
  // the end that the files were not replaced.
  for (const name of blocked) await writeFile(join(profile, name), "mine");
  const { mainWindow, output } = await startForTest(context, { profile });
  await mainWindow.locator("#commonSpaceItem0").waitFor();
  expect(output()).toContain("the log can't be written: EEXIST");
  expect(await Promise.all(blocked.map((name) => readFile(join(profile, name), "utf8")))).toEqual(["mine", "mine", "mine"]);
});

test("neither damaged stores nor a service that hung when the shell was killed keep anybody out", async (context) => {
  const profile = await newProfile();
  onTestFinished(() => rm(profile, { recursive: true, force: true }));
  const { shell, mainWindow } = await startForTest(context, { profile });
  await mainWindow.locator("#commonSpaceItem0").waitFor();
  const hung = await serviceOf(profile);
  // A stopped process can't notice that the shell is gone, nor end by itself, so it is still there
  // at the next start.
  process.kill(hung, "SIGSTOP");
  shell.kill("SIGKILL");
  const folder = join(profile, "sqlite3");
  const stores = (await readdir(folder)).filter((name) => /^(public|uin\d+)\.sqlite$/.test(name));
  for (const name of stores) {
    // SQLite would read pages from a log beside the store, so it goes before the store is
    // overwritten. Without force the removal also fails if there is no log, as after an orderly
    // close.
    await rm(join(folder, `${name}-wal`));
    await writeFile(join(folder, name), "damaged ".repeat(10_000));
  }

  const next = await startForTest(context, { profile });
  // The first window closes when the store turns out not to know the member, who is signed in anew by Halyx.
  const countSpaces = async (): Promise<number> =>
    (await pageNamed(next.browser, "index.html"))
      .locator("#commonSpaceItem0")
      .count()
      .catch(() => 0);
  await expect.poll(countSpaces, { timeout: 60_000 }).toBe(1);
  expect(stores).toHaveLength(2);
  // The damaged files are put aside under another name, not deleted.
  expect(await readdir(folder)).toEqual(expect.arrayContaining(stores.map((name) => `${name}.damaged`)));
  expect(await serviceOf(profile)).not.toBe(hung);
  await expect.poll(() => existsSync(`/proc/${hung}`)).toBe(false); // the system may still know it for a moment
});

test("when the browser is lost, windows come back where they were, with what was written", async (context) => {
  const nimbra = await startForTest(context);
  const { mainWindow, control, profile } = nimbra;
  const { vid } = await control.halyx();
  await control.addFile(vid, await control.addSpace(vid, "方案"), "计划.txt");
  await mainWindow.locator(".nb_leftbar_list").getByText("方案", { exact: true }).click();
  await rowOf(mainWindow, "计划.txt").waitFor();
  const [, board] = await control.boardsOf(vid);
  const boards = await openBoard(nimbra, board!.id);
  await boards.locator("[contenteditable=true]").first().pressSequentially("还没发出去");
  // The text has to be in the page's own storage before the browser is killed, as nothing can be
  // saved afterwards.
  await expect.poll(() => keptTexts(boards)).toContain("还没发出去");
  for (const pid of await processesOf(profile)) {
    const commandLine = await readFile(`/proc/${pid}/cmdline`, "utf8").catch(() => "");
    // Chromium's helper processes carry --type= in their command line, the main one does not;
    // killing that one takes the whole browser down. A process that has ended since the listing
    // reads as an empty line and is skipped.
    if (commandLine.includes("--user-data-dir") && !commandLine.includes("--type=")) process.kill(pid, "SIGKILL");
  }
  await expect.poll(() => nimbra.browser.isConnected()).toBe(false);

  // The old connection ended with its browser, so the pages have to be looked up through a new
  // one.
  const browser = await vi.waitFor(() => browserOf(profile, "default"), { timeout: 60_000 });
  await rowOf(await pageNamed(browser, "index.html"), "计划.txt").waitFor();
  const boardAgain = await pageNamed(browser, "blackboard.html");
  expect(boardAgain.url()).toBe(boards.url());
  await expect.poll(() => boardAgain.locator("[contenteditable=true]").first().textContent()).toBe("还没发出去");
});

test("a store that may not be read ends the program with the reason, not with lists that never come", async (context) => {
  const nimbra = await startForTest(context);
  await nimbra.mainWindow.locator("#commonSpaceItem0").waitFor();
  const folder = join(nimbra.profile, "sqlite3");
  const store = (await readdir(folder)).find((name) => /^uin.*\.sqlite$/.test(name)) ?? "";
  await rename(join(folder, store), join(folder, "whole"));
  await mkdir(join(folder, store)); // for who runs this as root, too
  // The running service keeps its open file through the renaming; only its successor has to open
  // the path and meets the folder.
  process.kill(await serviceOf(nimbra.profile), "SIGKILL");
  await expect.poll(nimbra.output).toContain(`Nimbra can't go on: ${join(folder, store)}`);
});
