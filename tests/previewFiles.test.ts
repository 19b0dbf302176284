/*
 * Opens a film, a sound and a locked document in the preview of a member who may only look. Each
 * has to work in place: the film plays under the watermark, the sound goes on after its address
 * has run out, and the document opens with its password and hands its link to the outside.
 * Afterwards the profile is searched for a piece of the film and for opened copies. The profile is
 * made before the app starts, so that the catcher of opened files is already in place.
 */
import { readdir, readFile, truncate, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import { catchOpenedFiles, rowOf } from "./filesOnView";
import { newProfile, pageNamed, startForTest } from "./nimbra";

const film = fileURLToPath(new URL("../standins/sample/film.mp4", import.meta.url));

/** Silence of so many seconds, more than a browser reads ahead. */
async function writeSound(path: string, seconds: number): Promise<void> {
  // A frame takes 4 bytes, two channels of 16 bits. 300 seconds thus make 57,600,000 bytes of
  // sound.
  const [rate, bytes] = [48_000, seconds * 48_000 * 4];
  const head = Buffer.alloc(44);
  head.write("RIFF", 0);
  head.writeUInt32LE(36 + bytes, 4);
  head.write("WAVEfmt ", 8);
  // Pairs of position and value; the four-byte fields come first, then the two-byte ones. The rate
  // in bytes, at 28, must agree with the frame size at 32.
  for (const [at, value] of [[16, 16], [24, rate], [28, rate * 4], [40, bytes]] as const) head.writeUInt32LE(value, at); // prettier-ignore
  for (const [at, value] of [[20, 1], [22, 2], [32, 4], [34, 16]] as const) head.writeUInt16LE(value, at); // prettier-ignore
  head.write("data", 36);
  await writeFile(path, head);
  // Lengthening a file this way fills it with zeros, which are silence in 16-bit sound, so the
  // bytes need not be held in memory.
  await truncate(path, 44 + bytes);
}

/** 0 while it does not play. */
const placeOf = (player: Locator): Promise<number> =>
  player.evaluate(({ paused, readyState, currentTime }: any) => (paused || readyState < 3 ? 0 : currentTime) as number);
const inList = (page: Page, name: string): Locator => page.locator(".nb_previewList").getByText(name, { exact: true });

test("who may only look sees films and documents under their watermark, and keeps no copy", async (context) => {
  const profile = await newProfile();
  const openedFiles = await catchOpenedFiles(profile);
  const { control, mainWindow, browser } = await startForTest(context, { profile });
  const { vid } = await control.halyx();
  const owner = (await control.members()).find((member) => member.vid !== vid)?.vid ?? "";
  const spaceId = await control.addSpace(owner, "只看");
  await control.shareSpace(owner, spaceId, vid, AuthType.kPreviewOnly);
  await control.changeSettings({ forcesWatermark: true });
  await control.putFile(owner, spaceId, "a.mp4", { path: film });
  const sound = join(profile, "b.wav");
  await writeSound(sound, 300);
  await control.putFile(owner, spaceId, "b.wav", { path: sound });
  const locked = await control.putFile(owner, spaceId, "c.md", Buffer.from("第一章 https://docs.test/1"));
  await control.changePreview(locked, { password: "开门", conversions: 1 });

  await mainWindow.getByText("只看", { exact: true }).click();
  await rowOf(mainWindow, "a.mp4").click();
  await mainWindow.keyboard.press("Space");
  const preview = await pageNamed(browser, "preview.html");
  const video = preview.locator("video");
  await expect.poll(() => placeOf(video).catch(() => 0)).toBeGreaterThan(0);
  await preview.locator(".nb_previewWaterMark").waitFor();
  expect(await preview.getByText("使用默认应用打开").count()).toBe(0);
  await video.dblclick();
  // If the film alone filled the screen, the watermark, an element of its own, would no longer be
  // drawn over it.
  expect(await preview.evaluate("document.fullscreenElement")).toBeNull();

  // After a long pause the address holds no longer.
  await inList(preview, "b.wav").click();
  const audio = preview.locator("audio");
  await expect.poll(() => placeOf(audio)).toBeGreaterThan(0);
  // Set only once the sound is playing, so the refusal meets a later request, such as the one the
  // jump needs, and not the first.
  await control.misbehave({ peer: "storage", name: "download", times: 1, misdeed: { kind: "runOut" } });
  const { x, y, width, height } = (await audio.boundingBox()) as { x: number; y: number; width: number; height: number };
  // A click a little past the middle of the player, at half its height, to jump far ahead of what
  // has been loaded.
  await preview.mouse.click(x + width * 0.58, y + height / 2);
  const answers = async () => (await control.requests({ peer: "storage", name: "download" })).map(({ answer }) => answer);
  await expect.poll(answers).toContain("status 403");
  // Playing on from the start would take over a hundred seconds to get here, so the jump itself
  // must have worked after the refusal.
  await expect.poll(() => placeOf(audio)).toBeGreaterThan(100);

  await inList(preview, "c.md").click();
  await preview.getByPlaceholder("输入密码").fill("开门");
  await preview.keyboard.press("Enter");
  await preview.frameLocator("iframe[name=document]").getByText("https://docs.test/1").click();
  await expect.poll(openedFiles).toContain("https://docs.test/1");

  // 64 bytes from within the film serve as its mark; a stored file containing them in a row would
  // be a copy of that part.
  const marked = (await readFile(film)).subarray(5_000, 5_064);
  const kept = await readdir(join(profile, "sessions"), { recursive: true, withFileTypes: true });
  const contents = kept.filter((entry) => entry.isFile()).map((entry) => readFile(join(entry.parentPath, entry.name)));
  expect((await Promise.all(contents)).some((content) => content.includes(marked))).toBe(false);
  // The folder has to exist, as reading it would throw otherwise; only names beginning with
  // "opened" are ruled out.
  expect((await readdir(join(profile, ".previewTmp"))).filter((name) => name.startsWith("opened"))).toEqual([]);
});
