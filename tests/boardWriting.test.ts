/*
 * Writes on a board as a member does at the keyboard: posts with attachments, messages sent over a
 * slow line, and texts left unsent when the program is killed. Each helper that opens a place
 * returns the locator of its editor, so the same helper finds the place again after a restart. In
 * the last two tests, write types a text and waits until it is kept, killAndStart ends the
 * processes and starts again on the same profile, and expectText compares what stands there now.
 * The order matters: a kill before the text is kept would prove nothing.
 */
import type { Locator, Page } from "playwright-core";
import { expect, test, type TestContext } from "vitest";
import { readStandinsFile } from "../standins/profile";
import { rowOf } from "./filesOnView";
import { endAll, keptTexts, leftProcesses, newProfile, pageNamed, processesOf, startForTest, type Nimbra } from "./nimbra";

/** The window of the member's first board. */
async function openBoard({ control, mainWindow, browser }: Nimbra): Promise<Page> {
  const [board] = await control.boardsOf((await control.halyx()).vid);
  await mainWindow.evaluate(() =>
    (globalThis as any).desktop.getGlobal("mainProcessModule").ChalkraWindowController.openMainWindow(),
  );
  // The window is opened from the main process, so its page has to be looked up in the browser by
  // file name.
  const page = await pageNamed(browser, "blackboard.html");
  await page.waitForSelector("#blackboard_platform");
  // The handler is only registered here and runs when a later action finds the button in view. A
  // profile that never shows the welcome therefore isn't held up.
  await page.addLocatorHandler(page.getByRole("button", { name: "开始使用" }), (welcome) => welcome.click()); // the first time
  // Changing the hash moves the loaded page to the board without a reload, which is why the
  // platform element is awaited first.
  await page.evaluate((place) => void ((globalThis as any).location.hash = place), `/board/${board!.id}/0/0`);
  // The click also leaves the focus in the editor; callers type with page.keyboard right away and
  // rely on that.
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
      // Pasting is part of the poll: the link may not be on the clipboard yet when the first try
      // is made, so each try opens the menu anew. The pattern ends in a space, so a link without
      // one after it keeps the poll going.
      await text.click({ button: "right" });
      await page.getByRole("menuitem", { name: "粘贴" }).click();
      return text.textContent();
    })
    .toMatch(/https:\/\/\S+\/s\?k=\S+ /);
  await text.click();
  await page.keyboard.press("Enter");
  await expect.poll(() => text.textContent()).toBe("");
  // The locator looks for the last post at each use, so it means the newest one at that moment. It
  // is first used after the editor has become empty.
  const post = page.locator(".blackboard_post").last();
  await post.getByText("团建报名").waitFor();
  // The name holds a literal "%25". Decoded once too often it would read "50% off.txt", and this
  // wait would fail.
  await post.getByText("50%25 off.txt").waitFor();

  await post.hover();
  await post.getByRole("button", { name: "更多" }).click();
  await page.getByRole("menuitem", { name: "编辑" }).click();
  // The keys go to whatever has the focus, so typing must not begin before the post is in its
  // editing state.
  await page.getByRole("button", { name: "取消编辑" }).waitFor();
  await page.keyboard.type("and more");
  await page.keyboard.press("Enter");
  await post.getByText("and more").waitFor();
  await post.getByText("(已修改)").waitFor();
  // The edit changed only the text; the attached document must still be there.
  await post.getByText("团建报名").waitFor();
});

test("messages that are typed in a row arrive whole and in their order on a slow line, while an input method is at work", async (context) => {
  const nimbra = await startForTest(context);
  const page = await openBoard(nimbra);
  // The first request is held for 300 ms, while the next text takes about as long to type: 15
  // characters at 20 ms each. So the second message is written while the first is still under way.
  const misdeed = { kind: "delay", delayMs: 300 } as const;
  await nimbra.control.misbehave({ peer: "drive", name: "/blackboard/createblackboardpost", misdeed });
  for (const text of ["good morning", "when do we ship"]) {
    await page.keyboard.type(text, { delay: 20 });
    await page.keyboard.press("Enter");
  }
  const keyboard = await page.context().newCDPSession(page);
  // The composition stays open, with the caret behind its four letters, while the two posts come
  // in.
  await keyboard.send("Input.imeSetComposition", { text: "niha", selectionStart: 4, selectionEnd: 4 });
  const posts = page.locator("#post_list .nb_postContent");
  // Only the last two posts are compared, so what the board held before doesn't matter, but a
  // swapped order fails.
  await expect.poll(async () => (await posts.allTextContents()).slice(-2)).toEqual(["good morning", "when do we ship"]);
  await keyboard.send("Input.imeSetComposition", { text: "nihao", selectionStart: 5, selectionEnd: 5 });
  await page.keyboard.insertText("你好");
  // The signs must have replaced the composed letters. Had the arriving posts disturbed the
  // composition, letters could be left beside them.
  expect(await page.locator(".ProseMirror").textContent()).toBe("你好");
});

const openAnnouncement = async ({ mainWindow, browser }: Nimbra): Promise<Locator> => {
  await mainWindow.locator(".nb_leftbar_list").getByText("试产", { exact: true }).click();
  await mainWindow.getByRole("button", { name: "写一段公告" }).click();
  return (await pageNamed(browser, "whiteBoard.html")).locator(".ProseMirror[contenteditable=true]");
};

async function openReply(board: Page): Promise<Locator> {
  const post = board.locator("#post_list .blackboard_post").last();
  await post.hover();
  await post.getByTitle("回复").click();
  return board.locator(".post_detail .ProseMirror");
}

async function openTasks(board: Page): Promise<Locator> {
  await board.locator(".board_tasks").click();
  return board.getByPlaceholder("新建任务");
}

const notesIn = (board: Page): Locator => board.locator(".bb_taskNotes .ProseMirror");
async function openDiscussion(board: Page): Promise<Locator> {
  await board.locator(".bb_task_discuss").click();
  return board.getByPlaceholder("对这个任务说点什么吧");
}

/**
 * Returns only when the text is among the kept ones, so a kill directly afterwards can't come too
 * early.
 */
async function write(place: Locator, text: string): Promise<void> {
  await place.click();
  await place.page().keyboard.type(text);
  await expect.poll(() => keptTexts(place.page())).toContain(text);
}

/**
 * Form fields have their text in value. An editable element has no value, so the undefined falls
 * through to textContent, while an empty field's "" is kept as it is.
 */
const expectText = (place: Locator, text: string): Promise<void> =>
  expect.poll(() => place.evaluate((one) => (one.value ?? one.textContent) as string)).toBe(text);

/** All of the program at the same moment. The servers outside go on. */
async function killAndStart(context: TestContext, { browser, profile }: Nimbra): Promise<Nimbra> {
  // Read before anything is killed, because the servers' process has to be left out of the list.
  // Without such a file the pid is undefined, equals none, and all processes end.
  const standins = await readStandinsFile(profile);
  endAll((await processesOf(profile)).filter((pid) => pid !== standins?.pid));
  await browser.close();
  await leftProcesses(profile, 5_000); // they keep what they know, for the next start
  return startForTest(context, { profile });
}

test("a message, a reply and an announcement that were being written stand there again after everything was killed", async (context) => {
  const first = await startForTest(context, { profile: await newProfile() });
  // openAnnouncement clicks this space by its name, in the first run and in the second.
  await first.control.addSpace((await first.control.halyx()).vid, "试产");
  const board = await openBoard(first);
  await write(board.locator(".board_footer .ProseMirror"), "half a thought");
  await write(await openReply(board), "half a reply");
  await write(await openAnnouncement(first), "half an announcement");

  const second = await killAndStart(context, first);
  await expectText(await openAnnouncement(second), "half an announcement");
  const again = await openBoard(second);
  await expectText(again.locator(".board_footer .ProseMirror"), "half a thought");
  await expectText(await openReply(again), "half a reply");
});

test("so do a new task, and the notes and the discussion of another one", async (context) => {
  const first = await startForTest(context, { profile: await newProfile() });
  const { control, mainWindow, browser } = first;
  const { vid } = await control.halyx();
  const [{ id: boardId } = { id: "" }] = await control.boardsOf(vid);
  // This task is stored. It is the one that the unsent notes and the unsent discussion belong to.
  await control.writeTask(vid, boardId, "", { title: "封样" });
  const task = (page: Page): Locator => page.locator(".bb_task_open", { hasText: "封样" });
  const board = await openBoard(first);
  await (await openTasks(board)).waitFor();
  // Takes the second part after "/tasklist/": from "/tasklist/b1/t7?x" it gets "t7". The address
  // has this form only once the tasks are open, hence the wait before it.
  const listId = /\/tasklist\/[^/]+\/([^/?]+)/.exec(board.url())?.[1];
  await mainWindow.evaluate(
    (id) => (globalThis as any).desktop.getGlobal("mainProcessModule").ChalkraWindowController.openTasklistWindow(id),
    `${boardId}_${listId}`,
  );
  // Written in the separate task list window, but looked for in the board's own window after the
  // restart, so the two must share what is kept.
  await write((await pageNamed(browser, "tasklist.html")).getByPlaceholder("新建任务"), "half a task");
  await task(board).click();
  await board.getByText("添加备注").click();
  await write(notesIn(board), "half a note");
  await write(await openDiscussion(board), "half a word");

  const again = await openBoard(await killAndStart(context, first));
  await expectText(await openTasks(again), "half a task");
  await task(again).click();
  // Nobody clicks to add notes this time: the editor must be there by itself because of the kept
  // text.
  await expectText(notesIn(again), "half a note");
  await expectText(await openDiscussion(again), "half a word");
});
