/*
 * Runs PageDialogs on a desktop held in memory, where a function given by each test plays the
 * dialog's page. That function gets the question once the dialog's address is loaded, and then
 * reports its height, answers over the bridge or closes the window. The tests compare what the
 * dialog's promise yields with the windows, faults and questions left behind.
 */
import { tmpdir } from "node:os";
import { expect, test, vi } from "vitest";
import { dialogChannels, type DialogQuestion } from "@/common/contract/systemDialog";
import { createMemoryDesktop } from "@/desktop/memory";
import type { MemoryPage } from "@/desktop/memory/page";
import { PageDialogs } from "@/desktop/system/pageDialogs";
import type { MenuItem } from "@/desktop/types";

const pageAddress = "http://nimbra.localhost/systemDialog.html";

/**
 * Loading doesn't wait for `play`. An expectation that fails in an async one is an unhandled
 * rejection, which vitest reports apart from the test's own promise.
 */
function open(play: (page: MemoryPage, question: DialogQuestion) => void) {
  const desktop = createMemoryDesktop({
    pages: {
      load: async (page, url) => {
        // Pages at other addresses load too, but ask nothing and are not played.
        if (url === pageAddress) play(page, (await page.bridge.invoke(dialogChannels.question)) as DialogQuestion);
      },
    },
  });
  const options = { pageAddress, takesPreparedAnswers: true };
  const dialogs = new PageDialogs(desktop.app, desktop.windows, desktop.screens, desktop.channels, options, (error) =>
    desktop.faults.push(error),
  );
  return { desktop, dialogs };
}

test("a message box is shown over its owner when its page has its size, and answers the chosen button", async () => {
  const { desktop, dialogs } = open(async (page) => {
    await page.bridge.invoke(dialogChannels.ready, 160);
    // Centred on the owner, with the reported 160 as height: x is 100 + (1000 - 420) / 2 = 390, y
    // is 100 + (600 - 160) / 2 = 320.
    expect(desktop.windows.byId(page.id)?.bounds()).toEqual({ x: 390, y: 320, width: 420, height: 160 });
    expect(desktop.windows.byId(page.id)?.isVisible()).toBe(true);
    await page.bridge.invoke(dialogChannels.answer, 1);
  });
  const owner = desktop.windows.create({ x: 100, y: 100, width: 1000, height: 600, show: true });
  await desktop.settled();
  // The answer is the button's position in the list, so 1 is "取消".
  await expect(dialogs.messageBox(owner, { message: "重启？", buttons: ["确定", "取消", "以后"] })).resolves.toBe(1);
  await desktop.settled();
  // The dialog's window must be gone by now, with the owner alone left.
  expect(desktop.windows.all()).toEqual([owner]);
  expect(desktop.faults).toEqual([]);
});

test("closing a dialog or its owner changes nothing", async () => {
  // Closes the window without an answer. The message box then yields 1, here "取消", and not 0,
  // which would confirm the deletion.
  const { desktop, dialogs } = open((page) => desktop.windows.byId(page.id)?.close());
  const owner = desktop.windows.create({ show: true });
  await expect(dialogs.messageBox(owner, { message: "删除？", buttons: ["确定", "取消"] })).resolves.toBe(1);
  const chosen = dialogs.open(owner, { title: "上传", files: true, folders: false, multiple: false });
  // Runs in the same turn as the call above, before that has yielded anything. A lost owner gives
  // an empty choice, not an error.
  owner.destroy();
  await expect(chosen).resolves.toEqual([]);
});

test("who chooses a file is offered the places that this machine has", async () => {
  const offered: unknown[] = [];
  const { desktop, dialogs } = open((page, question) => {
    // Only a question of the kind "files" has places, so the kind is checked first.
    offered.push(...(question.kind === "files" ? question.places.map(({ name }) => name) : []));
    desktop.windows.byId(page.id)?.close();
  });
  // Downloads alone gets a folder that exists. The other names lead to paths that don't, so
  // documents or desktop must not turn up in the offer.
  vi.spyOn(desktop.app, "path").mockImplementation((name) => (name === "downloads" ? tmpdir() : `/${name}/that/is/not/there`));
  await dialogs.open(null, { title: "上传", files: true, folders: false, multiple: false });
  expect(offered).toEqual(["主文件夹", "下载内容", "计算机"]);
});

test("only the page of an open dialog sees the disk", async () => {
  const { desktop, dialogs } = open(() => {});
  const other = desktop.windows.create({});
  await other.page.load("http://nimbra.localhost/index.html");
  const { bridge } = desktop.pageOf(other);
  // No dialog is open at this moment, so an ordinary page that asks for a folder's content is
  // refused.
  await expect(bridge.invoke(dialogChannels.list, "/")).rejects.toThrow("no dialog");
  // Lays down the answer for the next dialog. `play` does nothing in this test, so without it the
  // call below would wait for ever.
  await bridge.invoke(dialogChannels.prepare, ["/tmp/a.txt"]);
  await expect(dialogs.open(null, { title: "上传", files: true, folders: true, multiple: true })).resolves.toEqual([
    "/tmp/a.txt",
  ]);
});

test("a menu opens at the pointer and stays on the screen, does what is chosen, and goes when the user turns away", async () => {
  const done: string[] = [];
  const item = (label: string, more: Partial<MenuItem> = {}): MenuItem => ({ label, click: () => done.push(label), ...more });
  const menu = [
    item("hidden", { visible: false }),
    item("open"),
    { label: "more", submenu: [item("deep", { type: "checkbox" })] },
  ];
  // Items are counted through submenus and without the hidden one: "open" is 0, "more" 1, "deep"
  // 2.
  let choice = 2;
  const { desktop, dialogs } = open(async (page, question) => {
    const text = JSON.stringify(question);
    // Searches the whole question as text: the hidden item isn't even sent to the page, while the
    // submenu's item is.
    expect([text.includes("hidden"), text.includes("deep")]).toEqual([false, true]);
    await page.bridge.invoke(dialogChannels.ready, 100);
    const window = desktop.windows.byId(page.id);
    // From the pointer at 1590, 990 the menu is moved left and up: its right edge is at 1380 + 220
    // = 1600, its bottom at 890 + 100 = 990.
    expect(window?.bounds()).toEqual({ x: 1380, y: 890, width: 220, height: 100 });
    // Showing another window takes the user away from the menu. No answer is sent in that case,
    // and the menu must still end.
    if (choice < 0) desktop.windows.create({ show: true });
    else await page.bridge.invoke(dialogChannels.answer, choice);
  });
  await dialogs.menu(menu, 1590, 990);
  expect(done).toEqual(["deep"]);
  choice = -1;
  await dialogs.menu(menu, 1590, 990);
  // Still the one entry from the first round: the menu that was left has run no handler.
  expect(done).toEqual(["deep"]);
  expect(desktop.faults).toEqual([]);
});

test("the next dialog begins where the last one ended", async () => {
  const folders: string[] = [];
  // One answer for each of the four dialogs, taken from the front; the last is an empty choice.
  const answers = [["/home/photos"], ["/usb/photos"], ["/usb/a.txt"], []];
  const { dialogs } = open(async (page, question) => {
    if (question.kind === "files") folders.push(question.folder);
    await page.bridge.invoke(dialogChannels.answer, answers.shift());
  });
  const toSend = { title: "上传", files: false, folders: true, multiple: false };
  await dialogs.open(null, toSend);
  await dialogs.open(null, { ...toSend, createFolders: true });
  for (let n = 0; n < 2; n++) await dialogs.open(null, { ...toSend, files: true, folders: false });
  // The first folder is left out, as no dialog came before it. "/home/photos" makes the next one
  // begin in its parent; "/usb/photos", chosen with createFolders, is itself the next start; the
  // file "/usb/a.txt" leads to "/usb".
  expect(folders.slice(1)).toEqual(["/home", "/usb/photos", "/usb"]);
});

test("asks where to save one file after the other, whatever a page sends at once", async () => {
  const asked: MemoryPage[] = [];
  const { dialogs } = open((page) => asked.push(page));
  // Both questions are put in the same turn, before either has an answer.
  const paths = ["a", "b"].map((name) => dialogs.askSavePath(name, []));
  for (const [at, path] of paths.entries()) {
    // The second page may load only after the first is answered, so the count grows by one in each
    // round.
    await expect.poll(() => asked).toHaveLength(at + 1);
    // The page answers with a list, as for opening files, but askSavePath yields the single path
    // in it.
    await asked[at]!.bridge.invoke(dialogChannels.answer, [`/${at}`]);
    await expect(path).resolves.toBe(`/${at}`);
  }
});
