import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { useDrafts } from "@/renderer/pages/blackboard/components/Input/useDrafts";

/** Before the member is led away from a board that they can't read any more: what they are writing there would be gone with it. */
export function useLoseBoard(): (id: string, reason: string) => void {
  const { store } = useBoardWindow();
  const drafts = useDrafts();
  return (id, reason) => {
    if (drafts.leftIn(id).length > 0) store.commit("setLostBoard", { id, reason });
  };
}
