import { afterAll, beforeAll, expect, test } from "vitest";
import { openGallery, type OpenGallery } from "../scripts/openGallery.mjs";

// What only a browser shows: places, the way of the keyboard, and which click belongs to whom.

let gallery: OpenGallery;
beforeAll(async () => void (gallery = await openGallery()));
afterAll(async () => {
  await gallery?.close();
  expect(gallery?.failures).toEqual([]);
});

const focused = async (): Promise<string | undefined> => (await gallery.page.locator(":focus").textContent())?.trim();

async function press(...keys: readonly string[]): Promise<string | undefined> {
  for (const key of keys) await gallery.page.keyboard.press(key);
  return focused();
}

test("a context menu outlives the click that opens it, moves with the next one, and goes with a click elsewhere", async () => {
  const { page, show } = gallery;
  await show("page");
  const menu = page.locator("#vlContext");
  const at = async (x: number, y: number): Promise<void> => {
    await page.mouse.move(x, y);
    await page.mouse.down({ button: "right" });
    expect(await menu.boundingBox()).toMatchObject({ x, y });
    await page.mouse.up({ button: "right" });
    expect(await menu.count()).toBe(1);
  };
  await at(400, 200);
  await at(300, 460);
  await page.mouse.click(300, 100);
  await expect.poll(() => menu.count()).toBe(0);

  await page.setViewportSize({ width: 500, height: 200 });
  await page.mouse.click(300, 150, { button: "right" });
  expect(await menu.boundingBox()).toMatchObject({ y: 10, height: 180 });
  await page.setViewportSize({ width: 1080, height: 720 });
});

test("the keyboard goes through a menu and its child, into the question that it asks, and back to where it was", async () => {
  const { page, show } = gallery;
  await show("page");
  const row = page.locator("[tabindex='0']").nth(2);
  await row.click({ button: "right" });

  expect(await press("End", "ArrowUp", "ArrowUp")).toBe("上传");
  expect(await press("ArrowRight", "ArrowDown")).toBe("文件夹");
  expect(await press("ArrowLeft")).toBe("上传");
  expect(await press("End", "Enter")).toBe("确定");
  expect(await press("Tab", "Tab", "Tab")).toBe("确定"); // round and round
  expect(await press("Shift+Tab")).toBe("取消");
  await press("Enter");
  await expect.poll(() => page.locator(".nb_note").textContent()).toBe("cancel");
  expect(await row.and(page.locator(":focus")).count()).toBe(1);
});

test("a menu that opens by key below a resting pointer begins with its first entry, and follows the pointer once that moves", async () => {
  const { page, show } = gallery;
  await show("page");
  const row = page.locator("[tabindex='0']").nth(2);
  const openMenu = async (): Promise<readonly string[]> => {
    await row.click();
    await page.keyboard.press("ContextMenu");
    const menu = page.getByRole("menu");
    await menu.waitFor();
    return menu.getByRole("menuitem").allTextContents();
  };
  const entries = await openMenu();
  const last = (await page.getByRole("menuitem").last().boundingBox()) ?? { x: 0, y: 0 };
  await page.keyboard.press("Escape");

  const rest = { x: last.x + 20, y: last.y + 10 };
  await row.focus();
  await page.mouse.move(rest.x, rest.y);
  await page.keyboard.press("ContextMenu");
  await expect.poll(focused).toBe(entries[0]?.trim());
  expect(await press("ArrowDown")).toBe(entries[1]?.trim());
  await page.mouse.move(rest.x + 2, rest.y);
  await expect.poll(focused).toBe(entries.at(-1)?.trim());
});

test("Esc closes the menu in a dialog, then the question above it, and leaves the dialog", async () => {
  const { page, show } = gallery;
  await show("dialog");
  const toggle = page.getByRole("button", { name: "权限" });
  await toggle.click();
  await expect.poll(() => page.getByRole("menuitemradio", { name: "可编辑" }).getAttribute("aria-checked")).toBe("true");
  await press("ArrowDown", "ArrowDown", "Enter");
  expect(await focused()).toBe("权限 1");

  await press("Enter", "Escape");
  expect(await focused()).toBe("权限 1");
  await page.getByRole("button", { name: "移除成员" }).click();
  await press("Escape", "Escape");
  expect(await page.getByRole("alertdialog").count()).toBe(0);
  expect(await page.getByRole("dialog").count()).toBe(1);
});

test("below a question the title bar still moves the window, and the window's buttons work", async () => {
  const { page, show } = gallery;
  await show("question");
  await page.getByRole("alertdialog").waitFor();
  const movesWindowAt = async (x: number, y: number): Promise<boolean> => {
    await page.mouse.click(x, y);
    return /app-region: drag/.test((await page.locator(".nb_mask").getAttribute("style")) ?? "");
  };
  expect([await movesWindowAt(600, 20), await movesWindowAt(600, 600)]).toEqual([true, false]);
  await page.getByRole("button", { name: "最大化" }).click({ timeout: 2_000 });
  expect(await page.getByRole("button", { name: "向下还原" }).count()).toBe(1);
});

test("a department of 10,000 members opens at once, and the keyboard goes through it", async () => {
  const { page, show } = gallery;
  await show("people");
  const rows = page.locator("[role='treeitem']");
  const tree = page.getByRole("tree");
  await tree.evaluate((element) => element.scrollTo(0, 1e6));
  await page.getByRole("treeitem", { name: "一万人" }).click();
  await expect.poll(() => tree.evaluate((element) => element.scrollHeight)).toBeGreaterThan(400_000);
  expect(await rows.count()).toBeLessThan(60);

  expect(await press("ArrowDown")).toContain("第 0 人");
  await tree.evaluate((element) => element.scrollTo(0, 0));
  await expect.poll(() => page.getByRole("treeitem", { name: "终端产品部" }).count()).toBe(1);
  expect(await press("ArrowDown", "ArrowDown")).toContain("第 2 人"); // from where the focus is, though it has left the view
  await press("Space");
  await expect.poll(() => page.locator(":focus [role='checkbox']").getAttribute("aria-checked")).toBe("true");
});

test("a server's notice runs nothing, covers nothing but its place, and its links leave the page alone", async () => {
  const { page, show } = gallery;
  await show("notice-banner");
  await page.evaluate(() => {
    const opened: unknown[] = [];
    Object.assign(globalThis, { opened, open: (address: string) => void opened.push(address) });
  });
  const address = page.url();
  for (const link of ["h3", "#script", "#own", "#plain", "#ofPage"]) await page.locator(link).click();
  expect(await page.evaluate(() => ["opened", "isHacked"].map((name) => Reflect.get(globalThis, name)))).toEqual([
    ["https://drive.test/news?a=1&task_id=7", "https://drive.test/help"],
    undefined,
  ]);
  expect(page.url()).toBe(address);
  expect(await page.locator(".nb_serverMarkup input").count()).toBe(0);
  expect(await page.locator(".nb_serverMarkup > div").boundingBox()).toMatchObject({ y: 13, height: 72 });
});
