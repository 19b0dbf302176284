import { computed, watch } from "vue";
import type { Router } from "vue-router";
import type { PageStore } from "@/common/store/PageStore";
import { findPersonalSpace, navItemId } from "@/renderer/pages/index/leftBar/useNavItems";

/** Opens entries of the left bar. The route alone says which one is open. */
export function useSpaceFocus(store: PageStore, router: Router) {
  const activeRouterId = computed(() => String(router.currentRoute.value.params["id"] ?? ""));
  const tellStore = (id: string): void => store.commit("folder_setCurSpaceId", { curSpaceId: id === navItemId.recent ? "" : id });
  watch(activeRouterId, tellStore, { immediate: true });

  const isOpenable = (id: string): boolean =>
    id === navItemId.recent || store.state.folder.spaceList.some((space) => space.id === id);

  function redirect(id: string, useRouterReplace = false): Promise<unknown> {
    const target = { name: id === navItemId.recent ? "recent" : "all", params: { corpid: "1", id } };
    return useRouterReplace ? router.replace(target) : router.push(target);
  }

  /** Keeps what is on view; at the start, and when that space is gone, it finds another. */
  async function autoFocusRoomAfterFetchData(): Promise<void> {
    const target = activeRouterId.value || findPersonalSpace(store.state.folder.spaceList)?.id || navItemId.recent;
    await redirect(isOpenable(target) ? target : navItemId.recent, true);
  }

  return { activeRouterId, redirect, isOpenable, autoFocusRoomAfterFetchData };
}
