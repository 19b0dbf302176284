/*
 * Copies a colleague's post with real mouse and clipboard actions, pastes it as a new post, and
 * then reacts, deletes and copies a linked document. The colleague's post is written through
 * control before the boards' window opens, and the page is led to its board by the location hash.
 * The locator posts matches original and copy alike, so its count tells how far the test has come:
 * one, two after sending, one again after deleting.
 */
import { expect, onTestFinished, test } from "vitest";
import { TestDisplay } from "@/desktop/testDisplay.fixture";
import { pageNamed, startForTest } from "./nimbra";

test("a member copies a colleague's post into one of their own, reacts to it, and deletes their own", async (context) => {
  const display = await TestDisplay.start(); // only there is the browser's clipboard that of all programs
  onTestFinished(() => display.close());
  const { mainWindow, control, browser } = await startForTest(context, { display: display.name });
  const { vid } = await control.halyx();
  const board = (await control.boardsOf(vid)).find(({ name }) => name.startsWith("桌面端"));
  const boardId = board?.id ?? "";
  const colleagues = (await control.members()).filter((member) => member.vid !== vid);
  // Keeps the order of colleagues, so that the position of the first true is that of the first
  // colleague who has this board: [false, true, true] picks the second one.
  const among = await Promise.all(
    colleagues.map(async (one) => (await control.boardsOf(one.vid)).some(({ id }) => id === boardId)),
  );
  const colleague = colleagues[among.indexOf(true)]?.vid ?? "";
  // Mixes Markdown, literal tags, a line break and an emoji. The asterisks have to become bold
  // type, while the tags must stay visible as text, since the locator below searches for them.
  const items = [
    { content_type: 0, text_msg: { content: "**试产** <b>通过</b>\n第二行 " } },
    { content_type: 3, text_msg: { content: "[赞]" } },
  ] as const;
  const title = "接口说明";
  const document = { link_url: "https://a.example/", title, "hx_richmessage_bb.NEW_GYDOC_MESSAGE": { title } };
  await control.writePost(colleague, boardId, {
    messages: [
      { "hx_richmessage_bb.RICH_MESSAGE": { messages: items } },
      { contenttype: 13, "hx_richmessage_bb.LINK_MESSAGE": document },
    ],
  });

  await mainWindow.evaluate("desktop.getGlobal('mainProcessModule').ChalkraWindowController.openMainWindow()");
  const page = await pageNamed(browser, "blackboard.html");
  await page.getByRole("dialog").getByRole("button").last().click(); // the welcome
  await page.evaluate(`location.hash = "#/board/${boardId}/0/0"`);
  const posts = page.locator(".blackboard_post").filter({ hasText: "<b>通过</b>" });
  await posts.waitFor();

  // Whoever reads the last post still does so in a smaller window, where the browser scrolls by itself.
  const list = page.locator(".blackboard_post_list");
  // The distance still to scroll: a height of 1500, scrolled by 900 in a view of 600, leaves 0.
  // Values below 2 pass because scroll positions can be fractions.
  const belowView = () => list.evaluate((one) => one.scrollHeight - one.scrollTop - one.clientHeight);
  await expect.poll(belowView).toBeLessThan(2);
  await page.waitForTimeout(500);
  await page.setViewportSize({ width: 880, height: 580 });
  // A poll ends at its first success, so without this pause it could pass before the resized list
  // has moved.
  await page.waitForTimeout(500);
  await expect.poll(belowView).toBeLessThan(2);

  const box = await posts.locator(".nb_postContent").boundingBox();
  if (!box) throw new Error("the post has no place");

  // The menu's entry is pressed while the text is selected.
  await page.mouse.move(box.x + 1, box.y + 8);
  await page.mouse.down();
  // Ends near the lower edge of the content, so that the selection runs over both lines.
  await page.mouse.move(box.x + 300, box.y + box.height - 4, { steps: 5 });
  await page.mouse.up();
  await page.mouse.click(box.x + 10, box.y + 8, { button: "right" });
  await page.getByRole("menuitem", { name: "复制" }).click();
  const editor = page.locator("[contenteditable]").first();
  await editor.click();
  await page.keyboard.press("Control+V");
  await expect.poll(() => editor.textContent()).toContain("**试产** <b>通过</b>");
  await page.getByRole("button", { name: "发送" }).click();
  await expect.poll(() => posts.count()).toBe(2);
  // The copy was sent later and stands below the original.
  const own = posts.last();
  expect(await own.locator("strong").textContent()).toBe("试产");
  expect(await own.getByTitle("[赞]").count()).toBe(1);

  const first = posts.first();
  await first.hover();
  await first.getByTitle("贴表情").click();
  await page.getByRole("button", { name: "[火箭]" }).click();
  await first.locator(".nb_tag").getByText("1").waitFor();

  // The focus goes from the text to the tools: they have to stay for the click.
  await own.locator(".nb_postContent").click();
  await own.getByTitle("更多").click();
  await page.getByRole("menuitem", { name: "删除" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "删除" }).click();
  await expect.poll(() => posts.count()).toBe(1);

  await first.getByText(title).click({ button: "right" });
  await page.getByRole("menuitem", { name: "复制" }).click();
  await editor.click();
  await page.keyboard.press("Control+V");
  await page.locator(".nb_lettrioItem").getByText(title).waitFor();
  // The title alone may show in the editor; the address behind it must not turn up as text.
  expect(await editor.textContent()).not.toContain("a.example");
});
