/*
 * Runs createBoardLists on a real store with a fake server that answers in pages. One test changes
 * the store between two pages, the other breaks off after the first page.
 */
import { expect, test } from "vitest";
import type { BlackboardInfo } from "@/common/contract/boardRecords";
import { createBoardLists } from "@/renderer/pages/blackboard/boardLists";
import { createBoardStore } from "@/renderer/pages/blackboard/boardStore";

const board = (blackboard_id: string, more: Partial<BlackboardInfo> = {}) =>
  ({ blackboard_id, name: blackboard_id, ...more }) as BlackboardInfo;

test("a list keeps what notices have changed while it was read, and the members that profiles have told", async () => {
  const store = createBoardStore();
  const follow_vids = { vids: ["1", "2"] };
  store.commit("setBlackboardList", [{ info: board("a", { follow_vids }) }, { info: board("left") }]);
  const pages = [
    ["a", "b"],
    ["left", "c"],
  ].map((ids) => ids.map((id) => ({ info: board(id), unread_count: 0 })));
  const lists = createBoardLists(store, {
    async getBlackboardList({ lastid }) {
      const at = Number(lastid);
      // The second request comes when the first page has been read, so these commits fall in the
      // middle of the reading: "left" is dropped before a page that still names it, and "joined"
      // stands in no page.
      if (at === 1) {
        store.commit("dropBlackboard", { id: "left", delOrArchived: false });
        store.commit("addBlackboardToList", { info: board("joined") });
      }
      // The id doubles as the page index: "0" gives the first page and last_id "1", and "1" gives
      // the second with has_more false.
      return { list: pages[at] ?? [], last_id: String(at + 1), has_more: at === 0 };
    },
  });
  await lists.refreshMyBlackboardList();
  const { blackboardList } = store.state.blackboard;
  expect(blackboardList.map(({ info }) => info.blackboard_id)).toEqual(["a", "b", "c", "joined"]);
  expect(blackboardList[0]?.info.follow_vids).toEqual(follow_vids);
});

test("a list that breaks off leaves the old one", async () => {
  const store = createBoardStore();
  store.commit("setBlackboardList", [{ info: board("a") }, { info: board("b") }]);
  const lists = createBoardLists(store, {
    async getBlackboardList({ lastid }) {
      // By now "a" has been read, so a length of 2 below proves that the partial result was not
      // committed.
      if (lastid !== "0") throw new Error("cut");
      return { list: [{ info: board("a"), unread_count: 0 }], last_id: "1", has_more: true };
    },
  });
  await expect(lists.refreshMyBlackboardList()).rejects.toThrow("cut");
  expect(store.state.blackboard.blackboardList).toHaveLength(2);
  expect(store.state.blackboard.getBlackboardListDone).toBe(false);
});
