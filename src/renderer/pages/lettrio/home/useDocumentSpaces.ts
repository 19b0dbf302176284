import { computed, shallowRef, watch, type ComputedRef, type ShallowRef } from "vue";
import type { SpaceInfo } from "@/common/contract/roomManager";
import type { SpaceItem } from "@/common/contract/spaceItem";
import { SpaceType } from "@/common/wire/spaces";
import { formatSpace } from "@/renderer/items/formatSpace";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

const mostAttempts = 4;
const pauseMs = 600;

/** The member's two lists of documents are spaces of the server. */
export type DocumentSpaces = {
  /** What the member has made. */
  readonly lettrioCreateSpace: ComputedRef<SpaceItem | undefined>;
  /** What they have opened. */
  readonly lettrioOepnSpace: ComputedRef<SpaceItem | undefined>;
  /** Neither is known, and nobody is asking any more. */
  readonly hasFailed: Readonly<ShallowRef<boolean>>;
  readonly fetchSpaceList: () => Promise<void>;
};

/** Reads all spaces of the member: without the others no document would have a place in the drive. */
export function useDocumentSpaces(): DocumentSpaces {
  const { Api, EventsCenter } = usePlatform();
  const store = useStore();
  const hasFailed = shallowRef(false);

  const spaceOf = (wanted: number) => computed(() => store.state.folder.spaceList.find(({ type }) => type === wanted));
  const lettrioCreateSpace = spaceOf(SpaceType.spaceDocCreate);
  const lettrioOepnSpace = spaceOf(SpaceType.spaceDocOpen);
  const isKnown = (): boolean => lettrioOepnSpace.value !== undefined;

  const take = (spaces: readonly SpaceInfo[] | undefined): void => {
    if (spaces?.length) store.commit("folder_setSpaceList", { spaceList: spaces.map((space) => formatSpace(space)) });
  };

  let fetching: Promise<void> | undefined;
  async function fetch(): Promise<void> {
    hasFailed.value = false;
    for (let attempt = 1; attempt <= mostAttempts; attempt++) {
      await Api.getRoomListExceptTrashRoom({ corpid: "", vid: "" }, take).catch(() => {}); // logged by the client
      if (isKnown()) return;
      if (attempt < mostAttempts) await new Promise((resolve) => setTimeout(resolve, pauseMs));
    }
    hasFailed.value = true;
  }
  const fetchSpaceList = (): Promise<void> => (fetching ??= fetch().finally(() => (fetching = undefined)));

  const fetchMissing = (): void => void (isKnown() || fetchSpaceList());
  useShellEvent(EventsCenter.lettrioWindowShow, fetchMissing);
  useShellEvent(EventsCenter.nodeSvrRestart, fetchMissing);
  watch(
    () => store.state.status.onLine,
    (isOnline) => isOnline && fetchMissing(),
  );
  void fetchSpaceList();

  return { lettrioCreateSpace, lettrioOepnSpace, hasFailed, fetchSpaceList };
}
