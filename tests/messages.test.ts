import { rm } from "node:fs/promises";
import type { Browser, Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { catchOpenedFiles, rowOf } from "./filesOnView";
import { invokeFrom, newProfile, pageNamed, startForTest } from "./nimbra";

const redPoint = (page: Page) => page.locator(".nb_leftbar_more > .nb_badge");

/** Markup in a message may hold lists, too. */
const newest = (messages: Page) => messages.locator(".nb_notifyCenter_list > ol > li").last();

/** As the member does it, from the menu of the left bar. */
async function openMessages(mainWindow: Page, browser: Browser): Promise<Page> {
  await mainWindow.locator(".nb_leftbar_more").getByRole("button", { name: "更多" }).click();
  await mainWindow.getByRole("menuitem", { name: "消息中心" }).click();
  return pageNamed(browser, "notifyCenter.html");
}

test("a member who asks for a file gets it from its owner's messages, and of two who answer the second sees the first", async (context) => {
  const profile = await newProfile();
  onTestFinished(() => rm(profile, { recursive: true, force: true }));
  const openedFiles = await catchOpenedFiles(profile);
  const { control, mainWindow: own, browser: ownBrowser } = await startForTest(context, { profile });
  const { control: theirs, mainWindow: others, browser: theirBrowser } = await startForTest(context, { join: profile });
  const [{ vid }, { vid: colleague }] = await Promise.all([control.halyx(), theirs.halyx()]);
  // Someone other than the two who have a program running, so that both of these can receive the
  // request.
  const third = (await control.members()).find((member) => member.vid !== vid && member.vid !== colleague)?.vid ?? "";
  const spaceId = await control.addSpace(vid, "报价");
  const fileId = await control.putFile(vid, spaceId, "成本.txt", Buffer.from("42"));
  const { share_auth: access } = (await invokeFrom(own, "FileAuthManager.getFileAuthSetting", { id: fileId, isNormalFile: true }))
    .body;
  const closed = { ...access, father_auth_info: { inherit: false, co_auth_list: { items: [] } } };
  // Sends back the modification time that came with the settings just read.
  const change = { id: fileId, isNormalFile: true, setting: JSON.stringify(closed), lastMtime: access?.mtime ?? 0 };
  expect((await invokeFrom(own, "FileAuthManager.setFileAuth", change)).head.ret).toBe(0);

  const earlier = await openMessages(own, ownBrowser);
  // Opening the messages clears the badge, so when it appears again below, the new request must be
  // the cause.
  await expect.poll(() => redPoint(own).count()).toBe(0);
  // The wait for the close event is set up before the click; set up afterwards, it could miss a
  // window that closes at once.
  await Promise.all([earlier.waitForEvent("close"), earlier.getByRole("button", { name: "关闭" }).click()]);

  await control.askForFile(colleague, fileId);
  await redPoint(own).waitFor();
  const messages = await openMessages(own, ownBrowser);
  const asked = newest(messages);
  await asked.getByRole("combobox").click();
  // The level is chosen before agreeing, and the answer names it. The later request is granted
  // without a choice and ends as 仅预览.
  await messages.getByRole("option", { name: "可下载" }).click();
  await asked.getByRole("button", { name: "同意" }).click();
  await asked.getByText("已同意，可下载").waitFor();

  const theirMessages = await openMessages(others, theirBrowser);
  await theirMessages.getByRole("button", { name: "你的访问申请已通过" }).click();
  await rowOf(others, "成本.txt").dblclick();
  await expect.poll(openedFiles).toMatch(/成本\.txt\n$/);

  await control.askForFile(third, await control.addFile(vid, spaceId, "公开.txt"));
  const theirCopy = newest(theirMessages);
  await theirCopy.getByText("公开.txt").waitFor();
  await control.breakNotices("silence"); // nothing tells the colleague in time
  await newest(messages).getByRole("button", { name: "同意" }).click();
  await newest(messages).getByText("已同意，仅预览").waitFor();
  // The colleague's copy still offers the buttons. Refusing now must show the owner's earlier
  // consent, with no error message.
  await theirCopy.getByRole("button", { name: "拒绝" }).click();
  await theirCopy.getByText("已同意，仅预览").waitFor();
  expect(await theirMessages.getByText("操作失败").count()).toBe(0);
});
