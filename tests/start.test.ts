import { rm } from "node:fs/promises";
import type { Locator } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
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
});

test("a dead local service is started again, and the page goes on signed in", async (context) => {
  const nimbra = await startForTest(context);
  const { mainWindow, profile, control } = nimbra;
  await firstSpace(nimbra).waitFor();
  const before = await serviceOf(profile);
  process.kill(before, "SIGKILL");
  await expect.poll(() => serviceOf(profile).catch(() => before), { timeout: 10_000 }).not.toBe(before);

  const [member] = await control.members();
  await control.addSpace(member?.vid ?? "", "重启之后的空间");
  await mainWindow.reload();
  await mainWindow.getByText("重启之后的空间").waitFor({ timeout: 10_000 });
  expect(await control.requests({ peer: "drive", name: "disk/login" })).toHaveLength(1);
});

test("closing the window leaves the program running; a second start shows it again and ends", async (context) => {
  const { mainWindow, profile, shell } = await startForTest(context);
  const isVisible = () => mainWindow.evaluate<boolean>("desktop.ownWindow.isVisible");
  await mainWindow.getByRole("button", { name: "关闭" }).click();
  await expect.poll(isVisible).toBe(false);
  expect(shell.exitCode).toBeNull();

  await expect(startNimbra({ profile })).rejects.toThrow("the program ended with code 0");
  await expect.poll(isVisible).toBe(true);
});

test("nothing of the program outlives a killed shell, and the next start works", async (context) => {
  const profile = await newProfile();
  onTestFinished(() => rm(profile, { recursive: true, force: true }));
  const killed = await startForTest(context, { profile });
  killed.shell.kill("SIGKILL");
  expect(await leftProcesses(profile)).toEqual([]);
  const next = await startForTest(context, { profile });
  await firstSpace(next).waitFor();
});
