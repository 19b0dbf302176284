import { watch } from "vue";
import { useRouter } from "vue-router";
import { BoardResult } from "@/common/wire/boards";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useJoinDecision } from "@/renderer/pages/blackboard/board/useJoinDecision";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { boardRoute } from "@/renderer/pages/blackboard/boardRoute";
import { useBoardInfo } from "@/renderer/pages/blackboard/useBoardInfo";

/** The board whose tasks are on view. Whoever may not read it is led away. */
export function useTaskBoard(id: () => string) {
  const { $bus } = useBoardWindow();
  const { toast } = useMessages();
  const router = useRouter();
  const { info: board, isFollowed, readInfo } = useBoardInfo(id);
  // The member's list names no members. A board's own page learns them with its posts; a link may lead here first.
  watch(
    () => isFollowed.value && board.value?.follow_vids === undefined && id(),
    (needed) => needed && void readInfo(),
    { immediate: true },
  );
  const isLeaving = useJoinDecision(board, isFollowed);
  $bus.on("catchBlackboardInfoError", (code) => {
    if (code !== BoardResult.notReadable) return;
    toast({ type: "none", message: "该dez不存在" });
    void router.replace(boardRoute());
  });
  return { board, isFollowed, isLeaving };
}
