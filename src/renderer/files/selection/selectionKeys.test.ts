/*
 * Checks how keys move and widen the choice of files, first in the pure step arithmetic and then
 * on a whole files view with stored rows. The view tests press keys and read the result from the
 * page's selection or from the calls that were asked for. Several of them control when the rest of
 * a long folder arrives, because 'End', 'select all' and 'delete' have to cope with rows that come
 * late.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import { nextTick } from "vue";
import { openFilesOnView } from "@/renderer/files/filesOnView.fixture";
import { storedRows } from "@/renderer/files/folder/folders.fixture";
import { stepFrom, type Direction } from "@/renderer/files/selection/stepFrom";

/**
 * With 10 files in 4 columns the lines start at 0, 4 and 8. Down from 7 aims at 11 and is held to
 * 9, the last file of the short line; from 8, already on that line, it leads nowhere. In an empty
 * folder the same limit gives -1, hence undefined.
 */
const steps: ReadonlyArray<
  readonly [from: number, direction: Direction, count: number, columns: number, to: number | undefined]
> = [
  [-1, "down", 3, 1, 0],
  [-1, "up", 3, 1, undefined],
  [2, "down", 3, 1, undefined],
  [7, "down", 10, 4, 9],
  [8, "down", 10, 4, undefined],
  [3, "up", 10, 4, undefined],
  [3, "right", 10, 4, 4],
  [-1, "down", 0, 1, undefined],
];
test.each(steps)("from %i %s among %i files in %i columns", (from, direction, count, columns, to) => {
  expect(stepFrom(from, direction, count, columns)).toBe(to);
});

test("arrows with Shift reach from where they began, and come back", async () => {
  const { press, page } = await openFilesOnView(storedRows(5));
  const chosen = () => page.selection.getSelectedFileList().map(({ fileItemId }) => fileItemId);
  const down = { shiftKey: true };
  press("ArrowDown");
  press("ArrowDown");
  // The second plain arrow left anchor and cursor on 1. Shift moves only the cursor, to 2 and then
  // 3, and the range is taken anew from the anchor each time, so Up shrinks it to 1 and 2.
  press("ArrowDown", down);
  press("ArrowDown", down);
  expect(chosen()).toEqual([1, 2, 3]);
  press("ArrowUp", down);
  expect(chosen()).toEqual([1, 2]);
  press("ArrowUp");
  expect(chosen()).toEqual([1]);
});

test("'End' leads to the last file of the folder, also when that had not been read, and 'Home' with Shift takes all back to the first", async () => {
  const { press, page } = await openFilesOnView(storedRows(3), { readAll: async (show) => show(storedRows(500)) });
  const chosen = () => page.selection.getSelectedFileList().map(({ fileItemId }) => fileItemId);
  press("End");
  await expect.poll(chosen).toEqual([499]);
  press("Home", { shiftKey: true });
  await expect.poll(chosen).toHaveLength(500);
  press("Home");
  await expect.poll(chosen).toEqual([0]);
});

test("'select all' and 'delete' right after it take the whole folder, also what had not been read", async () => {
  const { press, asked, button } = await openFilesOnView(storedRows(3), {
    async readAll(show) {
      // The delay makes sure that 'Delete' is pressed while just three rows are there; the request
      // must still name all 500.
      await new Promise((resolve) => setTimeout(resolve, 50));
      show(storedRows(500));
    },
  });
  press("a", { ctrlKey: true });
  press("Delete");
  await expect.poll(() => button("删除")).toBeDefined();
  button("删除")?.click();
  await expect.poll(() => asked.find(([method]) => /delete/i.test(method))?.[1]).toHaveLength(500);
});

test("after 'delete' the keyboard goes on where the files were", async () => {
  const { press, page, button } = await openFilesOnView(storedRows(6));
  for (const key of ["ArrowDown", "ArrowDown", "ArrowDown"]) press(key);
  // Files 2 and 3 are chosen and the cursor is on 3. Once they are gone, two of the rows before it
  // remain (0 and 1), so the keyboard goes on at index 2, which is now file 4.
  press("ArrowDown", { shiftKey: true });
  press("Delete");
  await expect.poll(() => button("删除")).toBeDefined();
  button("删除")?.click();
  await expect.poll(() => page.view.getDataSource().fileList).toHaveLength(4);
  press("ArrowDown");
  expect(page.selection.getSelectedFileList().map(({ fileItemId }) => fileItemId)).toEqual([4]);
});

test("who goes on to another folder takes neither 'select all' nor the waiting 'delete' along", async () => {
  // The read stays pending until the test calls `finish`, which lets the folder change happen in
  // the middle of it.
  let finish = (): void => {};
  const readAll = () => new Promise<void>((resolve) => (finish = resolve));
  const { press, page, enter, button } = await openFilesOnView(storedRows(3), { readAll });
  press("a", { ctrlKey: true });
  press("Delete");
  enter("s_d2", storedRows(5, 10));
  await nextTick();
  expect(page.selection.getSelectedFileList()).toEqual([]);
  // One file is chosen in the new folder before the old read ends. A 'select all' that lived on
  // would widen this to five, and a 'delete' that still waited would now have something to ask
  // about.
  press("ArrowDown");
  finish();
  await flushPromises();
  expect(button("删除")).toBeUndefined();
  expect(page.selection.getSelectedFileList()).toHaveLength(1);
});
