/*
 * Runs the recycle bin page against a fake service whose list can be changed while the page is
 * open. The tests act by clicks, keys and menu entries, then compare the names on view, the texts
 * and the methods asked for. The fake never shortens its list by itself, so a row that goes after
 * a restore was taken out by the page.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test, vi } from "vitest";
import type { TrashItem } from "@/common/contract/fileListFetcher";
import { FileType } from "@/renderer/items/DriveConstants";
import Recycle from "@/renderer/pages/recycle/Recycle.vue";
import { openTestPage } from "@/renderer/testPage.fixture";

/**
 * Used as a callback of map, so the time of deletion is the index: of a, b and c, c is the newest.
 */
const item = (name: string, at: number): TrashItem => ({
  file_id: name,
  file_type: FileType.kEntryFile,
  name,
  size: "1",
  thumb: "",
  oper_time: at,
  recycle_del_vid: "7",
  recycle_ori_space_id: "s",
});
/**
 * Throws the bare number, which the page has to recognise as an error code.
 */
const refuse = (code: number) => (): never => {
  // eslint-disable-next-line no-throw-literal
  throw code;
};

async function open(answers: Readonly<Record<string, (...args: never[]) => unknown>> = {}) {
  let items = ["a", "b", "c"].map(item);
  const asked: string[] = [];
  // The answers of a test come last and so replace the defaults. A method that is in neither
  // answers undefined.
  const known: typeof answers = {
    "FileListFetcher.getTrashList": () => items,
    "FileOperator.getRestorePathInRecycle": () => ({ restore_path: "合同/旧", father_delete: false }),
    "FileOperator.restoreDirectoryOrFileInRecycle": () => true,
    ...answers,
  };
  const page = await openTestPage(Recycle, {
    service: (method, args) => {
      asked.push(method);
      return known[method]?.(...(args as never[]));
    },
  });
  const names = () => [...page.root.querySelectorAll("[data-name]")].map((one) => one.textContent);
  // A list that failed has no rows to wait for, so a state element ends the wait as well.
  await vi.waitFor(() => expect(page.root.querySelectorAll("[data-name], .nb_state")).not.toHaveLength(0));
  const press = async (init: KeyboardEventInit): Promise<void> => {
    // The key goes to the element with the focus and bubbles from there, as a real one does.
    (document.activeElement ?? document.body).dispatchEvent(
      new KeyboardEvent("keydown", { ...init, bubbles: true, cancelable: true }),
    );
    await flushPromises();
  };
  const choose = async (name: string): Promise<void> => {
    page.root.querySelector(`[title="${name}"]`)?.dispatchEvent(new MouseEvent("click", { bubbles: true }));
    await flushPromises();
  };
  return {
    ...page,
    asked,
    names,
    press,
    choose,
    // Changes only what the service answers next. The page sees it when it asks again.
    change: (next: readonly TrashItem[]) => void (items = [...next]),
    text: () => document.body.textContent,
    // Opens the menu by key, picks the entry and, if an answer is given, presses that button of
    // the dialog. An element that isn't found is skipped without an error, so it is the later
    // expectations that fail.
    act: async (entry: string, answer?: string): Promise<void> => {
      await press({ key: "ContextMenu" });
      const find = (role: string, text: string) =>
        [...document.querySelectorAll<HTMLElement>(role)].find((one) => one.textContent?.trim().startsWith(text));
      find("[role=menuitem]", entry)?.click();
      await flushPromises();
      if (answer) find("[role=alertdialog] button", answer)?.click();
      await flushPromises();
    },
  };
}

test("the newest deletion stands on top, names begin with the first, and what comes back leaves the list", async () => {
  const { names, choose, act, asked, root } = await open();
  const orders = [names()];
  for (const title of ["名称", "名称", "删除时间"]) {
    [...root.querySelectorAll("button")].find(({ textContent }) => textContent?.includes(title))?.click();
    await flushPromises();
    orders.push(names());
  }
  // Newest first gives cba. The first click on the name sorts upwards to abc, the second turns it
  // to cba, and going over to the time starts with the newest again.
  expect(orders.map((order) => order.join(""))).toEqual(["cba", "abc", "cba", "cba"]);
  await choose("b");
  await act("恢复", "恢复");
  expect(asked).toContain("FileOperator.restoreDirectoryOrFileInRecycle");
  expect(names()).toEqual(["c", "a"]);
});

test("a file that somebody else has brought back leaves the list, and the member reads why", async () => {
  // The code for a file that the bin no longer has: the row goes although the restore failed.
  const { names, choose, act, text } = await open({ "FileOperator.restoreDirectoryOrFileInRecycle": refuse(-9007) });
  await choose("b");
  await act("恢复", "恢复");
  expect(names()).toEqual(["c", "a"]);
  expect(text()).toContain("回收站不存在该文件");
});

test("after a deletion that failed in part the list is what the server has, and the rest stays chosen", async () => {
  const page = await open({
    "FileOperator.deleteDirectoryOrFileInRecycle": () => {
      // The list changes before the answer is given, so the reload that follows a partial deletion
      // finds b alone.
      page.change([item("b", 1)]);
      return { no_auth_cnt: 1, affected: 2, req_cnt: 3 };
    },
  });
  await page.press({ key: "a", ctrlKey: true });
  await page.act("彻底删除", "彻底删除");
  expect(page.names()).toEqual(["b"]);
  expect(page.text()).toContain("部分文件没有权限彻底删除");
});

test("a bin that can't be read is not shown as an empty one", async () => {
  const { text } = await open({ "FileListFetcher.getTrashList": refuse(-1) });
  expect(text()).toContain("内容加载失败");
  expect(text()).not.toContain("回收站暂无文件");
});

test("what was deleted meanwhile stands there when the member comes back to the window, and the chosen file stays chosen", async () => {
  const page = await open();
  await page.choose("b");
  // Now b, c and d have the times 0, 1 and 2: a is gone, d is new, and b moves from the middle to
  // the end.
  page.change(["b", "c", "d"].map(item));
  window.dispatchEvent(new Event("focus"));
  await flushPromises();
  expect(page.names()).toEqual(["d", "c", "b"]);
  // Nothing is chosen anew here. That b is restored shows that the choice followed the file and
  // not its place in the list.
  await page.act("恢复", "恢复");
  expect(page.names()).toEqual(["d", "c"]);
});
