/*
 * Follows a board for the member and, once the request has succeeded, hands noticeCenter a
 * BLACKBOARD_CHANGE for it. A rejected request goes to the failure note instead.
 */
import { shallowRef } from "vue";
import type { BlackboardInfo } from "@/common/contract/boardRecords";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { usePlatform } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";

/** For whoever reads a board without belonging to it. */
export function useJoinBoard() {
  const { Api } = usePlatform();
  const { noticeCenter } = useBoardWindow();
  const tellFailure = useFailureNote();
  const isJoining = shallowRef(false);

  async function joinBB({ blackboard_id: blackid }: BlackboardInfo): Promise<void> {
    isJoining.value = true;
    try {
      await Api.followBlackboard({ blackid });
      noticeCenter.preconsume("BLACKBOARD_CHANGE", { blackid });
    } catch (error) {
      tellFailure(error);
    } finally {
      // Runs after success and failure alike, so the flag can't stay true once the request has
      // settled.
      isJoining.value = false;
    }
  }
  return { isJoining, joinBB };
}
