import { onScopeDispose, shallowRef, watch, type ShallowRef } from "vue";
import type { CorpList } from "@/common/contract/corpManager";
import type { SpaceInfo } from "@/common/contract/roomManager";
import type { AccountState } from "@/common/store/modules/account";
import type { PageStore } from "@/common/store/PageStore";
import type { SpaceItem } from "@/common/contract/spaceItem";
import { createLaunchTiming } from "@/renderer/pages/index/frame/launchTiming";
import type { Subscribe } from "@/renderer/platform/EventsCenter";
import { useShellEvent, type Platform } from "@/renderer/platform/platform";
import { formatSpace } from "@/renderer/items/formatSpace";

export type FetchState = "loading" | "ready" | "failed";
type SpaceList = {
  readonly fetchState: ShallowRef<FetchState>;
  readonly load: () => void;
  /** What the local service has stored meanwhile; the entry on view stays. */
  readonly fetchSpaceListByLocal: () => Promise<void>;
};

/** As the left bar asks for it: with the personal space, without those for documents. */
export const getParams = { corpid: 0, vid: "", individual_room: true, getDocSpaceFlag: false };

const formatAll = (spaces: readonly SpaceInfo[], store: PageStore): readonly SpaceItem[] => {
  const known = new Map(store.state.folder.spaceList.map((space) => [space.id, space]));
  return spaces.map((space) => formatSpace(space, known.get(space.space_id)));
};

/**
 * Who is signed in and which spaces there are: at once from the local store, then from the server, and anew when the
 * local service or the network is back. A failure leaves the list as it was.
 */
export function useSpaceList({ Api, EventsCenter, Logic }: Platform, store: PageStore, onSpaces: () => unknown): SpaceList {
  const fetchState = shallowRef<FetchState>("loading");
  let newestFetch = 0;
  const skeletonTime = Date.now();
  const reportLaunchTiming = createLaunchTiming(Logic);
  const hadInit = (): boolean => store.getters.account_hadInit;

  async function initAccount(): Promise<void> {
    const takeAnswer = (answer: CorpList | undefined, isLocal = false): void => {
      // An empty local store knows nothing; only the server can say that there is no company.
      if (answer && !(isLocal && answer.targetCorpList.length === 0)) store.commit("account_update", toAccount(answer));
    };
    // A failure is in the log by now, and the list that follows shows it to the member.
    await Api.getCorpList(takeAnswer).catch(() => {});
    if (!hadInit()) await fetchSpaceList();
  }

  async function fetchSpaceList(): Promise<void> {
    const thisFetch = ++newestFetch;
    const isNewest = (): boolean => thisFetch === newestFetch;
    const takeAnswer = (spaces: readonly SpaceInfo[] | undefined, isLocal = false): void => {
      void Logic.setLaunchSuccessFlag();
      // An empty local store knows nothing; only the server can say that there is no space left.
      if (!isNewest() || !spaces || (isLocal && spaces.length === 0)) return;
      store.commit("folder_setSpaceList", { spaceList: formatAll(spaces, store) });
      store.commit("updateHasFinishFetchRoomListFlag", true);
      reportLaunchTiming(skeletonTime, Date.now());
      onSpaces();
    };
    fetchState.value = "loading";
    const outcome = await Api.getRoomListExceptTrashRoom({ corpid: "", vid: "" }, takeAnswer).then(
      () => "ready" as const,
      () => "failed" as const,
    );
    if (!isNewest()) return;
    fetchState.value = outcome;
    store.commit("updateHasFinishFetchRoomListFlag", true); // there is nothing more to wait for
    if (outcome === "failed") return;
    Api.onRoomListFetched().catch(() => {}); // logged by the client
  }

  async function fetchSpaceListByLocal(): Promise<void> {
    const spaces = await Api.getRoomListExceptTrashRoomByNetWorkOrLocal(getParams, true);
    if (spaces && spaces.length > 0) store.commit("folder_setSpaceList", { spaceList: formatAll(spaces, store) });
  }

  function load(): void {
    void initAccount();
    if (hadInit()) void fetchSpaceList();
  }

  watch(hadInit, (isKnown) => isKnown && fetchSpaceList());
  for (const news of ["nodeSvrRestart", "appDidLogin", "noticesConnected", "refreshSpaceListIncrement"] as const)
    useShellEvent(EventsCenter[news] as Subscribe, load);
  window.addEventListener("online", load);
  onScopeDispose(() => window.removeEventListener("online", load));
  load();

  return { fetchState, load, fetchSpaceListByLocal };
}

function toAccount({ targetUser, targetCorpList, currentCorpId }: CorpList): Partial<AccountState> {
  const vid = targetUser?.lastTimeLoginVid ?? "";
  const withoutCompany = { corpid: 0, corpInfo: { vid, corpid: "0", name: "个人身份" } };
  return {
    ...(targetUser && { avatar: targetUser.avatar, nickname: targetUser.nickname, uin: targetUser.vlUin, vid }),
    corps: targetCorpList.map(({ corpInfo }) => corpInfo),
    corpItem: targetCorpList.find(({ corpid }) => corpid === currentCorpId) ?? withoutCompany,
  };
}
