import { computed, watch } from "vue";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { usePlatform } from "@/renderer/platform/platform";

/** The board of the route: from the member's list, else from the server. */
export function useBoardInfo(boardId: () => string) {
  const { Api } = usePlatform();
  const { store } = useBoardWindow();
  const { blackboard: state } = store.state;
  const info = computed(() => {
    const listed = state.blackboardList.find((entry) => entry.info.blackboard_id === boardId())?.info;
    return listed ?? (state.tempBlackboard?.blackboard_id === boardId() ? state.tempBlackboard : undefined);
  });
  watch(
    boardId,
    async (blackboard_id) => {
      if (info.value) return;
      const profile = (await Api.getBlackboardInfo({ blackboard_id }).catch(() => undefined))?.info; // logged by the client
      if (profile && blackboard_id === boardId()) store.commit("setTempBlackboard", profile.info);
    },
    { immediate: true },
  );
  // A board of the member's list comes without its members.
  const isFollowed = computed(() => info.value?.follow_vids?.vids.includes(state.WHOAMI) ?? true);
  return { info, isFollowed };
}
