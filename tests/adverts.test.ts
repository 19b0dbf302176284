/*
 * Checks what markup from the server may do inside the application: its links are clicked in a
 * pop-up and again in the message centre, and what leaves the application is read from the record
 * that catchOpenedFiles keeps. Pop-ups are added through control and show after a reload of the
 * main window, so each addPopUp is followed by one. The later steps leave a notice by keyboard and
 * follow a banner.
 */
import { rm } from "node:fs/promises";
import type { Locator } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { samplePopUps } from "../standins/company/samplePopUps";
import { catchOpenedFiles } from "./filesOnView";
import { newProfile, pageNamed, startForTest } from "./nimbra";

async function clickAll(hostile: Locator): Promise<void> {
  // The address that looks like the company's own comes last, and goes out as it is.
  for (const link of ["脚本", "文件", "页面", "地址", "奖品", "管理"]) await hostile.getByText(link).click();
}

test("notices and messages lead where they say and nowhere else, and a notice stays away once it was left", async (context) => {
  const profile = await newProfile();
  onTestFinished(() => rm(profile, { recursive: true, force: true }));
  // The catch is laid in the profile before the application is started with it.
  const opened = await catchOpenedFiles(profile);
  const { mainWindow, control, browser } = await startForTest(context, { profile });
  const notice = mainWindow.getByRole("dialog");

  await control.addPopUp("hostile");
  await mainWindow.reload();
  await clickAll(notice);
  // Six links were clicked and one line is expected, so an address let out by any of the other
  // five would fail the comparison.
  await expect.poll(opened).toBe("http://away.test/disk/mngpage\n");
  await mainWindow.keyboard.press("Escape");
  await notice.waitFor({ state: "detached" });

  const { vid } = await control.halyx();
  const message = samplePopUps.hostile.content[0]?.replace(/<style>.*<\/style>/, ""); // there it would only hide itself
  await control.addMessage(vid, { type: 14, message });
  await mainWindow.getByRole("button", { name: "更多" }).click();
  await mainWindow.getByRole("menuitem", { name: "消息中心" }).click();
  const messages = await pageNamed(browser, "notifyCenter.html");
  await clickAll(messages.locator(".nb_serverMarkup", { hasText: "奖品" }));
  // The record grows and is not emptied between the rounds, so the second one must add the same
  // single line.
  await expect.poll(opened).toBe("http://away.test/disk/mngpage\n".repeat(2));
  for (const page of [mainWindow, messages]) expect(await page.evaluate("window.isHacked")).toBeUndefined();
  const pages = browser.contexts().flatMap((one) => one.pages().map((page) => page.url()));
  expect(pages.filter((page) => /errorTips|away|passwd/.test(page))).toEqual([]);
  await messages.close();

  await mainWindow.getByRole("button", { name: "最近浏览" }).click();
  await control.addPopUp("news");
  await mainWindow.reload();
  await notice.getByText("共享空间可以邀请客户了").waitFor();
  await mainWindow.keyboard.press("Tab");
  // Other reports can name closeAd too; a body that also holds onlyReport does not count as the
  // closing.
  const isClosing = (body: string | null): boolean => body !== null && body.includes("closeAd") && !body.includes("onlyReport");
  const told = mainWindow.waitForEvent("requestfinished", (request) => isClosing(request.postData()));
  await mainWindow.keyboard.press("Enter");
  await notice.waitFor({ state: "detached" });
  await told; // also though its link has led elsewhere at once
  await mainWindow.locator("#personalSpace[aria-current]").waitFor();

  await control.addPopUp("banner");
  await mainWindow.reload();
  await mainWindow.getByText("手机也能扫描归档了").waitFor();
  // The banner's text is on the page by now, so a count of zero means that it came without a
  // dialog.
  expect(await notice.count()).toBe(0);
  await mainWindow.getByText("了解更多").click();
  await mainWindow.getByText("已发送到手机").waitFor();
});
