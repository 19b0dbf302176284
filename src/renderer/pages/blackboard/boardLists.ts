/*
 * Reads the member's boards page by page, merges them with what was committed to the store
 * meanwhile, and then replaces the store's list in one commit. A subscription to the store
 * collects those changes for as long as the reading lasts. After a complete read a reduced copy is
 * stored under the member's id, from which cachedBoards answers.
 */
import type { BlackboardInfo } from "@/common/contract/boardRecords";
import type { BoardEntry, BoardStore } from "@/renderer/pages/blackboard/boardStore";
import { storageJson } from "@/renderer/pages/blackboard/storageJson";
import type { Platform } from "@/renderer/platform/platform";

const cacheKey = "$blackboard_blackboard_list_obj";
const pageSize = 100;
const cachedKeys = [
  "name",
  "blackboard_id",
  "is_private",
  "is_all_memeber_blackboard",
  "team_info",
  "outside_team_follow_vids",
  "lastpost_usec",
] as const satisfies ReadonlyArray<keyof BlackboardInfo>;

/** What the left bar can show before the server has answered. Of the last member alone: the next one finds nothing. */
export const cachedBoards = (whoAmI: string): readonly BoardEntry[] =>
  storageJson.getValue<Readonly<Record<string, readonly BoardEntry[]>>>(cacheKey)?.[whoAmI] ?? [];

function cache({ WHOAMI, blackboardList }: BoardStore["state"]["blackboard"]): void {
  const kept = blackboardList.map(({ info }) => ({ info: { ...cachedFields(info), isCache: true } }));
  // The whole stored object is replaced by one with a single key, which is why another member's
  // boards don't survive. Without a member's id nothing is written.
  if (WHOAMI) storageJson.setValue(cacheKey, { [WHOAMI]: kept });
}

const cachedFields = (info: BlackboardInfo): Partial<BlackboardInfo> =>
  Object.fromEntries(cachedKeys.map((key) => [key, info[key]]));

/** Reads all of the member's boards. Only a complete list takes the old one's place, with what notices have changed meanwhile. */
export function createBoardLists(store: BoardStore, Api: Pick<Platform["Api"], "getBlackboardList">) {
  const { blackboard: state } = store.state;
  // Set while a read is under way and cleared when it settles, even by failure, so the next call
  // starts afresh.
  let reading: Promise<void> | undefined;

  async function read(): Promise<void> {
    const added = new Map<string, BoardEntry>();
    const gone = new Set<string>();
    // Has to start before the first request, or changes during it would be missed. The last change
    // of a board wins: each branch takes the id out of the other collection, so none is in both.
    const undo = store.subscribe(({ type, payload }) => {
      if (type === "addBlackboardToList" || type === "updateBlackboardInfo") {
        gone.delete(payload.info.blackboard_id);
        added.set(payload.info.blackboard_id, payload);
      } else if (type === "dropBlackboard") {
        added.delete(payload.id);
        gone.add(payload.id);
      }
    });
    try {
      const found: BoardEntry[] = [];
      for (let lastid = "0", hasMore = true; hasMore;) {
        const page = await Api.getBlackboardList({ lastid, limit: pageSize });
        // Leaves the list, the done flag and the cache as they were; unread marks of earlier pages
        // stay committed.
        if (!page) return; // called off
        const { list, last_id, has_more } = page;
        for (const { info, unread_count } of list) {
          found.push({ info });
          store.commit("setUnreadIdMap", { id: info.blackboard_id, hasUnread: unread_count > 0 });
        }
        // A last_id that doesn't move on ends the loop even when has_more is true, since the same
        // page would be asked for again and again.
        hasMore = has_more && last_id !== lastid;
        lastid = last_id;
      }
      const profiles = new Map(state.blackboardList.map(({ info }) => [info.blackboard_id, info]));
      // The members come with the profile alone.
      const withMembers = ({ info }: BoardEntry): BoardEntry => {
        const { follow_vids, outside_team_follow_vids } = profiles.get(info.blackboard_id) ?? {};
        // The fresh info is spread last, so the old members only fill in fields that it lacks.
        return { info: { ...(follow_vids && { follow_vids, outside_team_follow_vids }), ...info } };
      };
      const current = found.map((entry) => added.get(entry.info.blackboard_id) ?? withMembers(entry));
      // A changed board can occur twice here, in its place and again among the added ones. The
      // mutation keeps the first: pages a, b with b updated and c joined give a, b, b, c and end
      // as a, b, c.
      store.commit(
        "setBlackboardList",
        [...current, ...added.values()].filter(({ info }) => !gone.has(info.blackboard_id)),
      );
      store.commit("setGetBlackboardListDone", true);
      cache(state);
    } catch (error) {
      store.commit("setGetBlackboardListDone", false);
      throw error;
    } finally {
      undo();
    }
  }

  return {
    /** Who asks while it is being read gets the same answer. */
    refreshMyBlackboardList: (): Promise<void> => (reading ??= read().finally(() => (reading = undefined))),
  };
}
