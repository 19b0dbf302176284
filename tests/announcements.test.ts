import { expect, test } from "vitest";
import { pageNamed, startForTest } from "./nimbra";

test("an announcement is written at one member's and read at another's", async (context) => {
  const { control, mainWindow: own, browser, profile } = await startForTest(context);
  const { mainWindow: others } = await startForTest(context, { join: profile });
  const name = "试产 & 发布";
  await control.addSpace((await control.halyx()).vid, name);
  for (const page of [own, others]) await page.locator(".nb_leftbar_list").getByText(name, { exact: true }).click();
  await own.getByRole("button", { name: "写一段公告" }).click();
  const writing = await pageNamed(browser, "whiteBoard.html");
  await writing.locator(".ProseMirror[contenteditable=true]").click();
  await writing.keyboard.type("周五前交");
  const closed = writing.waitForEvent("close");
  await writing.getByRole("button", { name: "发布" }).click();
  await closed;
  await others.getByRole("button", { name: "公告 未读" }).click();
  await expect.poll(() => others.locator(".nb_announcement").innerText()).toContain("周五前交");
});
