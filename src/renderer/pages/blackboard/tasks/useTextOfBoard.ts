import { onBeforeUnmount } from "vue";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { useDrafts } from "@/renderer/pages/blackboard/components/Input/useDrafts";

/** What somebody types about a board's tasks stays on view with their unsent posts when the board goes. */
export function useTextOfBoard(blackid: string, text: () => string | undefined): void {
  const { blackboard: state } = useBoardWindow().store.state;
  const drafts = useDrafts();
  onBeforeUnmount(() => {
    const typed = text()?.trim();
    if (!typed || state.lostBoard?.id !== blackid) return;
    const { writing } = drafts.at({ blackid });
    writing.value.put([{ text: writing.value.hasNothing() ? typed : `\n${typed}` }]);
  });
}
