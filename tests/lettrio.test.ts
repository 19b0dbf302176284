/*
 * Fills a member's own space with 24 files and walks through the list window with keyboard,
 * filter, search and pinned entries. The steps build on each other: the table filter set early is
 * still on when the search is left, and the three tables it shows are the ones pinned and dragged
 * afterwards. Files are made through the main window's page or the control, while the checks read
 * the list window, mostly by polling because changes arrive later.
 */
import { expect, test } from "vitest";
import { SpaceType } from "../src/common/wire/spaces";
import { rowOf } from "./filesOnView";
import { invokeFrom, pageNamed, startForTest } from "./nimbra";

test("a member finds their documents by kind, by name and by key", async (context) => {
  const { mainWindow: page, browser, control } = await startForTest(context);
  const { vid } = await control.halyx();
  const own = (await control.spacesOf(vid)).find(({ type }) => type === SpaceType.spaceSelf)?.id ?? "";
  const numbers = Array.from({ length: 24 }, (_one, index) => index + 1);
  for (const number of numbers) {
    // 8, 16 and 24 become tables and the other 21 documents; the filter and the pins below count
    // on just these three.
    const make = number % 8 === 0 ? "FileOperator.createExcel" : "FileOperator.createWord";
    await invokeFrom(page, make, `周报 ${number}`, "", own, own, "", 1);
  }
  await page.evaluate(() => (globalThis as any).desktop.getGlobal("mainProcessModule").LettrioWindowController.openMainWindow());
  const window = await pageNamed(browser, "lettrio.html");
  const names = async () => {
    const all = await window.locator("[data-name]").allTextContents();
    // Sorted as text, "周报 16" comes before "周报 8"; the order on screen plays no part in these
    // checks.
    return all.filter((name) => name.startsWith("周报")).sort(); // all made within a second; others come with the sample
  };

  // What stays above the rows covers none that the keyboard goes to.
  await rowOf(window, "周报 24").click();
  await window.keyboard.press("End");
  await rowOf(window, "周报 1").waitFor();
  await window.keyboard.press("Home");
  const chosen = window.locator("[role=row][aria-selected=true]");
  const titles = window.locator(".lettrio_filters");
  const [row, above] = [await chosen.boundingBox(), await titles.boundingBox()];
  expect(row?.y).toBeGreaterThanOrEqual((above?.y ?? 0) + (above?.height ?? 0));

  await window.getByRole("button", { name: "名称" }).click();
  await window.getByRole("menuitemradio", { name: "仅表格" }).click();
  await expect.poll(names).toEqual(["周报 16", "周报 24", "周报 8"]);

  const box = window.getByRole("combobox", { name: "搜索" });
  await box.fill("报 1");
  await window.getByRole("option", { name: "查看全部" }).waitFor();
  await box.press("Enter");
  // Eleven names hold "报 1": number 1 and 10 to 19. Only 16 of them is a table, so the search
  // reaches past the filter, which Escape brings back.
  await expect.poll(async () => (await names()).length).toBe(11);
  await box.press("Escape");
  await expect.poll(names).toEqual(["周报 16", "周报 24", "周报 8"]);

  const pins = window.locator(".lettrio_pins li");
  const pinned = async () => (await pins.allTextContents()).map((name) => name.trim());
  for (const [at, name] of ["周报 8", "周报 16", "周报 24"].entries()) {
    await rowOf(window, name).click({ button: "right" });
    await window.getByText("添加到快速访问").click();
    await expect.poll(() => pins.count()).toBe(at + 1);
  }
  // Measured once for both drags. That holds because the first one is let go outside the list and
  // the old order returns, so 周报 24 is last again when the second begins.
  const [first, last] = [await pins.first().boundingBox(), await pins.last().boundingBox()];
  const drag = async () => {
    await window.mouse.move((last?.x ?? 0) + 60, (last?.y ?? 0) + 16);
    await window.mouse.down();
    await window.mouse.move((first?.x ?? 0) + 60, (first?.y ?? 0) + 16, { steps: 9 });
    await expect.poll(pinned).toEqual(["周报 24", "周报 8", "周报 16"]);
  };
  await drag();
  await window.mouse.move(400, 600, { steps: 4 });
  await window.mouse.up(); // beside them it changes nothing
  await expect.poll(pinned).toEqual(["周报 8", "周报 16", "周报 24"]);
  await drag();
  await window.mouse.up();
  await window.reload();
  await expect.poll(pinned).toEqual(["周报 24", "周报 8", "周报 16"]);

  await control.addFile(vid, own, "不是文档.txt");
  await control.addFile(vid, own, "资料", { kind: 1 });
  await window.getByRole("button", { name: "添加到快速访问" }).click();
  const picker = window.getByRole("dialog");
  await picker.getByRole("option").first().dblclick();
  await picker.getByText("资料").click();
  // count() does not wait, so this must follow the click on 资料, which proves that the entries are
  // there.
  expect(await picker.getByText("不是文档").count()).toBe(0);
  await picker.getByRole("button", { name: "添加", exact: true }).click();
  await expect.poll(pinned).toContain("资料");

  // What is made elsewhere stands on top at once.
  await invokeFrom(page, "FileOperator.createExcel", "刚建的", "", own, own, "", 1);
  await expect.poll(() => window.locator("[data-name]").first().textContent()).toBe("刚建的");
});
