/*
 * Breaks off uploads and downloads in the middle and checks that everything arrives in the end,
 * once each, and that the warnings go away. The first test ends the whole program during a
 * folder's upload and starts it again on the same profile, where a click on retry is needed. The
 * second keeps the program running, cuts storage and then the drive server, and expects it to go
 * on without a click. Faults are set before files are dropped, so that no transfer can be through
 * too early.
 */
import { randomBytes } from "node:crypto";
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { dropFiles, rowOf } from "./filesOnView";
import { endAll, invokeFrom, leftProcesses, newProfile, serviceOf, startForTest, type Nimbra } from "./nimbra";

/**
 * Each file holds its own name as text, and there are enough of them for the end to fall between
 * two.
 */
const names = Array.from({ length: 400 }, (_, n) => `${n}.txt`);

/**
 * The keys are both the words in the test's title and the way to the function that ends the
 * program.
 */
const ends = {
  "is killed": async ({ shell, profile }: Nimbra) => {
    // The service is a process of its own, so killing the shell alone might leave it at work.
    endAll([shell.pid!, await serviceOf(profile)]);
  },
  "is quit": (nimbra: Nimbra) => nimbra.quit(),
};

test.for(["is killed", "is quit"] as const)(
  "when the program %s while a folder goes up, the next start tells of it, and a retry brings the rest",
  async (how, context) => {
    const profile = await newProfile();
    onTestFinished(() => rm(profile, { recursive: true, force: true }));
    const source = join(profile, "资料");
    await mkdir(join(source, "里"), { recursive: true });
    await Promise.all([...names, "里/深.txt"].map((name) => writeFile(join(source, name), name)));

    const first = await startForTest(context, { profile });
    const { vid } = await first.control.halyx();
    const spaceId = await first.control.addSpace(vid, "共同的空间");
    const open = ({ mainWindow }: Nimbra): Promise<void> =>
      mainWindow.locator(".nb_leftbar_list").getByText("共同的空间", { exact: true }).click();
    const sent = async ({ control }: Nimbra) => (await control.filesOf(vid, spaceId)).map(({ name }) => name);
    await first.mainWindow.reload();
    await open(first);
    await first.mainWindow.getByText("暂无文件").waitFor(); // no hand drops anything while the page changes
    // However fast the machine is, the end comes in the middle.
    await first.control.misbehave({ peer: "storage", name: "cargon_handler", nth: 40, times: 1e6, misdeed: { kind: "silence" } });
    await dropFiles(first.mainWindow, [source]);
    // Asked often, so that the end comes soon after the first few names have reached the server.
    await expect.poll(async () => (await sent(first)).length, { interval: 20 }).toBeGreaterThan(5);
    await ends[how](first);
    // The next start uses the same profile, so nothing of the first program may still be working
    // in it.
    expect(await leftProcesses(profile)).toEqual([]);

    const next = await startForTest(context, { profile });
    // Shows that the end did come in the middle; otherwise the retry would have nothing to bring.
    expect((await sent(next)).length).toBeLessThan(names.length);
    const card = next.mainWindow.locator(".nb_operationCard");
    await card.getByText(/等\d+个文件上传异常/).waitFor();
    await open(next);
    await rowOf(next.mainWindow, "资料").locator(".nb_file_warn14").waitFor();
    await card.getByRole("button", { name: "重试" }).click();
    // The 400 names and three more: the dropped folder, the folder in it and the file in that one,
    // 403 in all.
    await expect.poll(async () => (await sent(next)).length, { timeout: 40_000 }).toBe(names.length + 3);
    // Sorted, since the order of arrival is open. A doubled or missing name would show here.
    expect((await sent(next)).toSorted()).toEqual([...names, "资料", "里", "深.txt"].toSorted());
    await expect.poll(() => rowOf(next.mainWindow, "资料").locator(".nb_file_warn14").count()).toBe(0);
    await expect.poll(() => card.count()).toBe(0);
  },
);

test("after a break of the connection uploads and downloads go on by themselves, and so do their cards", async (context) => {
  const nimbra = await startForTest(context);
  const { control, mainWindow: page, profile } = nimbra;
  const { vid } = await control.halyx();
  const spaceId = await control.addSpace(vid, "共同的空间");
  const plain = randomBytes(40_000_000);
  const [source, folder] = [join(profile, "上传.bin"), join(profile, "新资料")];
  await writeFile(source, plain);
  await mkdir(folder);
  await writeFile(join(folder, "合同.txt"), "第一版");
  // The file to download has the same bytes as the one to upload, and is put before storage begins
  // to fail.
  const theirs = await control.putFile(vid, spaceId, "下载.bin", { path: source });
  await page.reload();
  await page.locator(".nb_leftbar_list").getByText("共同的空间", { exact: true }).click();
  await rowOf(page, "下载.bin").waitFor();

  // They stand still in the middle, and then nothing answers any more.
  for (const name of ["cargon_handler", "download"])
    await control.misbehave({ peer: "storage", name, nth: 5, times: 1e6, misdeed: { kind: "cut" } });
  const target = join(profile, "副本");
  await mkdir(target);
  await dropFiles(page, [source]);
  await invokeFrom(page, "FileOperationManager.download", [theirs], target);
  // Waits for at least two cut requests, so that the break of the drive server finds transfers
  // already begun.
  await expect
    .poll(async () => (await control.requests({ peer: "storage" })).filter(({ answer }) => answer === "cut").length)
    .toBeGreaterThan(1);
  await control.misbehave({ peer: "drive", misdeed: { kind: "cut" } });
  // Dropped when the drive server is cut as well, so this upload fails from its start, not
  // halfway.
  await dropFiles(page, [folder]);
  const cards = page.locator(".nb_operationCard_task");
  await cards.getByText("上传异常").first().waitFor();
  // The break outlasts the first warning, so going on can't be owed to a single quick new try.
  await delay(3_000);
  await control.behave();

  const files = async () => (await control.filesOf(vid, spaceId)).map(({ name }) => name).toSorted();
  // No retry is clicked after the break, so what arrives was sent by the program itself.
  await expect.poll(files).toEqual(["上传.bin", "下载.bin", "合同.txt", "新资料"].toSorted());
  await expect.poll(() => cards.count()).toBe(0);
  expect((await readFile(join(target, "下载.bin"))).equals(plain)).toBe(true);
});
