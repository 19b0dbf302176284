/*
 * Adapts a reader of board entries to `usePagedList`, which gets the bare board records and tells
 * them apart by `blackboard_id`. The creators' names are requested on the side, so a page of
 * boards neither waits for them nor fails with them.
 */
import type { BlackboardInfo } from "@/common/contract/boardRecords";
import type { BoardListEntry } from "@/common/contract/boardServices";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { usePagedList } from "@/renderer/pages/blackboard/side/usePagedList";

type Answer = { readonly list?: readonly BoardListEntry[]; readonly last_id: string; readonly has_more: boolean };

/** Boards as the server lists them, with the names of their creators. */
export function useBoardPages(read: (lastid: string) => Promise<Answer | undefined>) {
  const { actions } = useBoardWindow();
  return usePagedList<BlackboardInfo>(
    async (lastid) => {
      const page = await read(lastid);
      // Passed on as it is: `usePagedList` counts a missing page as a failed one, not as an empty
      // one.
      if (!page) return undefined;
      const { list = [], last_id, has_more } = page;
      const boards = list.map(({ info }) => info);
      void actions.getMemberInfoList(boards.map(({ creator_vid }) => creator_vid)).catch(() => {}); // logged by the client
      // An empty page ends the list whatever the server says of more, or scrolling could ask for
      // it again and again.
      return { list: boards, last_id, has_more: has_more && list.length > 0 };
    },
    ({ blackboard_id }) => blackboard_id,
  );
}
