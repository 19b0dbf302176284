import { afterAll, beforeAll, expect, test } from "vitest";
import type { Locator } from "playwright-core";
import { TestDisplay } from "../src/desktop/testDisplay.fixture";
import { rowOf } from "./filesOnView";
import { startForTest } from "./nimbra";

let display: TestDisplay;
beforeAll(async () => {
  display = await TestDisplay.start();
});
afterAll(() => display.close());

test("a member makes and names a folder, frames files, and drags them into it, also what the shell carries", async (context) => {
  const { mainWindow: page } = await startForTest(context, { display: display.name });
  const row = (name: string) => rowOf(page, name);
  const names = () => page.locator("[role=row] [data-name]").allTextContents();
  const chosen = () => page.locator("[aria-selected=true] [data-name]").allTextContents();
  const [left, top] = await page.evaluate<readonly [number, number]>("[screenX, screenY]");
  /** On the screen. */
  const pointIn = async (place: Locator, fromLeft: number): Promise<readonly [number, number]> => {
    const { x, y, height } = (await place.boundingBox()) as { x: number; y: number; height: number };
    return [left + x + fromLeft, top + y + height / 2];
  };
  const makeFolder = async (name: string) => {
    await page.getByRole("button", { name: "新建", exact: true }).click();
    await page.getByRole("menuitem", { name: "新建文件夹" }).click();
    await page.locator(".fileListItemInput").fill(name);
    await page.keyboard.press("Enter");
    await expect.poll(chosen).toEqual([name]);
  };
  await makeFolder("来源");
  await makeFolder("目标");

  await page.keyboard.press("F2");
  await page.locator(".fileListItemInput").fill("新目标");
  await page.keyboard.press("Enter");
  await row("新目标").waitFor();

  const [first, second] = (await names()).slice(8, 10) as [string, string];
  // From beside the texts, as slowly as a hand does it.
  await display.carry(await pointIn(row(first), 300), await pointIn(row(second), 340));
  await expect.poll(chosen).toEqual([first, second]);

  // Out of the window, where another program could take what is here.
  await display.carry(await pointIn(row(first), 60), [1195, 795]);
  await page.getByText("文件尚未下载到本机，请先下载").waitFor();
  await display.carry(await pointIn(row(first), 60), await pointIn(row("新目标"), 200));
  await expect.poll(() => row(first).count()).toBe(0);
  // A folder that is kept here is carried by the shell, for other programs to take as well.
  // On a busy machine the button may be up before the shell has found the folder, and nothing starts: then the member tries again.
  for (let tries = 0; tries < 4 && (await row("来源").count()) > 0; tries++) {
    await display.carry(await pointIn(row("来源"), 60), await pointIn(row("新目标"), 200));
    await row("来源")
      .waitFor({ state: "detached", timeout: 5_000 })
      .catch(() => {}); // judged below
  }
  expect(await row("来源").count()).toBe(0);

  await row("新目标").dblclick();
  await expect.poll(async () => (await names()).toSorted()).toEqual([first, second, "来源"].toSorted());
});
