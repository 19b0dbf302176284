/*
 * Mounts the left bar in a board page with two made-up boards and checks what its entries do and
 * show. The first test follows the state of an edited post through clicks on entries, the second
 * compares the unread marks of two boards that differ only in the member's settings. Both feed the
 * bar through the answer to getBlackboardList.
 */
import { flushPromises } from "@vue/test-utils";
import { h } from "vue";
import { expect, test } from "vitest";
import type { BlackboardInfo } from "@/common/contract/boardRecords";
import { openBoardPage } from "@/renderer/pages/blackboard/boardPage.fixture";
import LeftBar from "@/renderer/pages/blackboard/frame/LeftBar.vue";
import { samplePost } from "@/renderer/pages/blackboard/post/post.fixture";
import { boardRoute } from "@/renderer/pages/blackboard/boardRoute";

test("a post that is being edited stays so after a click on its own board, and not after one on another", async () => {
  const boards = ["1", "2"].map((id) => ({ blackboard_id: id, name: `board ${id}`, lastpost_usec: "0" }) as BlackboardInfo);
  const { app, root, board } = await openBoardPage(() => h(LeftBar, { update: {} as never }), {
    service: (method) =>
      method.endsWith("getBlackboardList") ? { list: boards.map((info) => ({ info, unread_count: 0 })) } : undefined,
  });
  const { blackboard: state } = board.store.state;
  // Board 1 must be on view before editing begins, so that the first click leads to where the
  // member already is.
  await app.config.globalProperties.$router.push(boardRoute("1"));
  board.store.commit("setEdtingMsg", samplePost());
  const click = async (id: string): Promise<void> => {
    root.querySelector<HTMLElement>(`[title="board ${id}"]`)!.click();
    await flushPromises();
  };
  await click("1");
  // A click on the board already on view must not throw the edit away.
  expect(state.edtingMsg).toBeDefined();
  await click("2");
  expect(state.edtingMsg).toBeUndefined();
});

test("a board whose posts the member wants no notice of has no red dot, but tells by its name that there are some", async () => {
  const boards = ["1", "2"].map((id) => ({ blackboard_id: id, name: `board ${id}`, lastpost_usec: "0" }) as BlackboardInfo);
  const { root, board } = await openBoardPage(() => h(LeftBar, { update: {} as never }), {
    service(method) {
      // Only board 2 has a setting of its own; board 1 has none and keeps the usual behaviour.
      if (method.endsWith("getBBUserConfig")) return { config: { configs: [{ bbid: "2", type: 3 }], lab: {} } };
      return method.endsWith("getBlackboardList") ? { list: boards.map((info) => ({ info, unread_count: 1 })) } : undefined;
    },
  });
  await board.actions.updateUserConfig();
  // Both boards are marked unread, so a missing badge can come only from the setting.
  for (const id of ["1", "2"]) board.store.commit("setUnreadIdMap", { id, hasUnread: true });
  await flushPromises();
  const entries = [...root.querySelectorAll(".is-unread")];
  // Two results show that both entries carry is-unread; the badge is there for board 1 and missing
  // for board 2.
  expect(entries.map((entry) => entry.querySelector(".nb_badge") !== null)).toEqual([true, false]);
});
