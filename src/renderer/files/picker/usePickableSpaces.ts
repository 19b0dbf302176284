/*
 * Gives the picker the member's spaces in titled groups, read from the store's space list. `load`
 * fills that list when it is still empty, and `sections` is computed from it, so what arrives
 * shows by itself. `find` searches the whole list, also spaces of types that `sections` leaves
 * out.
 */
import { computed, shallowRef } from "vue";
import type { SpaceInfo } from "@/common/contract/roomManager";
import type { SpaceItem } from "@/common/contract/spaceItem";
import { SpaceType } from "@/common/wire/spaces";
import { usePlatform } from "@/renderer/platform/platform";
import { formatSpace } from "@/renderer/items/formatSpace";
import { partition, sortAll } from "@/renderer/items/SpaceSortHelper";
import { useStore } from "@/renderer/platform/useStore";

type SpaceSection = { readonly title: string; readonly spaces: readonly SpaceItem[] };

/** The spaces that files can be put into, as the left bar orders them. Windows without a left bar ask for them. */
export function usePickableSpaces() {
  const { Api } = usePlatform();
  const store = useStore();
  const state = shallowRef<"loading" | "failed" | "empty">("loading");

  const sections = computed<readonly SpaceSection[]>(() => {
    const { spaceList } = store.state.folder;
    const spaces = sortAll(spaceList.filter(({ type }) => type === SpaceType.spaceNormal || type === SpaceType.spaceSelf));
    const isOwn = ({ type }: SpaceItem): boolean => type === SpaceType.spaceSelf;
    return [
      { title: "", spaces: spaces.filter(isOwn) },
      { title: "快速访问", spaces: partition(spaces).top },
      { title: "共享空间", spaces: partition(spaces).normal.filter((space) => !isOwn(space)) },
    ].filter((section) => section.spaces.length > 0);
  });

  async function load(): Promise<void> {
    if (store.state.folder.spaceList.length > 0) return;
    state.value = "loading";
    const take = (spaces: readonly SpaceInfo[] | undefined): void => {
      // An empty answer is not committed, so it can't wipe a list that the store has got
      // meanwhile.
      if (!spaces || spaces.length === 0) return;
      store.commit("folder_setSpaceList", { spaceList: spaces.map((space) => formatSpace(space)) });
    };
    // "empty" is set after any request that succeeds, also when `take` has just stored spaces. It
    // therefore tells something only while `sections` has nothing to show.
    state.value = await Api.getRoomListExceptTrashRoom({ corpid: "", vid: "" }, take).then(
      () => "empty" as const,
      () => "failed" as const,
    );
  }

  const find = (spaceId: string): SpaceItem | undefined => store.state.folder.spaceList.find(({ id }) => id === spaceId);

  return { sections, state, load, find };
}
