/*
 * Checks when notes that somebody is writing get saved, and when a colleague's notes take their
 * place. `write` mounts the notes of a fresh task and types into them. `notes` stands for what the
 * task holds, `save` writes to it as the server would, and `isOpen` takes the component off the
 * page and puts it back.
 */
import type { Editor } from "@tiptap/core";
import { flushPromises } from "@vue/test-utils";
import { expect, test, vi } from "vitest";
import { h, shallowRef } from "vue";
import type { TaskCells } from "@/common/contract/taskRecords";
import TaskNotes from "@/renderer/pages/blackboard/tasks/detail/TaskNotes.vue";
import { openTestPage } from "@/renderer/testPage.fixture";

vi.mock("@/renderer/platform/keptTexts", () => import("@/renderer/platform/keptTexts.fixture"));
/**
 * Gives each `write` a task of its own, so that texts kept for one task can't turn up in the next.
 */
let lastId = 0;

/** A task whose notes somebody has begun to change. */
async function write(text: string, before: TaskCells["remarks"] = "旧的\n备注") {
  const notes = shallowRef(before);
  const isOpen = shallowRef(true);
  const saved: string[] = [];
  let answer = Promise.resolve();
  const props = { taskId: String(++lastId), board: undefined, fetchNotes: async () => notes.value };
  const save = async (value: string): Promise<boolean> => {
    // Reads `answer` when the saving starts, so `hold` must be called before the step that saves.
    await answer;
    saved.push((JSON.parse(value) as { readonly abstract: string }).abstract);
    notes.value = value;
    return true;
  };
  const page = await openTestPage(() => isOpen.value && h(TaskNotes, { ...props, notes: notes.value, save }), {});
  const element = page.root.querySelector<HTMLElement & { readonly editor: Editor }>(".ProseMirror")!;
  element.click();
  await flushPromises();
  // Position 1 is the start of the first paragraph, so the new text stands before the old.
  element.editor.commands.insertContentAt(1, text);
  await flushPromises();
  const press = async (name: string): Promise<void> => {
    [...document.querySelectorAll("button")].find(({ textContent }) => textContent.trim() === name)!.click();
    await flushPromises();
  };
  return {
    notes,
    saved,
    press,
    shown: () => page.root.querySelector<HTMLElement>(".ProseMirror")!.innerText,
    leave: () => ((isOpen.value = false), flushPromises()),
    comeBack: () => ((isOpen.value = true), flushPromises()),
    hold(): () => void {
      let release = (): void => {};
      // The promise runs its function at once, so `release` is already the real one when it is
      // returned.
      answer = new Promise((resolve) => (release = resolve));
      return release;
    },
  };
}

test("notes that are being written are saved when their task is left, but not over a colleague's", async () => {
  const task = await write("新，");
  await task.leave();
  // The abstract is one line: the line break of the old notes has become a space.
  expect(task.saved).toEqual(["新，旧的 备注"]);

  const other = await write("新，");
  // Nothing is flushed before leaving, so the component goes without being given these notes as a
  // prop. Only `fetchNotes` can still tell it of them.
  other.notes.value = "同事的";
  await other.leave();
  expect(other.saved).toEqual([]);
});

test("a colleague's notes wait while somebody writes, who is asked before theirs take the place", async () => {
  const task = await write("新，");
  task.notes.value = "同事的";
  await flushPromises();
  expect(task.shown()).toContain("新，旧的");
  await task.press("完成");
  expect(document.body.textContent).toContain("备注已有新内容");
  expect(task.saved).toEqual([]);
  await task.press("保存");
  expect(task.saved).toEqual(["新，旧的 备注"]);

  const dropped = await write("新，");
  await dropped.press("取消");
  await dropped.leave();
  expect(dropped.saved).toEqual([]);
});

test("notes that were being saved when their task was left don't hide a colleague's newer ones", async () => {
  const task = await write("新，");
  const release = task.hold();
  await task.press("完成");
  await task.leave();
  release();
  await vi.waitFor(() => expect(task.saved).toEqual(["新，旧的 备注"]));
  // Must come after the wait above, since `save` also sets `notes` and would overwrite the
  // colleague's text.
  task.notes.value = "同事的";
  await task.comeBack();
  await vi.waitFor(() => expect(task.shown()).toBe("同事的"));
});
