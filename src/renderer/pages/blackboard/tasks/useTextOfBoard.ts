import { onBeforeUnmount } from "vue";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { useDrafts } from "@/renderer/pages/blackboard/components/messageEditor/useDrafts";

/** What somebody types about a board's tasks stays on view with their unsent posts when the board goes. */
export function useTextOfBoard(blackid: string, text: () => string | undefined): void {
  const { blackboard: state } = useBoardWindow().store.state;
  const drafts = useDrafts();
  onBeforeUnmount(() => {
    if (state.lostBoard?.id === blackid) drafts.at({ blackid }).add(text()?.trim() ?? "");
  });
}
