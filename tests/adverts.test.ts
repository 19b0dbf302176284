import { rm } from "node:fs/promises";
import { expect, onTestFinished, test } from "vitest";
import { catchOpenedFiles } from "./filesOnView";
import { newProfile, startForTest } from "./nimbra";

test("a notice of the maker's leads where it says and nowhere else, by keys alone, and stays away once it was left", async (context) => {
  const profile = await newProfile();
  onTestFinished(() => rm(profile, { recursive: true, force: true }));
  const opened = await catchOpenedFiles(profile);
  const { mainWindow, control, browser } = await startForTest(context, { profile });
  const notice = mainWindow.getByRole("dialog");

  await control.addPopUp("hostile");
  await mainWindow.reload();
  for (const link of ["脚本", "文件", "页面", "地址", "奖品", "管理"]) await notice.getByText(link).click();
  // The address that looks like the company's own comes last, and goes out as it is.
  await expect.poll(opened).toBe("http://away.test/disk/mngpage\n");
  expect(await mainWindow.evaluate("window.isHacked")).toBeUndefined();
  const pages = browser.contexts().flatMap((one) => one.pages().map((page) => page.url()));
  expect(pages.filter((page) => /errorTips|away|passwd/.test(page))).toEqual([]);
  await mainWindow.keyboard.press("Escape");
  await notice.waitFor({ state: "detached" });

  await mainWindow.getByRole("button", { name: "最近浏览" }).click();
  await control.addPopUp("news");
  await mainWindow.reload();
  await notice.getByText("共享空间可以邀请客户了").waitFor();
  await mainWindow.keyboard.press("Tab");
  await mainWindow.keyboard.press("Enter");
  await notice.waitFor({ state: "detached" });
  await mainWindow.locator("#personalSpace[aria-current]").waitFor();

  await control.addPopUp("banner");
  await mainWindow.reload();
  await mainWindow.getByText("手机也能扫描归档了").waitFor();
  expect(await notice.count()).toBe(0);
  await mainWindow.getByText("了解更多").click();
  await mainWindow.getByText("已发送到手机").waitFor();
});
