/*
 * Mounts the board page together with `useBoardChanges`, lets a push announce that board 1 has
 * changed, and checks that the member is led away and told why. Each row of the table changes one
 * fact about the board, and the service answers with the changed record.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test, vi } from "vitest";
import { h } from "vue";
import BoardPage from "@/renderer/pages/blackboard/BoardPage.vue";
import { openBoardPage } from "@/renderer/pages/blackboard/boardPage.fixture";
import { useDrafts } from "@/renderer/pages/blackboard/components/messageEditor/useDrafts";
import { useBoardChanges } from "@/renderer/pages/blackboard/frame/useBoardChanges";
import { boardRoute } from "@/renderer/pages/blackboard/boardRoute";

test.each([
  { is: { has_deleted: true }, told: "该dez已被删除" },
  { is: { is_archived: true }, told: "该dez已归档" },
  { is: { follow_vids: { vids: ["8"] } }, told: "你已不是该dez的成员" },
])("whoever reads a board that a colleague takes away is told: $told", async ({ is, told }) => {
  // Member 7 belongs to the board at first; the third row replaces the list by one without them,
  // the others keep it.
  const info = { blackboard_id: "1", name: "board", follow_vids: { vids: ["7", "8"] }, ...is };
  const reader = {
    setup() {
      useBoardChanges();
      // A half-written post for board 1 is there before the board is lost.
      useDrafts()
        .at({ blackid: "1" })
        .writing.value.put([{ text: "半句" }]);
      return () => h(BoardPage);
    },
  };
  const { app, board, root } = await openBoardPage(reader, {
    service: (method) => (method.endsWith("getBlackboardInfo") ? { info: { info } } : undefined),
    prepare: ({ store }) => store.commit("setWHOAMI", "7"),
  });
  const router = app.config.globalProperties.$router;
  await router.push(boardRoute("1"));
  await flushPromises();
  board.$bus.emit("BLACKBOARD_CHANGE", { blackid: "1" });
  await vi.waitFor(() => expect(document.body.textContent).toContain(told));
  // "0" is the route without a board.
  expect(router.currentRoute.value.params["id"]).toBe("0");
  for (const text of [told, "半句"]) expect(root.textContent).toContain(text); // what they were writing there, and why it can't go there
});
