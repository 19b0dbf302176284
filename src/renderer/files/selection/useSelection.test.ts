/*
 * Runs the selection without a page: the tests hold the list of rows themselves, change it, and
 * read back which keys are chosen and in what order. Changes to the list reach the selection
 * through a watcher, so tests that replace rows wait before they look.
 */
import { expect, test } from "vitest";
import { effectScope, nextTick, shallowRef } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useSelection } from "@/renderer/files/selection/useSelection";

const files = [0, 1, 2, 3, 4].map((fileItemId) => ({ fileItemId, id: fileItemId === 4 ? "" : `id${fileItemId}` }) as UIFileItem);
const at = (index: number) => files[index] as UIFileItem;

/**
 * The effect scope owns the watcher, as no component is there to do it. `list` is handed out so
 * that a test can swap the rows under a selection.
 */
function select() {
  const list = shallowRef<readonly UIFileItem[]>(files);
  const { members } = effectScope().run(() => useSelection(() => list.value)) as ReturnType<typeof useSelection>;
  return { list, ...members, keys: () => members.getSelectedFileList().map(({ fileItemId }) => fileItemId) };
}

test("clicks with Shift span from the same file each time, in the direction of the click", () => {
  const { selectSingleFile, toggleSelect, keys } = select();
  selectSingleFile(at(2));
  toggleSelect(at(4), { shift: true });
  expect(keys()).toEqual([2, 3, 4]);
  // The anchor is still 2, so this range replaces the former one and runs backwards from it.
  toggleSelect(at(0), { shift: true });
  expect(keys()).toEqual([2, 1, 0]);
});

test("Shift without a file to begin at, and Ctrl, add one file; Ctrl takes it out again", () => {
  const { toggleSelect, keys, getSelectedFileIds } = select();
  toggleSelect(at(1), { shift: true });
  toggleSelect(at(4));
  expect([keys(), getSelectedFileIds()]).toEqual([[1, 4], ["id1"]]);
  toggleSelect(at(1));
  expect(keys()).toEqual([4]);
});

test("'select all' means also what a list that is still coming has later, beyond the rows on view", async () => {
  const list = shallowRef<readonly UIFileItem[]>(files.slice(0, 2));
  let stored = files.slice(0, 2);
  const readAll = async () => void (list.value = stored);
  const { members } = effectScope().run(() => useSelection(() => list.value, readAll)) as ReturnType<typeof useSelection>;
  await members.toggleSelectAll();
  stored = files;
  // The watcher chooses these three and reads again, which brings all five. The read after that
  // sets the same array, which triggers nothing, so the reading comes to an end.
  list.value = files.slice(0, 3);
  await expect.poll(() => members.getSelectedFileList()).toHaveLength(5);
});

test("only what is gone leaves the selection", async () => {
  const { list, selectFilesSimple, keys } = select();
  // Chosen out of row order on purpose: what is left keeps the order of choosing, 3 before 1.
  selectFilesSimple([at(3), at(1), at(0)]);
  list.value = files.slice(1);
  await nextTick();
  expect(keys()).toEqual([3, 1]);
});
