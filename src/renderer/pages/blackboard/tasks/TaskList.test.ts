/*
 * Mounts the task list on a made-up task server and works it by mouse and keyboard. The server can
 * refuse a request, hold back an answer or lose it, and the tests check what the member then sees
 * and what was sent. `open` lets a test set up the server before the list first reads from it.
 * Order matters around `server.changes()`, since asking for the changes also clears them.
 */
import { flushPromises } from "@vue/test-utils";
import { afterEach, expect, test, vi } from "vitest";
import { h, shallowRef } from "vue";
import type { TaskCells } from "@/common/contract/taskRecords";
import { taskRequestKey } from "@/renderer/pages/blackboard/tasks/bbRendererRest";
import TaskList from "@/renderer/pages/blackboard/tasks/TaskList.vue";
import { createTaskServer } from "@/renderer/pages/blackboard/tasks/taskServer.fixture";
import { openTestPage } from "@/renderer/testPage.fixture";

// What one test leaves in the storage would otherwise shape the list of the next.
afterEach(() => localStorage.clear());

/**
 * Looks through the whole body, since the notice need not stand inside the list's own root.
 */
const isTold = () => vi.waitFor(() => expect(document.body.textContent).toContain("操作失败，请稍候重试"));

async function open(tasks: readonly TaskCells[], prepare = (_server: ReturnType<typeof createTaskServer>) => {}) {
  const server = createTaskServer(tasks);
  prepare(server);
  const isOnView = shallowRef(true);
  // When this turns false the list is unmounted, and mounted anew when it is true again; the
  // server keeps its tasks meanwhile.
  const list = () => isOnView.value && h(TaskList, { blackid: "7", listid: "3", MYVID: "1" });
  const { root } = await openTestPage(list, { prepare: ({ app }) => void app.provide(taskRequestKey, server.request) });
  const press = async (text: string): Promise<void> => {
    const buttons = [...document.querySelectorAll<HTMLElement>("button, [role^=menuitem]")];
    // Takes the last match in the document: a test may have two lists open, and the later one is
    // meant.
    buttons.findLast((button) => (button.getAttribute("aria-label") ?? button.textContent).trim() === text)!.click();
    await flushPromises();
  };
  const mark = async (title: string): Promise<void> => {
    root.querySelector<HTMLElement>(`[role=checkbox][aria-label="${title}"]`)!.click();
    await flushPromises();
  };
  const field = (): HTMLTextAreaElement => root.querySelector("textarea")!;
  return {
    server,
    root,
    show: async (isShown: boolean): Promise<void> => {
      isOnView.value = isShown;
      await flushPromises();
    },
    press,
    mark,
    field,
    titles: () => [...root.querySelectorAll(".bb_task_title")].map((title) => title.textContent),
    type: async (text: string): Promise<void> => {
      field().focus();
      field().value = text;
      field().dispatchEvent(new Event("input"));
      await flushPromises();
    },
    enter: async (init: KeyboardEventInit = {}): Promise<void> => {
      field().dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", cancelable: true, ...init }));
      await flushPromises();
    },
  };
}

test("a task that is done leaves the open ones, and one that the server refuses to mark stays and says so", async () => {
  const { server, mark, titles, root } = await open([{ title: "封样" }, { title: "复测" }]);
  server.refuseNext();
  await mark("封样");
  expect(titles()).toEqual(["封样", "复测"]);
  expect(root.querySelector("[aria-checked=true]")).toBeNull();
  await isTold();

  // Clears what was recorded up to here, so that the check below sees the second attempt alone.
  server.changes();
  await mark("封样");
  expect(titles()).toEqual(["复测"]);
  expect(server.changes()).toEqual([
    ["modifybbtask", { black_id: "7", table_id: "3", row_id: "1", opers: [{ column_id: "c2", status_value: 1 }] }],
  ]);
});

test("a double click marks one task, though the next one lies under the pointer by then", async () => {
  const { titles, root } = await open([{ title: "封样" }, { title: "复测" }]);
  for (const detail of [1, 2]) {
    // The checkbox is looked up anew for each click, so the second one, with `detail` 2, lands on
    // "复测", which has moved up. It must be taken as the rest of the double click.
    root.querySelector("[role=checkbox]")!.dispatchEvent(new MouseEvent("click", { detail, bubbles: true }));
    await flushPromises();
  }
  expect(titles()).toEqual(["复测"]);
});

test("tasks that are typed in a row are made one after the other, and none while a word is being composed", async () => {
  const { server, type, enter, field, titles } = await open([]);
  await type("  ");
  await enter();
  await type("封样");
  // This Enter belongs to the input method, which uses it to accept a word.
  await enter({ isComposing: true });
  await enter({ shiftKey: true });
  expect(server.changes()).toEqual([]);

  const answer = server.hold();
  await enter();
  // The field is empty again by now, so a second Enter must not make the task twice.
  await enter();
  await type("复测");
  await enter();
  await type("还没写完");
  // "复测" waits until "封样" is answered. This check clears the record, so the single change counted
  // further down is that of "复测".
  expect(server.changes()).toHaveLength(1);
  answer();
  await vi.waitFor(() => expect(titles()).toEqual(["封样", "复测"]));
  expect(server.changes()).toHaveLength(1);
  expect(field().value).toBe("还没写完");
});

test("a new task that is refused stands in its field again, or above what was typed since", async () => {
  const { server, type, enter, field, titles, root } = await open([]);
  await type("封样");
  server.refuseNext();
  await enter();
  expect(field().value).toBe("封样");
  await isTold();

  // This time something else is typed before the refusal arrives. The refused text can't go back
  // without overwriting it, so it waits in a row above the field.
  const answer = server.hold();
  server.refuseNext();
  await enter();
  await type("复测");
  answer();
  await vi.waitFor(() => expect(root.querySelector(".bb_leaving:not(.is-sending)")?.textContent).toContain("封样"));
  expect(field().value).toBe("复测");
  // One Enter sends both, the waiting one first.
  await enter();
  await vi.waitFor(() => expect(titles()).toEqual(["封样", "复测"]));
});

test("a new task whose answer was lost is not made twice", async () => {
  const { server, type, enter, titles, root, show } = await open([]);
  await type("封样");
  server.loseNextAnswer();
  await enter();
  await isTold();
  // Unlike a refusal, a lost answer leaves open whether the task exists, so the text stays in its
  // row.
  expect(root.querySelector(".bb_leaving")?.textContent).toContain("封样");
  await type("复测");
  server.loseNextAnswer();
  await enter();
  await vi.waitFor(() => expect(root.querySelector(".bb_leaving:not(.is-sending)")?.textContent).toContain("复测"));
  // Opening the list afresh shows each title once and leaves no row waiting.
  await show(false);
  await show(true);
  expect(titles()).toEqual(["封样", "复测"]);
  expect(root.querySelector(".bb_leaving")).toBeNull();
});

test("the list opens as the member has left it", async () => {
  const tasks = [{ title: "赵" }, { title: "安", status: 1 }, { title: "包" }];
  const first = await open(tasks);
  await first.press("未完成");
  await first.press("所有任务");
  await first.press("排序");
  await first.press("标题");
  // "安" is done and shows because of the choice of all tasks; the titles follow their
  // pronunciation: an, bao, zhao.
  expect(first.titles()).toEqual(["安", "包", "赵"]);
  expect(first.root.textContent).toContain("按标题排序");

  const next = await open(tasks);
  expect(next.titles()).toEqual(["安", "包", "赵"]);
  await next.press("标题"); // the button says so now
  // Choosing the title again lifts the sorting: 赵, 安, 包 is the order in which the tasks were
  // given, while a reversed one would be 赵, 包, 安.
  await next.press("标题");
  expect(next.titles()).toEqual(["赵", "安", "包"]);
});

test("a list that can't be read is not an empty one", async () => {
  // Timers stand still, so no timed retry can fill the list before the failure is checked.
  vi.useFakeTimers();
  try {
    const { root, press, titles } = await open([{ title: "封样" }], (server) => server.refuseNext());
    expect(root.textContent).toContain("内容加载失败");
    expect(root.textContent).not.toContain("暂无任务");
    await press("重新加载");
    expect(titles()).toEqual(["封样"]);
  } finally {
    vi.useRealTimers();
  }
});
