/*
 * Lets two members work in the boards' window at the same time, each action of one being awaited
 * on the page of the other. The second start joins the profile of the first, and openBoards brings
 * both to the blackboard page with the welcome dismissed. From there entry picks something in the
 * left bar and write sends a text from the editor of a given place. The first test takes a board
 * from its making to the archive; the second covers pictures, a bot's command and a shared task
 * list.
 */
import { fileURLToPath } from "node:url";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { dialogChannels } from "@/common/contract/systemDialog";
import { boardPath } from "@/common/wire/boards";
import { pageNamed, startForTest, type Nimbra } from "./nimbra";

/**
 * Resolved from this module's own address, so the path holds whatever directory the tests are run
 * from.
 */
const picture = fileURLToPath(new URL("../src/renderer/static/emoji/0.png", import.meta.url));

async function openBoards({ mainWindow, browser }: Nimbra): Promise<Page> {
  // Passed as a string, the expression is evaluated in the page, where desktop is a global that
  // this module has no type for.
  await mainWindow.evaluate("desktop.getGlobal('mainProcessModule').ChalkraWindowController.openMainWindow()");
  const page = await pageNamed(browser, "blackboard.html");
  await page.getByRole("dialog").getByRole("button").last().click(); // the welcome
  return page;
}

const entry = (page: Page, name: string) => page.locator(".nb_leftbar").getByRole("button", { name });

/**
 * The place tells apart editors that can be open together, such as .board_footer and .post_detail.
 * Enter sends the text, so one with a line break in it would go out in pieces.
 */
async function write(page: Page, place: string, text: string): Promise<void> {
  await page.locator(`${place} [contenteditable=true]`).first().click();
  await page.keyboard.type(text);
  await page.keyboard.press("Enter");
}

test("two members discuss in a board of their own, from its making until it is archived", async (context) => {
  const first = await startForTest(context);
  const second = await startForTest(context, { join: first.profile });
  const { vid: colleague } = await second.control.halyx();
  // The colleague is set as the pick in advance; the step that adds members further down chooses
  // nobody itself.
  await first.control.changeHalyx({ picks: { people: [colleague] } });
  const [own, theirs] = await Promise.all([openBoards(first), openBoards(second)]);

  await entry(own, "创建dez").click();
  await own.getByRole("button", { name: "项目类" }).click();
  await own.keyboard.type("Zürich 搬家");
  await own.keyboard.press("Enter");
  await own.getByRole("button", { name: "没有合适的，继续创建" }).click();
  await own.getByRole("button", { name: "完成" }).click();
  await write(own, ".board_footer", "谁来订车？");
  await own.locator(".board_header").getByTitle("更多").click();
  await own.getByRole("menuitem", { name: "添加成员" }).click();

  // The click waits for the entry to appear, and so also checks that the new board reaches the
  // colleague without a reload.
  await entry(theirs, "Zürich 搬家").click();
  const question = theirs.locator(".blackboard_post").filter({ hasText: "谁来订车？" });
  await question.hover();
  await question.getByTitle("贴表情").click();
  await theirs.getByRole("button", { name: "[火箭]" }).click();
  // Choosing the emoji has moved the pointer off the post, so it is hovered again before its tools
  // are used.
  await question.hover();
  await question.getByTitle("回复").click();
  await write(theirs, ".post_detail", "我来");

  await entry(own, "与我相关").click();
  const card = own.locator(".post_with_owner").first();
  await card.getByText("我来").waitFor();
  await card.locator(".nb_tag").first().waitFor();
  await write(own, ".post_with_owner", "谢谢");
  await theirs.locator(".post_detail").getByText("谢谢").waitFor();

  await card.locator(".blackboard_post").first().hover();
  await card.getByTitle("更多").click();
  await own.getByRole("menuitem", { name: "抄送到其他dez" }).click();
  await own.getByLabel("选择转发的dez").click();
  // These letters are the pinyin of 班车, so the search has to find a Chinese name by its sound.
  await own.keyboard.type("banche");
  await own.getByRole("option", { name: "班车路线" }).waitFor();
  await own.keyboard.press("Enter");
  await own.getByRole("dialog").getByRole("button", { name: "发送" }).click();
  // The dialog has to be gone before the left bar is used again.
  await own.getByRole("dialog").waitFor({ state: "detached" });
  await entry(own, "班车路线").click();
  await own.locator(".nb_postQuote").getByText("谁来订车？").waitFor();

  await entry(own, "Zürich 搬家").click();
  await own.locator(".board_header").getByTitle("更多").click();
  await own.getByRole("menuitem", { name: "归档", exact: true }).click();
  await own.getByRole("button", { name: "确认归档" }).click();
  // Archiving takes the board out of the colleague's left bar as well; its posts must still be
  // readable through the archive.
  await expect.poll(() => entry(theirs, "Zürich 搬家").count()).toBe(0);
  await own.getByTitle("查看归档").click();
  await own.getByRole("button", { name: "Zürich 搬家" }).click();
  await own.locator(".blackboard_post").filter({ hasText: "谁来订车？" }).waitFor();
});

test("a post with pictures is changed, a bot is given a command, and both members work on one task list", async (context) => {
  const first = await startForTest(context);
  const second = await startForTest(context, { join: first.profile });
  const { control } = first;
  const { vid } = await second.control.halyx();
  const { name = "" } = (await control.members()).find((member) => member.vid === vid) ?? {};
  const [own, theirs] = await Promise.all([openBoards(first), openBoards(second)]);
  for (const page of [own, theirs]) await entry(page, "用户反馈与答疑").click();

  await own.locator(".board_footer [contenteditable=true]").click();
  await own.keyboard.type(`三台样机都通过了 @${name}`);
  await own.getByRole("option", { name }).click();
  await own.getByRole("button", { name: "表情", exact: true }).click();
  await own.keyboard.press("Enter");
  await own.keyboard.press("Escape");
  // The same file is given three times, and 图片 3 is awaited below, so equal paths must not be
  // merged into one picture. The answer is prepared before the button is pressed, as nobody is
  // there to operate a system dialog.
  const chosen = [dialogChannels.prepare, [picture, picture, picture]] as const;
  await own.evaluate(([channel, answer]) => (globalThis as any).desktop.invoke(channel, answer), chosen);
  await own.getByRole("button", { name: "图片", exact: true }).click();
  await own.getByRole("img", { name: "图片 3" }).waitFor();
  await own.keyboard.press("Enter");
  const postOn = (page: Page) => page.locator(".blackboard_post").filter({ hasText: `三台样机都通过了 @${name}` });
  // An image that has not loaded has a natural width of 0, so three times 48 shows that the
  // colleague's page really got all the pictures.
  const widths = () =>
    postOn(theirs)
      .locator("img[src*=downloadpic]")
      .evaluateAll((all) => all.map((one: any) => one.naturalWidth));
  await expect.poll(widths).toEqual([48, 48, 48]);

  await postOn(own).hover();
  await postOn(own).getByTitle("更多").click();
  await own.getByRole("menuitem", { name: "编辑" }).click();
  await own.getByRole("button", { name: "取消编辑" }).waitFor();
  await own.keyboard.press("End");
  await own.keyboard.type("明天发货");
  await own.keyboard.press("Enter");
  await postOn(theirs).getByText("明天发货").waitFor();
  // Only the text was changed, so the pictures must have survived the edit.
  await expect.poll(widths).toEqual([48, 48, 48]);

  // Until the edit has ended, the slash typed next could land in the post being changed instead of
  // a new one.
  await own.getByRole("button", { name: "取消编辑" }).waitFor({ state: "hidden" });
  await own.locator(".board_footer [contenteditable=true]").click();
  await own.keyboard.type("/");
  await own.getByRole("option").filter({ hasText: "查询谁在值班" }).click();
  await write(own, ".board_footer", "明天");
  for (const page of [own, theirs]) await page.locator(".blackboard_post").getByText("明天值班：王工").waitFor();

  for (const page of [own, theirs]) await page.getByTitle("任务清单").click();
  await own.getByPlaceholder("新建任务").fill("封样");
  await own.keyboard.press("Enter");
  const taskOn = (page: Page) => page.locator(".bb_task_row").filter({ hasText: "封样" });
  await taskOn(theirs).waitFor();
  // Fails just one request. The first click must show the error and leave the task in the list;
  // the second goes through, and the task disappears for the other member.
  await control.misbehave({ peer: "drive", name: boardPath("modifybbtask"), times: 1, misdeed: { kind: "ret", ret: -1 } });
  await taskOn(theirs).getByRole("checkbox").click();
  await theirs.getByText("操作失败，请稍候重试").waitFor();
  await taskOn(theirs).waitFor();
  await taskOn(theirs).getByRole("checkbox").click();
  await taskOn(own).waitFor({ state: "hidden" });
});
