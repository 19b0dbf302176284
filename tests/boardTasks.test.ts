/*
 * Works on the task list of a board in the boards' window while a colleague changes the same tasks
 * through control. openTasks does the shared groundwork: it finds the member's first board, opens
 * the window, asks the server for the list's id and goes to the list by its hash. The first test
 * is about typing that must not be lost when changes come in, the second about files attached to a
 * task's notes from the disk, by dragging and by pasting. What was stored is read back through
 * control or by opening the task again.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { SpaceType } from "@/common/wire/spaces";
import { dropFiles, rowOf } from "./filesOnView";
import { newProfile, pageNamed, startForTest, type Nimbra } from "./nimbra";

type Boards = { openMainWindow: () => Promise<void>; openTasklistWindow: (id: string) => Promise<void> };

/** What the boards' window asks of its server. The list is made with the first request. */
const findList = (page: Page, boardId: string): Promise<string> =>
  page.evaluate(async (id) => {
    const body = new URLSearchParams({ info: JSON.stringify({ black_id: id }) });
    const { desktop } = globalThis as any;
    const answer = await fetch(`${desktop.getGlobal("serverBase")}/blackboard/openbbtasklist`, { method: "POST", body });
    // The answer holds JSON within a JSON string, so its quotes carry backslashes. Both
    // \"id\":\"42\" and \"id\":42 give 42; the first id found is taken, and an answer without one
    // gives an empty string.
    return /\\"id\\":\\?"?(\d+)/.exec(await answer.text())?.[1] ?? "";
  }, boardId);

/** The task list of the member's first board. */
async function openTasks({ control, mainWindow, browser }: Nimbra) {
  const vid = String((await control.members())[0]!.vid);
  const [board] = await control.boardsOf(vid);
  const boardId = board!.id;
  await mainWindow.evaluate(() =>
    ((globalThis as any).desktop.getGlobal("mainProcessModule").ChalkraWindowController as Boards).openMainWindow(),
  );
  const page = await pageNamed(browser, "blackboard.html");
  await page.waitForSelector("#blackboard_platform");
  await page.getByRole("button", { name: "开始使用" }).click();
  const listId = await findList(page, boardId);
  // The hash needs the id of the list, so findList has to be done first. The void keeps the
  // assigned value from being sent back.
  await page.evaluate((place) => void ((globalThis as any).location.hash = place), `/tasklist/${boardId}/${listId}`);
  return { page, vid, boardId, listId };
}

test("a colleague's changes to a task show at once, and what the member is typing stays theirs", async (context) => {
  const nimbra = await startForTest(context);
  const { control, mainWindow, browser } = nimbra;
  const { page, vid, boardId, listId } = await openTasks(nimbra);
  // The second member is the colleague; with one member alone, the test would fall back to that
  // member's own id.
  const [colleague = vid] = (await control.members()).map((member) => String(member.vid)).slice(1);

  // A new task, typed with an input method: the Enter that ends the composition sends nothing.
  const field = page.getByPlaceholder("新建任务");
  await field.click();
  const keyboard = await page.context().newCDPSession(page);
  // Typing would send plain key presses, so the composition is opened through the DevTools
  // protocol, and insertText then puts 封样 in the place of the letters.
  await keyboard.send("Input.imeSetComposition", { text: "feng", selectionStart: 4, selectionEnd: 4 });
  await page.keyboard.insertText("封样");
  await page.keyboard.press("Enter");
  const task = page.locator(".bb_task_open", { hasText: "封样" });
  await task.waitFor();
  // The array must match in length too, so neither a task named feng nor a second 封样 may have been
  // made.
  expect(await control.tasksOf(boardId)).toMatchObject([{ title: "封样" }]);
  const [{ id: taskId } = { id: "" }] = await control.tasksOf(boardId);

  await control.writeTask(colleague, boardId, taskId, { priority: 4 });
  await task.getByText("紧急优先级").waitFor();

  // Left unsent on purpose: this text must still be in the field after the task has been opened
  // and left again.
  await field.fill("还没写完");
  await task.click();
  await page.locator(".bb_task_heading").click();
  await page.keyboard.press("End");
  await page.keyboard.type(" and more ", { delay: 20 });
  // Title and tag change together while the title is being typed. Once the tag shows, the
  // colleague's change has arrived, and the words typed after it prove that the field was not
  // overwritten.
  await control.writeTask(colleague, boardId, taskId, { title: "别的", tags: ["认证"] });
  await page.getByText("认证").waitFor();
  await page.keyboard.type("words");
  await page.keyboard.press("Enter");
  await expect.poll(() => control.tasksOf(boardId)).toMatchObject([{ title: "封样 and more words" }]);

  await page.getByRole("button", { name: "返回" }).click();
  await expect.poll(() => field.inputValue()).toBe("还没写完");
  await page.locator(".bb_task_open").click();

  await mainWindow.evaluate(
    (id) => ((globalThis as any).desktop.getGlobal("mainProcessModule").ChalkraWindowController as Boards).openTasklistWindow(id),
    `${boardId}_${listId}`,
  );
  const list = await pageNamed(browser, "tasklist.html");
  await list.getByText("封样 and more words").waitFor();

  await control.removeTask(colleague, boardId, taskId);
  await page.getByText("任务已删除").waitFor();
});

test("notes take files of this machine and of the drive, and are there again after another task", async (context) => {
  const nimbra = await startForTest(context);
  const { control, mainWindow } = nimbra;
  const { page, vid, boardId } = await openTasks(nimbra);
  await control.writeTask(vid, boardId, "", { title: "封样" });
  await page.locator(".bb_task_open", { hasText: "封样" }).click();
  await page.getByText("添加备注").click();
  const text = page.locator(".bb_taskNotes .ProseMirror");
  await page.keyboard.type("siehe ");

  const local = join(await newProfile(), "报价.txt");
  await writeFile(local, "1");
  await dropFiles(page, [local], ".bb_taskNotes .ProseMirror");
  // The name may occur more than once after the repeated pasting below, hence the first match.
  const addressOf = (name: string) => text.locator(".nb_atom", { hasText: name }).first().getAttribute("data-fileurl");
  // Dropping a file starts its upload, so the address is polled for until it is there.
  await expect.poll(() => addressOf("报价.txt")).toMatch(/\/s\?k=/);
  const own = (await control.spacesOf(vid)).find(({ type }) => type === SpaceType.spaceSelf);
  const files = await control.filesOf(vid, own!.id);
  expect(files.map(({ name }) => name)).toContain("报价.txt");

  // A folder of the same name could lie deeper in the space; the one meant has the space itself as
  // its parent.
  const folder = files.find(({ name, parentId }) => name === "合同" && parentId === own!.id);
  await rowOf(mainWindow, "合同").locator("[data-name]").dragTo(rowOf(mainWindow, "50%25 off.txt"));
  // What also lies on this machine brings its path: it must not go up a second time.
  await dropFiles(page, [local], ".bb_taskNotes .ProseMirror", [folder!.id]);
  await expect.poll(() => text.textContent()).toMatch(/^siehe .*合同/);

  await rowOf(mainWindow, "50%25 off.txt").click();
  await mainWindow.keyboard.press("Control+c");
  // Copying may not have finished when the first paste is tried, so the whole paste is repeated
  // until the name appears. It can therefore be in the notes several times.
  await expect
    .poll(async () => {
      await text.click({ button: "right" });
      await page.getByRole("menuitem", { name: "粘贴" }).click();
      return text.textContent();
    })
    .toContain("50%25 off.txt");

  await page.getByRole("button", { name: "返回" }).click(); // without "完成"
  await page.locator(".bb_task_open", { hasText: "封样" }).click();
  // The first file and the folder must follow each other directly and in the order they were
  // dropped; the looser part after them allows for repeated pastes.
  await expect.poll(() => text.textContent()).toMatch(/^siehe 报价\.txt合同.*50%25 off\.txt/);
  expect(await addressOf("50%25 off.txt")).toMatch(/\/s\?k=/);
});
