/*
 * Derives from a board's info and follow state whether the member must be sent to another route. A
 * watcher acts on that by recording and showing the reason and replacing the route, while the
 * caller gets a boolean computed from the same value.
 */
import { computed, watch, type ComputedRef } from "vue";
import { useRouter } from "vue-router";
import type { BlackboardInfo } from "@/common/contract/boardRecords";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { isJumpToJoinPage } from "@/renderer/pages/blackboard/board/isJumpToJoinPage";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { Logger } from "@/renderer/platform/Logger";

const logger = new Logger("renderer/pages/blackboard/useJoinDecision");

/** Leads away whoever may not read the board. Until they are gone the answer is true, and nothing of it should show. */
export function useJoinDecision(
  info: ComputedRef<BlackboardInfo | undefined>,
  isFollowed: ComputedRef<boolean>,
): ComputedRef<boolean> {
  const { toast } = useMessages();
  const { store } = useBoardWindow();
  const router = useRouter();
  // While there is no info this is undefined too, so the returned answer is false until the board
  // is known.
  const jump = computed(() => info.value && isJumpToJoinPage(info.value, isFollowed.value));
  watch(
    jump,
    (wanted) => {
      if (!wanted) return;
      if (wanted.message) {
        store.commit("setLostBoard", { id: info.value!.blackboard_id, reason: wanted.message });
        toast({ type: "none", message: wanted.message });
      }
      // Calling replace inside then lets a synchronous throw reach the same catch as a rejected
      // navigation.
      Promise.resolve()
        .then(() => router.replace(wanted.route))
        .catch((error: unknown) => logger.error("navigate fail: ", error));
    },
    { immediate: true },
  );
  return computed(() => jump.value !== undefined);
}
