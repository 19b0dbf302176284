/*
 * Mounts the task page against a task server that lives in the test, and acts on it as a member
 * and as a colleague would. `open` ties the parts together: requests reach that server through
 * `taskRequestKey`, posts come from the `service` answers, and pushes travel over the board's
 * `$bus`. The helpers that act on the page let pending promises run before a test goes on. Reading
 * `server.changes()` also empties it, so a test calls it once and drops the result just before the
 * step whose requests it compares.
 */
import type { Editor } from "@tiptap/core";
import { flushPromises } from "@vue/test-utils";
import { expect, test, vi } from "vitest";
import { h, provide, shallowRef } from "vue";
import type { BlackboardInfo, BlackboardPost } from "@/common/contract/boardRecords";
import type { ChangedTaskRow, TaskCells } from "@/common/contract/taskRecords";
import { openBoardPage } from "@/renderer/pages/blackboard/boardPage.fixture";
import { taskRequestKey } from "@/renderer/pages/blackboard/tasks/bbRendererRest";
import TaskPage from "@/renderer/pages/blackboard/tasks/TaskPage.vue";
import { createTaskServer } from "@/renderer/pages/blackboard/tasks/taskServer.fixture";
import { useTaskBoard } from "@/renderer/pages/blackboard/tasks/useTaskBoard";

/** Opens the first task of board 7. */
async function open(tasks: readonly TaskCells[], posts: Readonly<Record<string, Partial<BlackboardPost>>> = {}) {
  const server = createTaskServer(tasks);
  // A ref, so that `goTo` can lead the same mounted page to another task, which is how a task is
  // left here.
  const taskid = shallowRef("1");
  const page = {
    setup() {
      // With this `useTaskRequest` finds the test's server, and neither fetches nor signs in.
      provide(taskRequestKey, server.request);
      return () => h(TaskPage, { id: "7", listid: "3", taskid: taskid.value });
    },
  };
  const info = { blackboard_id: "7", name: "试产", follow_vids: { vids: ["1"] } } as unknown as BlackboardInfo;
  const { root, board } = await openBoardPage(page, {
    prepare: ({ store }) => {
      // The member is "1", who is also among the `follow_vids` of the board above.
      store.commit("setWHOAMI", "1");
      store.commit("setBlackboardList", [{ info }]);
    },
    // Other methods, and post ids that a test hasn't listed, are answered without a post.
    service: (method, [of]) =>
      method === "BlackboardManager.getBlackboardPostInfo" ? { post: posts[(of as { postid: string }).postid] } : undefined,
  });
  await flushPromises();
  // Drops what opening the page has recorded, so that tests see only what their own steps send.
  server.changes();

  // The `!` only quiets the type checker: the result is null while nothing matches, which is why
  // some tests read it with `?.`.
  const find = <Found extends HTMLElement = HTMLElement>(selector: string): Found => root.querySelector<Found>(selector)!;
  return {
    server,
    root,
    find,
    // Searches the whole document, since lists and menus may open outside `root`. The last match
    // wins: when an open list repeats the label of the button that opened it, the entry is clicked
    // and not the button.
    click: async (label: string): Promise<void> => {
      const buttons = [...document.querySelectorAll<HTMLElement>("button, [role^=menuitem]")];
      buttons.findLast((button) => (button.getAttribute("aria-label") ?? button.textContent).trim() === label)!.click();
      await flushPromises();
    },
    // Replaces the whole text of the field, as a single input event, and doesn't add to what is
    // there.
    type: async (selector: string, text: string): Promise<void> => {
      find<HTMLInputElement>(selector).value = text;
      find(selector).dispatchEvent(new Event("input"));
      await flushPromises();
    },
    enter: async (selector: string): Promise<void> => {
      find(selector).dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", cancelable: true, bubbles: true }));
      await flushPromises();
    },
    // Tells of a changed row as the board does, with the row as JSON text inside the notice. With
    // an `id` alone it carries no new values.
    push: async (row: Partial<ChangedTaskRow>): Promise<void> => {
      const json_data = JSON.stringify({ table_id: "3", ...row });
      board.$bus.emit("TASKLIST_TASK_CHANGE", { blackid: "7", "hxblackboardbroker.task_list": { json_data } });
      await flushPromises();
    },
    // The notice that a discussion has begun, which `useDiscussion` hears and passes to its
    // `take`.
    begin: async (discuss_post_id: string): Promise<void> => {
      const json_data = JSON.stringify({ id: "1", table_id: "3", discuss_post_id });
      board.$bus.emit("TASKLIST_DISCUSS_CREATE", { blackid: "7", "hxblackboardbroker.task_list": { json_data } });
      await flushPromises();
    },
    goTo: async (id: string): Promise<void> => {
      taskid.value = id;
      await flushPromises();
    },
  };
}

/**
 * A recorded request that changes one cell of the first task. The tests compare whole lists of
 * these, so one request too many fails as well.
 */
const change = (column: string, value: object) => [
  "modifybbtask",
  { black_id: "7", table_id: "3", row_id: "1", opers: [{ column_id: column, ...value }] },
];

test("what somebody types in the title survives a colleague's change, and is trimmed only in the end", async () => {
  const { server, find, click, type, enter, push, root } = await open([{ title: "封样", priority: 1 }]);
  await click("封样");
  await type("textarea", "封样 and ");
  // The colleague's change goes straight to the server, past the page, which learns of it only by
  // the push below. Emptying the record afterwards keeps it apart from what the page sends.
  await server.request("modifybbtask", {
    black_id: "7",
    table_id: "3",
    row_id: "1",
    opers: [{ column_id: "c6", priority_value: 4 }],
  });
  server.changes();
  await push({ id: "1" });
  expect(root.textContent).toContain("紧急");
  // The space at the end must still be there: trimming during the update would take it from under
  // the typing member.
  expect(find<HTMLTextAreaElement>("textarea").value).toBe("封样 and ");
  await enter("textarea");
  expect(server.changes()).toEqual([change("c0", { text_value: "封样 and" })]);
  expect(root.textContent).toContain("封样 and");
});

test("a title that can't be saved stays in its open field, and is tried again when the task is left", async () => {
  const { server, click, type, enter, goTo, find } = await open([{ title: "封样" }, { title: "复测" }]);
  await click("封样");
  await type("textarea", "封样二");
  server.refuseNext();
  await enter("textarea");
  await vi.waitFor(() => expect(find<HTMLTextAreaElement>("textarea")?.value).toBe("封样二"));
  // Forgets the refused attempt, so that the request compared below can only come from leaving the
  // task.
  server.changes();
  await goTo("2");
  expect(server.changes()).toEqual([change("c0", { text_value: "封样二" })]);
});

// After Escape nothing may be left to save. The move to the second task proves it, because leaving
// is what would send a title that is still waiting.
test("Escape brings the old title back, also when the server has refused the new one", async () => {
  const { server, click, type, enter, goTo, find } = await open([{ title: "封样" }, { title: "复测" }]);
  await click("封样");
  await type("textarea", "封样二");
  server.refuseNext();
  await enter("textarea");
  await vi.waitFor(() => expect(find("textarea")).not.toBeNull());
  server.changes();
  find("textarea").dispatchEvent(new KeyboardEvent("keydown", { key: "Escape" }));
  await flushPromises();
  expect(find(".bb_task_heading").textContent.trim()).toBe("封样");
  await goTo("2");
  expect(server.changes()).toEqual([]);
});

test("a change shows at once, and goes back when the server refuses it", async () => {
  const { server, click, root } = await open([{ title: "封样", priority: 1 }]);
  // Holds the server's answers until `answer()` is called, so the new priority seen below can't
  // come from a reply.
  const answer = server.hold();
  await click("低");
  await click("紧急");
  expect(root.textContent).toContain("紧急");
  // Has to come before `answer()`: the request is still held, and is refused once it is let go.
  server.refuseNext();
  answer();
  // The message is looked for in the whole body, as it needn't be inside the page's root.
  await vi.waitFor(() => expect(document.body.textContent).toContain("操作失败，请稍候重试"));
  expect(root.textContent).toContain("低");
  await click("低"); // opens the list
  // Choosing the value that is already set clears it, hence the empty `priority_value` below.
  await click("低");
  expect(server.changes().at(-1)).toEqual(change("c6", { priority_value: "" }));
});

// Taking the field away can end the typing a second time, after Enter has already done so. The
// exact list shows that one request went out, and that it carries the old tags together with the
// new one.
test("Enter makes one tag, though it also takes the field away", async () => {
  const { server, click, type, enter } = await open([{ title: "封样", tags: ["结构"] }]);
  await click("添加标签");
  await type("input", "认证");
  await enter("input");
  expect(server.changes()).toEqual([change("c5", { tag_values: ["结构", "认证"] })]);
});

test("a task that a colleague deletes says so, and stays between its neighbours until it is left", async () => {
  const { push, goTo, root } = await open([{ title: "封样" }, { title: "复测" }]);
  await push({ id: "1", is_deleted: true });
  expect(root.textContent).toContain("任务已删除");
  const before = () => root.querySelector<HTMLButtonElement>('[aria-label="上一个"]')!.disabled;
  await goTo("2");
  expect(root.textContent).toContain("复测");
  // Task 1 was kept only while it was on view. Now that it is left, task 2 has nothing before it.
  expect(before()).toBe(true);
});

test("notes that somebody is writing stay on view when their task is deleted", async () => {
  const { push, click, root, find } = await open([{ title: "封样" }]);
  await click("添加备注");
  const text = find<HTMLElement & { readonly editor: Editor }>(".bb_taskNotes .ProseMirror");
  text.editor.commands.insertContent("半句");
  await push({ id: "1", is_deleted: true });
  expect(root.textContent).toContain("任务已删除");
  // Gives false, and not the text, if the element has left the page, so this checks that the very
  // same editor is still there and still holds the words.
  expect(text.isConnected && text.textContent).toBe("半句");
  expect(text.getAttribute("contenteditable")).toBe("false");
});

test("a discussion begins once, and shows by the server's answer, without a push", async () => {
  const { server, click, type, enter, root } = await open([{ title: "封样" }], {
    77: { postid: "77", flag: 0, feature: { replynums: 4 } },
  });
  await click("讨论");
  await enter("textarea");
  // Enter in an empty field only brings a message, and no request.
  expect(server.changes()).toEqual([]);
  await type("textarea", "谁在场？");
  const answer = server.hold();
  await enter("textarea");
  // The first Enter has moved the text out of the field and its request is still held. The second
  // finds no text and a sending under way, so no second discussion is created.
  await enter("textarea");
  answer();
  await flushPromises();
  expect(server.changes()).toEqual([
    ["createbbtaskdiscuss", { black_id: "7", table_id: "3", row_id: "1", discuss_content: "谁在场？" }],
  ]);
  // The post has 4 replies, and the first message counts too: 4 + 1 = 5.
  await vi.waitFor(() => expect(root.querySelector(".bb_task_discuss")?.textContent.trim()).toBe("5"));
});

test.each([
  { name: "the first word is on its way", isSent: true, postid: "77" },
  { name: "a colleague begins the discussion", isSent: false, postid: "78" }, // drafts outlive a test
])("what is typed while $name becomes the draft of a reply, and is written on", async ({ isSent, postid }) => {
  const { server, click, type, enter, find, begin } = await open([{ title: "封样" }], { [postid]: { postid, flag: 0 } });
  await click("讨论");
  const answer = server.hold();
  if (isSent) {
    await type("textarea", "谁在场？");
    await enter("textarea");
  }
  // The focus matters: `handOver` opens the reply field for writing only if the first field had
  // the keyboard, and the last expectation follows from that.
  find("textarea").focus();
  await type("textarea", "另外");
  answer();
  if (!isSent) await begin(postid);
  // The handing over waits for a running send by looking again every 50 ms, so flushing promises
  // may not be enough here.
  await vi.waitFor(() => expect(find(".post_detail .ProseMirror")?.textContent).toBe("另外"));
  await vi.waitFor(() => expect(document.activeElement).toBe(find(".post_detail .ProseMirror")));
});

// The task goes on naming post 66 after its deletion. `take` ignores an id it has already taken,
// so a change of the row doesn't bring the lost discussion back over what is being typed.
test("where the old discussion was deleted a new one can begin, whatever colleagues change meanwhile", async () => {
  const { click, type, find, push } = await open([{ title: "封样", discuss_post_id: "66" }], { 66: { postid: "66", flag: 3 } });
  await click("讨论");
  await type("textarea", "谁在场？");
  await push({ id: "1" });
  expect(find<HTMLTextAreaElement>("textarea").value).toBe("谁在场？");
});

test("the members of a board are known also when a link leads straight to its tasks", async () => {
  const info = { blackboard_id: "7", name: "试产" } as BlackboardInfo; // as the member's list has it
  const page = {
    setup() {
      // Only the composable is mounted, and its members are rendered as text. The listed board has
      // no `follow_vids`, so "1,2" can only come from the `getBlackboardInfo` answer.
      const { board } = useTaskBoard(() => "7");
      return () => board.value?.follow_vids?.vids.join();
    },
  };
  const { root } = await openBoardPage(page, {
    service: (method) =>
      method === "BlackboardManager.getBlackboardInfo"
        ? { info: { info: { ...info, follow_vids: { vids: ["1", "2"] } } } }
        : undefined,
    prepare: ({ store }) => store.commit("setBlackboardList", [{ info }]),
  });
  await vi.waitFor(() => expect(root.textContent).toBe("1,2"));
});
