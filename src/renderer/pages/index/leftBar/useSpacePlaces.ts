/*
 * Reads and writes the places of spaces, pinned or not, in the stored list.
 */
import type { SpaceItem } from "@/common/contract/spaceItem";
import { useStore } from "@/renderer/platform/useStore";

type Places = ReadonlyMap<string, Pick<SpaceItem, "position" | "topPosition">>;

export const isPinned = ({ topPosition }: Pick<SpaceItem, "topPosition">): boolean => topPosition !== 0;
export const placesOf = (spaces: readonly SpaceItem[]): Places =>
  new Map(spaces.map(({ id, position, topPosition }) => [id, { position, topPosition }]));

/** Moves spaces in the left bar, and leaves all else of them as it is. */
export function useSpacePlaces() {
  const store = useStore();
  return {
    setPlaces: (places: Places): void => {
      // A space that `places` does not name spreads undefined and so keeps its values; the array's
      // own order does not change, only the position fields.
      const spaceList = store.state.folder.spaceList.map((space) => ({ ...space, ...places.get(space.id) }));
      store.commit("folder_setSpaceList", { spaceList });
    },
  };
}
