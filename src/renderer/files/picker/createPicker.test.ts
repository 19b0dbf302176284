/*
 * Drives createPicker against folders held in a plain record, without a page or a real server. A
 * stored listing answers at once with ret 0, while one from the server waits for server.answer, so
 * a test can hold, fail or reorder the replies between two flushPromises calls. Both read the same
 * record, which a test may change while the picker is open, and the results are read from the
 * picker's refs.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import type { FileRow } from "@/common/contract/fileRow";
import { DriveResult } from "@/common/wire/results";
import { storedRow, storedRows } from "@/renderer/files/folder/folders.fixture";
import { mergeRows } from "@/renderer/files/folder/mergeRows";
import { createPicker, type PickerParts } from "@/renderer/files/picker/createPicker";

const folderRow = (id: string): FileRow => storedRow(id, { file_id: id, file_type: 1, space_id: "s" });

/** A picker over folders that a test fills and changes. The server answers when the test says so. */
function openPicker(folders: Record<string, readonly FileRow[]>, options: Partial<PickerParts> = {}) {
  const server = { answer: async (): Promise<number> => 0 };
  const picker = createPicker({
    selectType: "dir",
    async listFolder({ topId, id }, isLocal, count) {
      const ret = isLocal ? 0 : await server.answer();
      const rows = folders[id] ?? [];
      // The set drops the duplicate when the folder is the space itself: topId and id "s" give one
      // segment, topId "s" with id "s_d1" gives two. back() depends on this, for it opens the
      // segment before the current folder's.
      const parentSegments = [...new Set([topId, id])].map((folderid) => ({ topId, folderid, name: folderid }));
      const fileList = count === 0 ? rows : rows.slice(0, count);
      return { roomId: topId, dirId: id, pageRequest: false, isWhole: true, recentFileList: [], fileList, parentSegments, ret };
    },
    toItems: (rows, known) => mergeRows(known, rows, {}),
    readRights: async (id) => (id === "closed" ? [] : [12, 22]),
    ...options,
  });
  return { ...picker, folders, server, names: () => picker.rows.value.map(({ name }) => name) };
}
const row = (picker: ReturnType<typeof openPicker>, name: string) => picker.rows.value.find((one) => one.name === name) as never;

test("the server's answer neither throws back who has scrolled on nor hides what is new", async () => {
  const picker = openPicker({ s: storedRows(300) });
  let answer = (_ret: number): void => {};
  picker.server.answer = () => new Promise((resolve) => (answer = resolve));
  const opened = picker.open({ topId: "s" });
  await flushPromises();
  expect(picker.names()).toHaveLength(50);
  await picker.readMore();
  await picker.readMore();
  expect(picker.names()).toHaveLength(200);

  // The new row comes while the server's answer is still out. open() then reads the store again
  // with the 200 rows wanted by now, so the list keeps its length and the last old row makes way
  // for the new one.
  picker.folders["s"] = [storedRow("new 999"), ...storedRows(300)];
  answer(0);
  await opened;
  expect(picker.names()).toHaveLength(200);
  expect(picker.names()[0]).toBe("new 999");
  await picker.readAll();
  expect(picker.names()).toHaveLength(301);
  expect(picker.hasMore.value).toBe(false);
});

// ret 0 gives "empty"; the rejected Error has no code, so it falls back to -1 and ends as "failed"
// like the third case.
test.each([
  { name: "an empty folder", ret: async () => 0, want: "empty" },
  { name: "a refused one", ret: async () => DriveResult.notAllowed, want: "refused" },
  { name: "one whose list the server can't give", ret: async () => -1, want: "failed" },
  { name: "a call that fails", ret: () => Promise.reject(new Error("gone")), want: "failed" },
])("says what is wrong with a folder without rows: $name", async ({ ret, want }) => {
  const picker = openPicker({ s: [] });
  picker.server.answer = ret;
  await picker.open({ topId: "s" });
  expect(picker.state.value).toBe(want);
  picker.server.answer = async () => 0;
  picker.folders["s"] = storedRows(1);
  await picker.retry();
  expect(picker.names()).toHaveLength(1);
});

test("a late answer of a folder that was left changes nothing", async () => {
  const picker = openPicker({ s: [folderRow("s_d1")], s_d1: storedRows(3) });
  const answers: Array<(ret: number) => void> = [];
  picker.server.answer = () => new Promise((resolve) => answers.push(resolve));
  void picker.open({ topId: "s" });
  await flushPromises();
  void picker.open(row(picker, "s_d1"));
  await flushPromises();
  // visits has moved from 1 to 2, so open() drops this reply before it can touch failure or path.
  answers[0]?.(-1);
  await flushPromises();
  expect(picker.names()).toHaveLength(3);
  expect(picker.path.value.map(({ folderid }) => folderid)).toEqual(["s", "s_d1"]);

  // back() opens the space again and so waits for a server reply that isn't given; the race goes
  // on as soon as the stored rows are in.
  await Promise.race([picker.back(), flushPromises()]);
  expect(picker.directory.value).toEqual({ topId: "s", id: "s" });
  await picker.back();
  answers.forEach((answer) => answer(-1));
  await flushPromises();
  expect([picker.directory.value, picker.names(), picker.state.value]).toEqual([undefined, [], "empty"]);
});

test("folders that are moved themselves can be neither chosen nor opened", async () => {
  const picker = openPicker({ s: [folderRow("s_d1"), folderRow("s_d2")] }, { barredIds: new Set(["s_d1"]) });
  await picker.open({ topId: "s" });
  picker.choose(row(picker, "s_d1"));
  await picker.open(row(picker, "s_d1"));
  expect([picker.directory.value?.id, picker.chosen.value]).toEqual(["s", []]);
  picker.choose(row(picker, "s_d2"));
  expect(picker.chosen.value).toHaveLength(1);
});

// With several allowed, a second click takes a row out again: a1, s_d3, b2, a1 leaves s_d3 and b2.
// With one allowed, a click on a row of the wrong kind empties the choice.
test.each([
  { selectType: "dir", mutliSelect: false, clicks: ["s_d3", "s_d4"], want: ["s_d4"] },
  { selectType: "dir", mutliSelect: false, clicks: ["s_d3", "a1"], want: [] },
  { selectType: "file", mutliSelect: false, clicks: ["s_d3", "a1", "b2"], want: ["b2"] },
  { selectType: "file", mutliSelect: true, clicks: ["a1", "b2", "s_d3"], want: ["a1", "b2"] },
  { selectType: "all", mutliSelect: true, clicks: ["a1", "s_d3", "b2", "a1"], want: ["s_d3", "b2"] },
] as const)("clicks choose what is asked for: $selectType, $clicks", async ({ clicks, want, ...options }) => {
  const picker = openPicker({ s: [storedRow("a1"), storedRow("b2"), folderRow("s_d3"), folderRow("s_d4")] }, options);
  await picker.open({ topId: "s" });
  for (const name of clicks) picker.choose(row(picker, name));
  expect(picker.chosen.value.map(({ name }) => name)).toEqual(want);
});

test("rights are unknown until they are read", async () => {
  let answer = (_rights: readonly number[]): void => {};
  const picker = openPicker({ closed: [] }, { readRights: () => new Promise((resolve) => (answer = resolve)) });
  await picker.open({ topId: "closed" });
  // open() doesn't wait for the rights, so it can end before they are in; undefined has to stay
  // apart from false, which means read and not granted.
  expect(picker.isAllowed("closed", 22)).toBeUndefined();
  answer([12]);
  await flushPromises();
  expect([picker.isAllowed("closed", 22), picker.isAllowed("closed", 12)]).toEqual([false, true]);
});
