import { chmod, mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test, vi } from "vitest";
import { newProfile, startForTest } from "./nimbra";

const rowOf = (page: Page, name: string) => page.locator(`[role=row]:has([data-name][title="${name}"])`);

/** Takes the place of the system's programs: notes what they are given. */
async function catchOpenedFiles(folder: string): Promise<() => Promise<string>> {
  const [programs, notes] = [join(folder, "programs"), join(folder, "opened")];
  await mkdir(programs, { recursive: true });
  await writeFile(join(programs, "xdg-open"), `#!/bin/sh\nprintf '%s\\n' "$1" >> '${notes}'\n`);
  await chmod(join(programs, "xdg-open"), 0o755);
  vi.stubEnv("PATH", `${programs}:${process.env["PATH"]}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  return () => readFile(notes, "utf8").catch(() => "");
}

test("a file of a space comes to this machine and opens with the system's program", async (context) => {
  const profile = await newProfile();
  onTestFinished(() => rm(profile, { recursive: true, force: true }));
  const openedFiles = await catchOpenedFiles(profile);
  const { control, mainWindow: own } = await startForTest(context, { profile });
  const [member] = await control.members();
  const vid = member?.vid ?? "";
  const spaceId = await control.addSpace(vid, "共同的空间");
  await control.putFile(vid, spaceId, "合同.txt", Buffer.from("第一版"));
  await own.reload();
  await own.getByText("共同的空间", { exact: true }).click();

  await rowOf(own, "合同.txt").dblclick();
  await expect.poll(openedFiles).toMatch(/合同\.txt\n$/);
  const path = (await openedFiles()).trim();
  expect(await readFile(path, "utf8")).toBe("第一版");
});
