import { existsSync, readdirSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { ErrorCode } from "@/common/error/errorMsgConfig";
import { rowOf } from "./filesOnView";
import { invokeFrom, newProfile, startForTest } from "./nimbra";

/**
 * Reads what is shown at this moment, in order and without waiting, so a changing list has to be
 * polled.
 */
const shownNames = (page: Page): Promise<string[]> => page.locator(".nb_leftbar_list section .nb_leftbar_item").allTextContents();

test("the left bar follows colleagues' spaces and keeps order, pins and muting over a restart without the server", async (context) => {
  const { control, profile: host } = await startForTest(context);
  const profile = await newProfile();
  onTestFinished(() => rm(profile, { recursive: true, force: true }));
  const joined = await startForTest(context, { profile, join: host });
  const page = joined.mainWindow;
  await page.locator("#commonSpaceItem0").waitFor();

  // The first member shares the spaces; the second is the one signed in at the joined program.
  const [colleague = "", vid = ""] = (await control.members()).map((member) => member.vid);
  const id = await control.addSpace(colleague, "同事的空间");
  const lost = await control.addSpace(colleague, "要失去的空间");
  await page.reload();
  await page.getByText("同事的空间", { exact: true }).waitFor();
  await control.renameSpace(colleague, id, "改过名的空间");
  await control.shareSpace(colleague, lost, vid, 255);
  await page.reload();
  await page.getByText("改过名的空间", { exact: true }).waitFor();
  await expect.poll(() => shownNames(page)).not.toContain("要失去的空间");

  const drive = join(profile, "NimbraLocal");
  // Takes the last part of each path, so a folder is found at any depth. The drive folder may not
  // exist yet, which counts as empty.
  const findFolders = () =>
    existsSync(drive) ? readdirSync(drive, { recursive: true }).map((path) => String(path).split("/").at(-1)) : [];
  await expect.poll(findFolders).toContain("改过名的空间");
  // The old name must be gone when the new one is there: the folder was renamed, not made a second
  // time.
  expect(findFolders()).not.toContain("同事的空间");

  const { body: pinned } = await invokeFrom(page, "RoomManager.stickRoomByRoomId", id, true);
  expect(pinned).toHaveLength((await control.spacesOf(vid)).length - 1);
  await invokeFrom(page, "RoomManager.shieldRoomByRoomId", id, true);
  await page.reload();
  await expect.poll(async () => (await shownNames(page))[0]).toBe("改过名的空间");
  // The order is kept here to be compared after the restart.
  const before = await shownNames(page);

  // What the member has just changed is not lost when they quit at once.
  await control.addFile(colleague, id, "合同.txt");
  await page.getByText("改过名的空间", { exact: true }).click();
  await rowOf(page, "合同.txt").click({ button: "right" });
  await page.getByRole("menuitem", { name: "权限管理" }).click();
  await page.getByLabel("仅指定人").click();
  // Quits right after the click, without waiting for a sign that the change was saved.
  await joined.quit();
  const asked = await control.requests({ peer: "drive", name: "disk/fileauth" }); // a slow window reads the rights once more
  // An empty setting marks a request that only reads the rights, so the rest are the saves, and
  // the last one must carry the new choice.
  const saves = asked.filter(({ sent }) => (sent as { readonly setting: string }).setting !== "");
  expect(saves.at(-1)).toMatchObject({ answer: "0", sent: { setting: expect.stringContaining('"enable_corp_internal":false') } });

  // From here on the drive server answers with status 503, so the next start has to show what the
  // profile has stored.
  await control.misbehave({ peer: "drive", misdeed: { kind: "status", status: 503 } });
  const { mainWindow } = await startForTest(context, { profile, join: host });
  await mainWindow.locator("#frameSidebar").getByText("改过名的空间", { exact: true }).waitFor();
  expect(await shownNames(mainWindow)).toEqual(before);
  const { body: stored } = await invokeFrom(mainWindow, "RoomManager.getRoomListExceptTrashRoomForAuthResult", {}, true);
  // The pin and the muting have to be in the stored list too, not just in the order on view.
  expect(stored.find(({ space_id }) => space_id === id)).toMatchObject({ top_pos: 1, pos: 0, shield: true });
});

test("of what was done though its answer got lost, nobody is told that it has failed", async (context) => {
  const { mainWindow: page, control } = await startForTest(context);
  const { vid } = await control.halyx();
  const { corpId } = (await invokeFrom(page, "loginAccount.getCorpInfo")).body;
  const spaceId = await control.addSpace(vid, "旧名");
  await page.locator(".nb_leftbar_list").getByText("旧名", { exact: true }).waitFor();
  await control.misbehave({ peer: "drive", misdeed: { kind: "lost" } });
  // The calls run one after another, each meeting the lost answer by itself.
  const replies = [
    await invokeFrom(page, "RoomManager.renameRoom", corpId, spaceId, "新名"),
    await invokeFrom(page, "RoomManager.stickRoomByRoomId", spaceId, true),
    await invokeFrom(page, "FileOperator.createDirectory", "夹", corpId, spaceId, spaceId),
  ];
  // Neither success nor failure would be true here: the program can't know whether the server has
  // acted.
  expect(replies.map(({ head }) => head.ret)).toEqual(Array(3).fill(ErrorCode.OutcomeUnknown));
  await control.behave();
  // The server did carry out the renaming, so a report of failure would have been wrong.
  expect((await control.spacesOf(vid)).map(({ name }) => name)).toContain("新名");
});
