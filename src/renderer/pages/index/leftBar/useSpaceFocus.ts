import { shallowRef, watch } from "vue";
import { useRouter } from "vue-router";
import { useBus } from "@/renderer/bus/bus";
import { navItemId } from "@/renderer/items/DriveConstants";
import { findPersonalSpace } from "@/renderer/pages/index/leftBar/useNavItems";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

/** Stands for the space in the address of a search. */
export const searchId = "searchId";

/** Opens entries of the left bar. The route alone says which one is open; a search leaves the one that it has begun in. */
export function useSpaceFocus() {
  const { Api } = usePlatform();
  const store = useStore();
  const router = useRouter();
  const bus = useBus();
  const logger = new Logger("useSpaceFocus");

  const activeRouterId = shallowRef("");
  function updateCurSpaceIdAndActveRouterId(id: string): void {
    const isSpace = id !== navItemId.recent && id !== searchId;
    const curSpaceId = isSpace ? id : "";
    store.commit("folder_setCurSpaceId", { curSpaceId });
    const curSpaceSortType = store.getters.folder_curSpace.sortType ?? "";
    store.commit("folder_updateCurFocusView", {
      action: isSpace ? ["setCurFocusViewType", "updateNormalSpaceAttr"] : "setCurFocusViewType",
      params: { type: isSpace ? "normalSpace" : id === searchId ? "search" : id, normalSpace: { curSpaceId, curSpaceSortType } },
    });
    if (id !== searchId) activeRouterId.value = id;
  }
  watch(() => String(router.currentRoute.value.params["id"] ?? ""), updateCurSpaceIdAndActveRouterId, { immediate: true });

  const sharedSpaces = () => store.getters.folder_spaceListWithoutPersonalSpace;
  const isOpenable = (id: string): boolean =>
    id === navItemId.recent || store.state.folder.spaceList.some((space) => space.id === id);
  const defaultId = (): string =>
    sharedSpaces()[0]?.id ?? findPersonalSpace(store.state.folder.spaceList)?.id ?? navItemId.recent;

  const routeTo = (id: string) => ({ name: id === navItemId.recent ? "recent" : "all", params: { corpid: "1", id } });

  /** Where the program itself has led the member: that is no choice of theirs. */
  let foundId = "";
  /** The entry that the member has come to last is the one to start with next time. */
  watch(activeRouterId, (focusRoomId) => {
    const isChosen = focusRoomId !== foundId;
    foundId = "";
    if (!isChosen) return;
    store.commit("account_updateFocusRoomId", { focusRoomId });
    Api.updateCurFocusRoom({ focusRoomId }).catch((error: unknown) => logger.warn("the entry could not be kept", error));
  });

  async function redirect(id: string = defaultId()): Promise<void> {
    const target = router.resolve(routeTo(id));
    if (target.path === router.currentRoute.value.path) return bus.emit("leftbar_clickRouterLink", id);
    await router.push(target);
  }

  /** Where the last run has ended. A name that stands for no entry any more leads to the recent files. */
  async function findFirstEntry(): Promise<string> {
    const personalId = findPersonalSpace(store.state.folder.spaceList)?.id;
    const kept =
      store.state.account.corpItem.focusRoomId ?? (await Api.getLocalCorpInfoByCorpId().catch(() => undefined))?.focusRoomId;
    if (kept === "corp_space") return sharedSpaces()[0]?.id ?? navItemId.recent;
    return (kept === "my_space" ? personalId : kept || personalId) ?? navItemId.recent;
  }

  /** Keeps what is on view, unless it is gone or another space was asked for before there was a list. */
  async function autoFocusRoomAfterFetchData(): Promise<void> {
    const { unackFocusSpaceId } = store.state.status;
    if (unackFocusSpaceId) store.commit("status_updateUnackFocusSpaceId", {});
    const first = unackFocusSpaceId || activeRouterId.value || (await findFirstEntry());
    // Meanwhile the member may have chosen an entry, or begun a search.
    if (router.currentRoute.value.name === "search") return;
    const target = unackFocusSpaceId || activeRouterId.value || first;
    const id = isOpenable(target) ? target : navItemId.recent;
    const route = router.resolve(routeTo(id));
    if (route.path === router.currentRoute.value.path) return;
    foundId = id;
    await router.replace(route);
  }

  return { activeRouterId, redirect, isOpenable, autoFocusRoomAfterFetchData };
}
