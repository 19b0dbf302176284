import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { SpaceType } from "../src/common/wire/spaces";
import { rowOf } from "./filesOnView";
import { startForTest } from "./nimbra";

// What hands do to a list while the server takes its time, and the other way round.

const namesIn = (page: Page) => page.locator("[role=row] [data-name]").allTextContents();
const chosenIn = (page: Page) => page.locator("[aria-selected=true] [data-name]").allTextContents();
const nameBox = (page: Page) => page.locator(".fileListItemInput");
/** As long as a finger takes. */
const byHand = { delay: 60 };

const slowChanges = (delayMs: number) =>
  ({ peer: "drive", name: "disk/newfilemgr", misdeed: { kind: "delay", delayMs } }) as const;

test("a double click makes one new folder, and who goes on meanwhile is not called back to it", async (context) => {
  const { mainWindow: page, control } = await startForTest(context);
  await rowOf(page, "合同").waitFor();
  const { vid } = await control.halyx();
  const own = (await control.spacesOf(vid)).find(({ type }) => type === SpaceType.spaceSelf);
  const folders = async () =>
    (await control.filesOf(vid, own?.id ?? "")).filter(({ kind }) => kind === 1).map(({ name }) => name);
  const before = await folders();
  await control.misbehave(slowChanges(700));
  await page.getByRole("button", { name: "新建文件夹" }).dblclick(byHand);
  await nameBox(page).fill("甲");
  await page.keyboard.press("Enter");
  await nameBox(page).waitFor({ state: "detached", timeout: 500 });
  await rowOf(page, "合同").click(byHand);
  expect(await chosenIn(page)).toEqual(["合同"]);
  await expect.poll(async () => (await namesIn(page)).indexOf("甲")).toBeGreaterThan(0);
  expect(await chosenIn(page)).toEqual(["合同"]);
  expect((await folders()).toSorted()).toEqual([...before, "甲"].toSorted());
});

test("a double click opens what was seen at its first click, though a new name puts another folder there", async (context) => {
  const { mainWindow: page, control } = await startForTest(context);
  await rowOf(page, "合同").waitFor();
  await control.misbehave(slowChanges(100));
  const [, first = "", second = ""] = await namesIn(page); // the documents' own folder stays on top
  await rowOf(page, first).click(byHand);
  await page.keyboard.press("F2");
  await nameBox(page).fill("最后");
  const { x = 0, y = 0 } = (await rowOf(page, second).boundingBox()) ?? {};
  await page.mouse.move(x + 70, y + 20);
  for (const clickCount of [1, 2]) {
    await page.mouse.down({ clickCount });
    await new Promise((resolve) => setTimeout(resolve, 150));
    await page.mouse.up({ clickCount });
    await new Promise((resolve) => setTimeout(resolve, 150));
  }
  await expect.poll(() => page.locator("#spaceHeader h1").textContent()).toBe(second);
});
