/*
 * Follows one announcement through its life with two members: it is written with a mention, a
 * checkbox, a file, a picture and a table, then published, read and ticked by the colleague,
 * edited against a newer version, and at last given up. Both members have a main window on the
 * same space, while the editor is a window of its own that pageNamed finds by its page. The steps
 * build on each other, since each reopening of the editor relies on what the one before has left.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { dropFiles, rowOf } from "./filesOnView";
import { invokeFrom, pageNamed, startForTest } from "./nimbra";

/**
 * Written to disk as a picture further down. The colleague's page is later asked for a natural
 * width of 1, which an image that has not loaded would not give.
 */
const onePixel = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
const name = "试产 & 发布";
const strip = (page: Page) => page.locator(".nb_announcement");

test("an announcement with all that it can hold is published, read, opened, ticked, and never replaced unasked", async (context) => {
  const { control, mainWindow: own, browser, profile } = await startForTest(context);
  // Joins the profile of the first start; the space added through one control is then clicked in
  // both windows.
  const { mainWindow: others, control: theirs } = await startForTest(context, { join: profile });
  const [{ vid }, { vid: colleague }] = [await control.halyx(), await theirs.halyx()];
  const { name: colleagueName = "" } = (await control.members()).find((member) => member.vid === colleague) ?? {};
  const spaceId = await control.addSpace(vid, name);
  for (const page of [own, others]) await page.locator(".nb_leftbar_list").getByText(name, { exact: true }).click();

  await own.getByRole("button", { name: "写一段公告" }).click();
  const writing = await pageNamed(browser, "whiteBoard.html");
  const { keyboard } = writing;
  await writing.locator(".ProseMirror:focus").waitFor();
  // Only the first character of the name is typed, so the rest of the mention has to come from the
  // option chosen in the list.
  await keyboard.type(`请看 @${colleagueName.slice(0, 1)}`);
  await writing.getByRole("option", { name: colleagueName }).first().click();
  await keyboard.press("Enter");
  // The brackets with the space after them become a checkbox, which the colleague ticks in the
  // strip below.
  await keyboard.type("[ ] 测试记录 ");
  const [file, picture] = [join(profile, "湿热测试.txt"), join(profile, "样机.png")];
  await writeFile(file, "48 小时");
  await writeFile(picture, Buffer.from(onePixel, "base64"));
  await dropFiles(writing, [file], ".ProseMirror");
  await dropFiles(writing, [picture], ".ProseMirror");
  await writing.locator("img.nb_docEditor_picture").waitFor();
  await keyboard.press("Control+End");
  await writing.locator(".ProseMirror > :last-child").click({ button: "right" });
  await writing.getByRole("menuitem", { name: "插入样式" }).click();
  await writing.getByRole("menuitem", { name: "插入表格" }).click();
  await writing.locator(".nb_tableSize").click();
  await keyboard.type("批次");
  const publish = (page: Page) => page.getByRole("button", { name: "发布" });
  const closed = writing.waitForEvent("close");
  // Holds the publishing request back for a second, so that the click on the close button falls
  // while it is still under way. The window has to close all the same and the announcement has to
  // arrive.
  await control.misbehave({ peer: "drive", name: "disk/setwhiteboard", misdeed: { kind: "delay", delayMs: 1_000 } });
  await publish(writing).click(); // as soon as the file has gone up
  await writing.locator(".closeMinMax_close").click(); // whoever is in a hurry changes nothing
  await closed;
  await control.behave();
  expect(own.isClosed()).toBe(false);

  // The colleague is told once, finds the file, and ticks the item.
  const { items } = (await invokeFrom(others, "NotifyManager.getList", {})).body;
  // An array given to toMatchObject must match in length as well, so a second card for this space
  // would fail here.
  expect(items.filter(({ white_board_card: card }) => card?.space_id === spaceId)).toMatchObject([
    { white_board_card: { content: `请看 @${colleagueName}` } },
  ]);
  await others.getByRole("button", { name: "公告 未读" }).click();
  await strip(others).getByRole("cell", { name: "批次" }).waitFor();
  await expect
    .poll(() =>
      strip(others)
        .locator("img.nb_docEditor_picture")
        .evaluate((image) => (image as any).naturalWidth),
    )
    .toBe(1);
  await strip(others).getByText("湿热测试.txt").click();
  await expect.poll(() => rowOf(others, "湿热测试.txt").getAttribute("aria-selected")).toBe("true");
  await strip(others).getByRole("checkbox").click();
  await own.getByRole("button", { name: "公告 未读" }).click();
  await expect.poll(() => strip(own).getByRole("checkbox").isChecked()).toBe(true);

  // What a colleague has published meanwhile is replaced by nobody unasked, and what was written against it is not lost.
  await strip(own).getByRole("button", { name: "编辑" }).click();
  const again = await pageNamed(browser, "whiteBoard.html");
  await again.locator(".ProseMirror[contenteditable=true]").getByText("请看").click();
  await again.keyboard.press("End");
  await again.keyboard.type("，谢谢");
  await control.announce(colleague, spaceId, "改到下周");
  // The newer text has to have reached this member before publishing is tried, or the warning
  // about replaced content might not be due yet.
  await expect.poll(() => strip(own).innerText()).toContain("改到下周");
  await publish(again).click();
  await again.getByText("公告已有新内容，发布将替换它").waitFor();
  // Escape leaves the question without replacing anything. The window is then closed with the text
  // unpublished, and the next editor must offer it as unsaved changes.
  await again.keyboard.press("Escape");
  const gone = again.waitForEvent("close");
  await again.locator(".closeMinMax_close").click();
  await gone;
  await strip(own).getByRole("button", { name: "编辑" }).click();
  const later = await pageNamed(browser, "whiteBoard.html");
  await later.getByText("未保存的修改").waitFor();
  expect(await later.locator(".ProseMirror").innerText()).toContain("，谢谢");

  // What is given up leaves nothing in the space.
  const names = async () => (await control.filesOf(vid, spaceId)).map(({ name: title }) => title);
  const before = await names();
  await dropFiles(later, [file], ".ProseMirror");
  // The dropped file is in the space before anything is published, which is why giving up has to
  // remove it again. Waiting for the extra entry makes sure that there is something to remove.
  await expect.poll(names).toHaveLength(before.length + 1);
  await later.getByRole("button", { name: "取消" }).click();
  await later.getByRole("button", { name: "放弃", exact: true }).last().click();
  await expect.poll(names).toEqual(before);
});
