/*
 * Finds the record of the board that `boardId` names, and follows that id as it changes. The
 * member's list comes first, then the one temporary board in the store. When neither has the id,
 * the watcher asks the server and the answer goes into the store, from where `info` picks it up. A
 * failed request sets `hasFailed`, on which `useRetries` is given `readInfo` to run again.
 */
import { computed, shallowRef, watch } from "vue";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { usePlatform } from "@/renderer/platform/platform";
import { useRetries } from "@/renderer/platform/useRetries";

/** The board of the route: from the member's list, else from the server. */
export function useBoardInfo(boardId: () => string) {
  const { Api } = usePlatform();
  const { store, $bus } = useBoardWindow();
  const { blackboard: state } = store.state;
  const hasFailed = shallowRef(false);

  const listed = computed(() => state.blackboardList.find((entry) => entry.info.blackboard_id === boardId())?.info);
  const info = computed(
    () => listed.value ?? (state.tempBlackboard?.blackboard_id === boardId() ? state.tempBlackboard : undefined),
  );
  const isMissing = computed(() => boardId() !== "" && boardId() !== "0" && !info.value);

  async function readInfo(): Promise<void> {
    const blackboard_id = boardId();
    try {
      const profile = (await Api.getBlackboardInfo({ blackboard_id }))?.info;
      // The route may have moved on during the request: a late answer must not replace the
      // temporary board of the present one.
      if (!profile || blackboard_id !== boardId()) return;
      $bus.emit("catchBlackboardInfoError", false);
      if (listed.value) store.commit("updateBlackboardInfo", { info: profile.info });
      else store.commit("setTempBlackboard", profile.info);
      hasFailed.value = false;
    } catch (error) {
      if (blackboard_id !== boardId()) return;
      $bus.emit("catchBlackboardInfoError", (error as { readonly code?: number }).code ?? 0);
      hasFailed.value = true;
    }
  }
  // Watching the id, not a flag, makes a step from one missing board to another start a new
  // request.
  watch(
    () => (isMissing.value ? boardId() : ""),
    (id) => {
      hasFailed.value = false;
      if (id) void readInfo();
    },
    { immediate: true },
  );
  useRetries(() => hasFailed.value, readInfo);

  /** A board of the member's list comes without its members; one that strangers look at may keep them to itself. */
  const isFollowed = computed(() => info.value?.follow_vids?.vids.includes(state.WHOAMI) ?? listed.value !== undefined);
  return { info, isFollowed, hasFailed, readInfo };
}
