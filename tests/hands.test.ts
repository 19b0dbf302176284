/*
 * Plays clicks, keys, drags and drops with the timing of a hand, and checks that each acts on what
 * the member meant. Several tests make the drive hold or delay its answer to changes through
 * control.misbehave, so that input arrives while the list is still out of date. The expected names
 * are mostly read from the list itself beforehand, because the checks depend on neighbours and
 * order. Where something must not happen, the test first gives it time to happen.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { SpaceType, Vldiskfilecomm_AuthType } from "../src/common/wire/spaces";
import { boxOf, dropFiles, rowOf } from "./filesOnView";
import { startForTest } from "./nimbra";

// What hands do to a list while the server takes its time, and the other way round.

const namesIn = (page: Page) => page.locator("[role=row] [data-name]").allTextContents();
const chosenIn = (page: Page) => page.locator("[aria-selected=true] [data-name]").allTextContents();
/**
 * It is there only while something is being named, so its disappearance shows that the naming has
 * ended on the page.
 */
const nameBox = (page: Page) => page.locator(".fileListItemInput");
/** As long as a finger takes. */
const byHand = { delay: 60 };

/**
 * Spread into misbehave, this aims the misdeed at one request of the drive, the one that the tests
 * below hold up or slow down.
 */
const changes = { peer: "drive", name: "disk/newfilemgr" } as const;

test("a double click makes one new folder, and who goes on meanwhile is not called back to it", async (context) => {
  const { mainWindow: page, control } = await startForTest(context);
  await rowOf(page, "合同").waitFor();
  const { vid } = await control.halyx();
  const own = (await control.spacesOf(vid)).find(({ type }) => type === SpaceType.spaceSelf);
  const folders = async () =>
    (await control.filesOf(vid, own?.id ?? "")).filter(({ kind }) => kind === 1).map(({ name }) => name);
  const before = await folders();
  // Held until control.behave below: the folder is named and another row is chosen while the
  // server has not answered yet.
  await control.misbehave({ ...changes, misdeed: { kind: "hold" } });
  await page.getByRole("button", { name: "新建", exact: true }).click(byHand);
  await page.getByRole("menuitem", { name: "新建文件夹" }).dblclick(byHand);
  await nameBox(page).fill("甲");
  await page.keyboard.press("Enter");
  await nameBox(page).waitFor({ state: "detached" });
  await rowOf(page, "合同").click(byHand);
  expect(await chosenIn(page)).toEqual(["合同"]);
  await control.behave();
  // A missing name would give -1 and the top place 0, so anything above 0 means that the folder is
  // listed below the first entry.
  await expect.poll(async () => (await namesIn(page)).indexOf("甲")).toBeGreaterThan(0);
  expect(await chosenIn(page)).toEqual(["合同"]);
  // The whole list is compared, so a second folder from the second click would show up as one name
  // too many.
  expect((await folders()).toSorted()).toEqual([...before, "甲"].toSorted());
});

test("a double click opens what was seen at its first click, though a new name puts another folder there", async (context) => {
  const { mainWindow: page, control } = await startForTest(context);
  await rowOf(page, "合同").waitFor();
  // The new name is confirmed about 100 ms after it is sent. The presses below last 150 ms with
  // pauses of 150 ms, so the second starts some 300 ms after the first, when the list may have
  // been sorted anew.
  await control.misbehave({ ...changes, misdeed: { kind: "delay", delayMs: 100 } });
  const [, first = "", second = ""] = await namesIn(page); // the documents' own folder stays on top
  await rowOf(page, first).click(byHand);
  await page.keyboard.press("F2");
  await nameBox(page).fill("最后");
  // The place is measured before the list changes. The mouse then stays at that point, whereas a
  // click on a locator would follow the row to its new place.
  const { x, y } = await boxOf(rowOf(page, second));
  await page.mouse.move(x + 70, y + 20);
  // The count marks the second press as part of a double click, which separate presses would not
  // tell by themselves.
  for (const clickCount of [1, 2]) {
    await page.mouse.down({ clickCount });
    await new Promise((resolve) => setTimeout(resolve, 150));
    await page.mouse.up({ clickCount });
    await new Promise((resolve) => setTimeout(resolve, 150));
  }
  await expect.poll(() => page.locator("#spaceHeader h1").textContent()).toBe(second);
});

test("chosen files go into a folder that is chosen with them, and a drop that may not go up is answered", async (context) => {
  const { mainWindow: page, control, profile } = await startForTest(context);
  await rowOf(page, "合同").waitFor();
  const names = await namesIn(page);
  const files = names.filter((name) => name.endsWith(".docx")).slice(0, 2) as [string, string];
  await rowOf(page, "合同").click(byHand);
  for (const file of files) await rowOf(page, file).click({ ...byHand, modifiers: ["Control"] });
  // The folder is chosen too and so is carried along with the files, onto itself. It must stay
  // where it is while the files go in.
  await rowOf(page, files[0]).locator("[data-name]").dragTo(rowOf(page, "合同"));
  await expect.poll(async () => (await namesIn(page)).filter((name) => files.includes(name))).toEqual([]);
  expect(await rowOf(page, "合同").count()).toBe(1);
  await rowOf(page, "合同").dblclick(byHand);
  for (const file of files) await rowOf(page, file).waitFor();

  const { vid } = await control.halyx();
  // Any member but the one signed in here will do, for the space has to belong to someone else.
  const [colleague] = (await control.members()).filter((member) => member.vid !== vid);
  const spaceId = await control.addSpace(colleague?.vid ?? "", "只读");
  await control.addFile(colleague?.vid ?? "", spaceId, "公告.txt");
  await control.shareSpace(colleague?.vid ?? "", spaceId, vid, Vldiskfilecomm_AuthType.kDownload);
  await page.locator(".nb_leftbar_list").getByText("只读", { exact: true }).click();
  await rowOf(page, "公告.txt").waitFor();
  const path = join(profile, "新.txt");
  await writeFile(path, "新");
  await dropFiles(page, [path]);
  await page.getByText("空间管理员已限制你不可上传文件").waitFor();
});

test("keys mean the file with the ring: after a new name, and after a deletion the next one; not one that nobody sees", async (context) => {
  const { mainWindow: page } = await startForTest(context);
  await rowOf(page, "合同").waitFor();
  const files = (await namesIn(page)).filter((name) => name.endsWith(".docx"));
  const question = page.getByRole("alertdialog");
  await rowOf(page, files[0] ?? "").click(byHand);
  await page.keyboard.press("F2");
  await nameBox(page).fill("0 新名.docx");
  await page.keyboard.press("Enter");
  await expect.poll(() => chosenIn(page)).toEqual([]);
  // The folders' names have no dot, so the first name with one is the first file. The leading 0 is
  // meant to bring the renamed file there.
  await expect.poll(async () => (await namesIn(page)).find((name) => name.includes("."))).toBe("0 新名.docx"); // in its new place

  await page.keyboard.press("Delete");
  await question.getByText("确认删除“0 新名.docx”？").waitFor();
  // Taken before the deletion, while the file is still listed: the name right after it is the one
  // that the ring must move to.
  const names = await namesIn(page);
  await page.keyboard.press("Enter");
  await expect.poll(() => namesIn(page)).not.toContain("0 新名.docx");
  await page.keyboard.press("F2");
  // F2 opens the box on the file with the ring, so its value tells which file that is. With 0
  // 新名.docx at place 3, it has to be the name at place 4.
  await expect.poll(() => nameBox(page).inputValue()).toBe(names[names.indexOf("0 新名.docx") + 1]);
  await page.keyboard.press("Escape");

  await page.locator("#spaceToolbar").click({ ...byHand, position: { x: 300, y: 10 } });
  expect(await chosenIn(page)).toEqual([]);
  await page.keyboard.press("Delete");
  // Nothing can be awaited when nothing should come. Without this pause the count could be 0 just
  // because the question was not drawn yet.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(await question.count()).toBe(0);
});

test("keys that follow the name of a new folder mean that folder, however long the server takes", async (context) => {
  const { mainWindow: page, control } = await startForTest(context);
  await rowOf(page, "合同").click(byHand);
  await control.misbehave({ ...changes, misdeed: { kind: "delay", delayMs: 500 } });
  await page.keyboard.press("Control+Shift+N");
  await nameBox(page).fill("甲");
  // Each key is held for 60 ms, so both are through after little more than 120 ms, well before the
  // delayed answer at 500 ms. Delete therefore meets a folder that the server has not confirmed
  // yet.
  for (const key of ["Enter", "Delete"]) await page.keyboard.press(key, byHand);
  await page.getByRole("alertdialog").getByText("确认删除“甲”？").waitFor();
  await page.keyboard.press("Escape");
  expect(await namesIn(page)).toEqual(expect.arrayContaining(["合同", "甲"]));
});

test("the menu beside the files pastes what another program has copied", async (context) => {
  const { mainWindow: page, profile } = await startForTest(context);
  await rowOf(page, "合同").waitFor();
  const path = join(profile, "外来.txt");
  await writeFile(path, "从别处复制");
  // The path goes to the clipboard through the main process, without any copy command of the file
  // list, as if it came from elsewhere.
  await page.evaluate(
    (copied) => (globalThis as any).desktop.getGlobal("mainProcessModule").windowsPlatformApi.copyFileListToClipBoard([copied]),
    path,
  );
  await rowOf(page, "合同").dblclick(byHand);
  await page.locator("#spaceHeader h1").getByText("合同").waitFor();
  const { x, y, width, height } = await boxOf(page.locator(".files_content"));
  // The point lies 20 pixels above the lower edge, beneath the few rows of this folder, so the
  // menu is that of the free space and not of a file.
  await page.mouse.click(x + width / 2, y + height - 20, { button: "right" });
  await page.getByRole("menuitem", { name: "粘贴" }).click();
  await rowOf(page, "外来.txt").waitFor();
});

test("the latest failure stands on top, and files that are let go over its card go up", async (context) => {
  const { mainWindow: page, profile } = await startForTest(context);
  await rowOf(page, "合同").waitFor();
  const cards = page.locator(".nb_operationCard_task");
  // In the second round the first card must name 二, although 一 has failed before it; a list that
  // grows downwards would not pass.
  for (const name of ["一", "二"]) {
    await dropFiles(page, [join(profile, name)]); // there is no such file
    await cards.first().getByText(name, { exact: true }).waitFor();
  }
  const path = join(profile, "新.txt");
  await writeFile(path, "新");
  // The drop is aimed at the card that covers part of the list, and the file must go up all the
  // same.
  await dropFiles(page, [path], ".nb_operationCard");
  await rowOf(page, "新.txt").waitFor();

  // A picture of a web page comes without a path.
  await page.evaluate(`(() => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(["x"], "图.png"));
    document.querySelector(".files_content").dispatchEvent(new DragEvent("drop", { bubbles: true, cancelable: true, dataTransfer }));
  })()`);
  await page.getByText("有文件不在本机磁盘上").waitFor();
});
