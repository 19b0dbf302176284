import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { rowOf } from "./filesOnView";
import { keptTexts, leftProcesses, newProfile, pageNamed, startForTest, type Nimbra } from "./nimbra";

/** The window of the member's first board. */
async function openBoard({ control, mainWindow, browser }: Nimbra): Promise<Page> {
  const [board] = await control.boardsOf((await control.halyx()).vid);
  await mainWindow.evaluate(() =>
    (globalThis as any).desktop.getGlobal("mainProcessModule").ChalkraWindowController.openMainWindow(),
  );
  const page = await pageNamed(browser, "blackboard.html");
  await page.waitForSelector("#blackboard_platform");
  await page.addLocatorHandler(page.getByRole("button", { name: "开始使用" }), (welcome) => welcome.click()); // the first time
  await page.evaluate((place) => void ((globalThis as any).location.hash = place), `/board/${board!.id}/0/0`);
  await page.locator(".ProseMirror").click();
  return page;
}

test("a post takes a document from the picker and a file from the clipboard, and shows with them", async (context) => {
  const nimbra = await startForTest(context);
  const { mainWindow } = nimbra;
  const page = await openBoard(nimbra);
  await page.getByRole("button", { name: "文件", exact: true }).click();
  await page.getByRole("dialog").getByText("团建报名").click();
  await page.getByRole("button", { name: "添加" }).click();
  await page.locator(".nb_lettrioItem", { hasText: "团建报名" }).waitFor();

  await rowOf(mainWindow, "50%25 off.txt").click();
  await mainWindow.keyboard.press("Control+c");
  const text = page.locator(".ProseMirror");
  await expect
    .poll(async () => {
      await text.click({ button: "right" });
      await page.getByRole("menuitem", { name: "粘贴" }).click();
      return text.textContent();
    })
    .toMatch(/https:\/\/\S+\/s\?k=\S+ /);
  await text.click();
  await page.keyboard.press("Enter");
  await expect.poll(() => text.textContent()).toBe("");
  const post = page.locator(".blackboard_post").last();
  await post.getByText("团建报名").waitFor();
  await post.getByText("50%25 off.txt").waitFor();

  await post.hover();
  await post.getByRole("button", { name: "更多" }).click();
  await page.getByRole("menuitem", { name: "编辑" }).click();
  await page.getByRole("button", { name: "取消编辑" }).waitFor();
  await page.keyboard.type("and more");
  await page.keyboard.press("Enter");
  await post.getByText("and more").waitFor();
  await post.getByText("(已修改)").waitFor();
  await post.getByText("团建报名").waitFor();
});

test("what was being written stands there again after everything was killed", async (context) => {
  const profile = await newProfile();
  const first = await startForTest(context, { profile });
  const page = await openBoard(first);
  await page.keyboard.type("half a thought");
  await expect.poll(() => keptTexts(page)).toContain("half a thought");
  first.shell.kill("SIGKILL");
  for (const pid of await leftProcesses(profile)) process.kill(pid, "SIGKILL");

  const second = await startForTest(context, { profile });
  const again = await openBoard(second);
  await expect.poll(() => again.locator(".ProseMirror").textContent()).toBe("half a thought");
});
