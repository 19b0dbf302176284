/*
 * Sends transfer events over the bridge and checks what the member sees: changed rows, and boxes
 * about lacking room or colliding edits. Most tests use a component that renders nothing and just
 * sets up the three composables, with the rows kept in a ref of the test. The last one opens the
 * files view instead, to see that the alerts are in place there too.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test, vi } from "vitest";
import { defineComponent, shallowRef } from "vue";
import type { MissionRecord } from "@/common/contract/missionManager";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { openFilesOnView } from "@/renderer/files/filesOnView.fixture";
import { storedRow } from "@/renderer/files/folder/folders.fixture";
import { mergeRows } from "@/renderer/files/folder/mergeRows";
import { useConflictAlerts } from "@/renderer/files/transfers/useConflictAlerts";
import { useFullAlerts } from "@/renderer/files/transfers/useFullAlerts";
import { useTransferRows } from "@/renderer/files/transfers/useTransferRows";
import { openTestPage } from "@/renderer/testPage.fixture";

/**
 * A transfer that is nearly done: 990 of 1000 bytes give the progress "99", and a speed of 2048 is
 * shown as "2 KB".
 */
const mission = (fileItemId: number, fields: Partial<MissionRecord> = {}) => ({
  fileItemId,
  fileItemRemoteId: "",
  transformState: 3,
  transformSubState: 10,
  size: 1000,
  syncByteCount: 990,
  speed: 2048,
  ...fields,
});

async function open() {
  const rows = [storedRow("1.txt"), storedRow("2.txt"), storedRow("3.txt")];
  const children = shallowRef<readonly UIFileItem[]>([]);
  const jumps: unknown[] = [];
  const Page = defineComponent(() => {
    useConflictAlerts({ jumpToFilePos: (place) => jumps.push(place) });
    useFullAlerts();
    useTransferRows({
      directory: shallowRef({ id: "d", topId: "s" }),
      // A change that returns nothing for a row takes that row out, since `flatMap` flattens the
      // empty array away.
      changeRows: (change) => void (children.value = children.value.flatMap((row) => change(row) ?? [])),
    });
    return () => null;
  });
  const page = await openTestPage(Page, {});
  children.value = mergeRows([], rows, {});
  const boxes = () => document.querySelectorAll("[role=dialog], [role=alertdialog]").length;
  const press = async (text: string) => {
    [...document.querySelectorAll("button")].find((button) => button.textContent?.trim() === text)?.click();
    await flushPromises();
  };
  return { ...page, children, jumps, boxes, press };
}

test("rows follow their transfers, others stay the same objects, and an upload that is given up leaves no row", async () => {
  const { bridge, children } = await open();
  const before = children.value;
  // Record 2 alone may alter a row: 3 is marked as a save-as mission, and 9 has no row here.
  // Untouched rows must stay the same objects, which is why they are compared by identity.
  bridge.emit("MissionManagerSyncing", [mission(2), mission(3, { isSaveAsMission: true }), mission(9)]);
  expect(children.value[1]).toMatchObject({ progress: "99", formatSpeed: "2 KB", transformSubState: 10 });
  expect([children.value[0] === before[0], children.value[2] === before[2]]).toEqual([true, true]);

  // The record that has a remote id keeps its row; the other one stands for an upload given up,
  // and its row goes.
  bridge.emit("MissionManagerDelete", [mission(1, { fileItemRemoteId: "id" }), mission(2)]);
  expect(children.value.map(({ name }) => name)).toEqual(["1.txt", "3.txt"]);
});

test("of whatever finds no room the member hears once", async () => {
  const { bridge, boxes, press } = await open();
  // Fake timers start after the page is open, so the quiet time below passes only as far as the
  // test advances it.
  vi.useFakeTimers();
  const full = [mission(1, { transmitErrorCode: -60204 }), mission(2, { transmitErrorCode: -60204 })];
  bridge.emit("MissionManagerError", full);
  await flushPromises();
  expect(boxes()).toBe(1);
  await press("确认");
  vi.advanceTimersByTime(1_000);
  // The count after confirming is the measure, not zero, so the loop checks just that no further
  // box is added.
  const closed = boxes();
  // Reports come 1, 7 and 13 seconds after the confirmation, for full storage and a full disk
  // alike, and none opens a box. The next comes 16 seconds after the last of these and is told
  // again.
  for (const _stillFull of [1, 2, 3]) {
    bridge.emit("MissionManagerError", full);
    bridge.emit("insufficientDiskSpace");
    await flushPromises();
    expect(boxes()).toBe(closed);
    vi.advanceTimersByTime(6_000);
  }
  vi.advanceTimersByTime(10_000);
  bridge.emit("MissionManagerError", full);
  await flushPromises();
  vi.useRealTimers();
  expect(document.body.textContent).toContain("当前企业容量使用已达上限");
  expect(boxes()).toBeGreaterThan(0);
});

test("edits that collided with a colleague's are told one by one, and lead to the member's own versions", async () => {
  const { bridge, boxes, jumps, press } = await open();
  const other = { file_id: "f", father_id: "d", space_id: "s", name: "a.txt", update_name: "李文博" };
  // Both collisions arrive before the first box is answered, so the second has to wait its turn.
  // The box names the file of the first record, while its button leads to the place of the second,
  // the member's own version.
  bridge.emit("MissionManagerConflict", other, { ...other, file_id: "own", name: "a(1).txt" });
  bridge.emit("MissionManagerConflict", { ...other, name: "b.txt" }, { ...other, file_id: "own b" });
  await flushPromises();
  expect(boxes()).toBe(1);
  expect(document.body.textContent).toContain('对"a.txt"的修改与李文博产生冲突');
  await press("查看文件位置");
  await expect.poll(() => jumps).toEqual([{ id: "own", parentId: "d", topId: "s" }]);
  // Following the button also settles the first box, and the waiting collision takes its place.
  expect(document.body.textContent).toContain('对"b.txt"的修改');
});

test("a collision is told whatever list of files is on view", async () => {
  // No alert is set up by hand here: the message can appear only if opening the view brings the
  // listener along.
  const { bridge } = await openFilesOnView([]);
  const other = { file_id: "f", father_id: "d", space_id: "s", name: "b.txt", update_name: "李文博" };
  bridge.emit("MissionManagerConflict", other, other);
  await flushPromises();
  expect(document.body.textContent).toContain('对"b.txt"的修改与李文博产生冲突');
});
