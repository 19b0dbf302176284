/*
 * Starts, ends and kills the program in various ways and checks what remains: processes, the port
 * of the local service, the window and the signed-in session. Tests that start the program twice
 * pass the same profile, since a second start is recognised by it. Where the program is killed,
 * the process ids and access data are read before, so that they can be compared with those of its
 * successor.
 */
import { readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { Locator } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { isPortFree } from "@/common/node/freePort";
import { leftProcesses, newProfile, serviceOf, startForTest, startNimbra, type Nimbra } from "./nimbra";

const firstSpace = ({ mainWindow }: Nimbra): Locator => mainWindow.locator("#commonSpaceItem0");

test("the first start signs in and shows the member's spaces; nothing stays behind", async (context) => {
  const nimbra = await startForTest(context);
  const { control, mainWindow, profile } = nimbra;
  const [member] = await control.members();
  const names = (await control.spacesOf(member?.vid ?? "")).map(({ name }) => name);
  for (const name of names.slice(0, 5)) await mainWindow.getByText(name, { exact: true }).first().waitFor();

  expect(await nimbra.quit()).toBe(0);
  expect(await leftProcesses(profile)).toEqual([]);
  const logs = join(profile, "NimbraLocalLog");
  const texts = await Promise.all((await readdir(logs)).map((name) => readFile(join(logs, name), "utf8")));
  // Without the m flag, $ stands for the end of the joined text, so nothing may be logged after
  // this line.
  expect(texts.join("")).toMatch(/ends with code 0\n$/);
});

/** Whether another program could listen at the port at any moment until `end`. */
async function canBeTaken(port: number, end: Promise<unknown>): Promise<boolean> {
  // The flag lets the loop run beside the awaited work. The port is tried about every 2 ms, and
  // the first moment at which it is free decides.
  let isEnded = false;
  void end.finally(() => (isEnded = true));
  for (; !isEnded; await sleep(2)) if (await isPortFree(port)) return true;
  return false;
}

test("a dead local service is started again at its port, which nobody else can have meanwhile, and the window goes on", async (context) => {
  const nimbra = await startForTest(context);
  const { mainWindow: page, profile, control } = nimbra;
  await firstSpace(nimbra).waitFor();
  // Runs inside the page, so it can't use variables of the test. The state is awaited before port
  // and token are read.
  const readAccess = () =>
    page.evaluate(async () => {
      const { getGlobal } = (globalThis as any).desktop;
      await getGlobal("BaseController").getNodeServerState();
      return { port: (await getGlobal("BaseController").getConfig()).NODE_SVR_PORT, token: String(getGlobal("httpIpcToken")) };
    }) as Promise<{ readonly port: number; readonly token: string }>;
  const [access, before] = [await readAccess(), await serviceOf(profile)];
  process.kill(before, "SIGKILL");
  // While no service is found, the old process id stands in, so the poll goes on until a new one
  // appears. This promise must be under way before the port is watched, as its end also ends the
  // watch.
  const isBack = expect
    .poll(() => serviceOf(profile).catch(() => before))
    .not.toBe(before)
    .then(readAccess);
  expect(await canBeTaken(access.port, isBack)).toBe(false);
  expect((await isBack).port).toBe(access.port);

  // Uses the token from before the kill, which the new service must refuse although it listens at
  // the same port.
  const form = { method: "StatusManager.getOnLine", params: "[]", httpIpcToken: access.token };
  const reply = await fetch(`http://127.0.0.1:${access.port}/invoke`, { method: "POST", body: new URLSearchParams(form) });
  expect(await reply.json()).toMatchObject({ head: { ret: -20002 } });

  const [member] = await control.members();
  await control.addSpace(member?.vid ?? "", "重启之后的空间");
  // Shown before the reload, the new space proves that news still reaches the window; after it,
  // that the list can be read again.
  await page.getByText("重启之后的空间").waitFor();
  await page.reload();
  await page.getByText("重启之后的空间").waitFor();
  // A single login means that the new service went on with the session instead of signing in
  // again.
  expect(await control.requests({ peer: "drive", name: "disk/login" })).toHaveLength(1);
});

test("closing the window leaves the program running; a second start shows it again and ends", async (context) => {
  const { mainWindow, profile, shell } = await startForTest(context);
  const isVisible = () => mainWindow.evaluate<boolean>("desktop.ownWindow.isVisible");
  await mainWindow.getByRole("button", { name: "关闭" }).click();
  await expect.poll(isVisible).toBe(false);
  // An exit code of null means that the shell has not exited.
  expect(shell.exitCode).toBeNull();

  // With the same profile, the second start hands over to the running program and ends with code
  // 0, which the helper reports as an error.
  await expect(startNimbra({ profile })).rejects.toThrow("the program ended with code 0");
  await expect.poll(isVisible).toBe(true);
});

test("nothing of the program outlives a killed shell, and the next start works", async (context) => {
  const profile = await newProfile();
  onTestFinished(() => rm(profile, { recursive: true, force: true }));
  const killed = await startForTest(context, { profile });
  // SIGKILL leaves the shell no chance to clean up, so the other processes have to end without its
  // help.
  killed.shell.kill("SIGKILL");
  expect(await leftProcesses(profile)).toEqual([]);
  const next = await startForTest(context, { profile });
  await firstSpace(next).waitFor();
});

test("a start while the program is still ending opens it anew", async (context) => {
  const profile = await newProfile();
  onTestFinished(() => rm(profile, { recursive: true, force: true }));
  const ending = await startForTest(context, { profile });
  // SIGTERM only asks the program to end and nothing waits for it, so the next start falls into
  // the time of its ending.
  ending.shell.kill("SIGTERM");
  const next = await startForTest(context, { profile });
  await firstSpace(next).waitFor();
});
