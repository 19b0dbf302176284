import { shallowRef } from "vue";
import type { SpaceItem } from "@/common/contract/spaceItem";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { isPinned, placesOf, useSpacePlaces } from "@/renderer/pages/index/leftBar/useSpacePlaces";
import { usePlatform } from "@/renderer/platform/platform";
import { partition, sortAll } from "@/renderer/items/SpaceSortHelper";
import { useStore } from "@/renderer/platform/useStore";

/** The list with one of its spaces moved to just before or after another. */
function moveSpace(group: readonly SpaceItem[], moved: SpaceItem, beside: SpaceItem, isAfter: boolean): readonly SpaceItem[] {
  const others = group.filter(({ id }) => id !== moved.id);
  const at = others.findIndex(({ id }) => id === beside.id);
  return at < 0 ? group : others.toSpliced(isAfter ? at + 1 : at, 0, moved);
}

/** The member puts the shared spaces in an order of their own, each within its group. */
export function useSpaceDrag() {
  const { Api } = usePlatform();
  const store = useStore();
  const { toast } = useMessages();
  const { setPlaces } = useSpacePlaces();

  const dragged = shallowRef<SpaceItem>();
  /** Where it would go now. */
  const target = shallowRef<{ readonly id: string; readonly isAfter: boolean }>();

  async function reorder(moved: SpaceItem, beside: SpaceItem, isAfter: boolean): Promise<void> {
    const { top, normal } = partition(sortAll(store.getters.folder_spaceListWithoutPersonalSpace));
    const group = isPinned(moved) ? top : normal;
    const sorted = moveSpace(group, moved, beside, isAfter);
    if (sorted.every((space, at) => space === group[at])) return;

    const before = placesOf(group);
    setPlaces(
      new Map(
        sorted.map(({ id }, at) => [
          id,
          isPinned(moved) ? { topPosition: at + 1, position: 0 } : { topPosition: 0, position: at + 1 },
        ]),
      ),
    );
    const ids = (spaces: readonly SpaceItem[]): readonly string[] => spaces.map(({ id }) => id);
    const order = isPinned(moved) ? { top: ids(sorted), normal: ids(normal) } : { top: ids(top), normal: ids(sorted) };
    const answer = await Api.sortRoomByRoomIds(order).catch(() => false as const);
    if (answer !== false) return; // nothing at all: a newer order is on its way
    setPlaces(before);
    toast({ type: "error", message: "操作失败，请稍候重试" });
  }

  function end(): void {
    dragged.value = undefined;
    target.value = undefined;
    store.commit("folder_setSpaceListDragStatus", { status: false });
  }

  const canTake = (space: SpaceItem): boolean => dragged.value !== undefined && isPinned(dragged.value) === isPinned(space);

  return {
    target,
    dragEventsOf: (space: SpaceItem) => ({
      dragstart({ dataTransfer }: DragEvent): void {
        if (dataTransfer) {
          dataTransfer.effectAllowed = "move";
          dataTransfer.setData("application/x-nimbra-space", space.id); // without data there is no drag
        }
        dragged.value = space;
        store.commit("folder_setSpaceListDragStatus", { status: true });
      },
      dragover(event: DragEvent): void {
        if (!canTake(space)) return;
        event.preventDefault();
        const { top, height } = (event.currentTarget as HTMLElement).getBoundingClientRect();
        const isAfter = event.clientY > top + height / 2;
        if (target.value?.id !== space.id || target.value.isAfter !== isAfter) target.value = { id: space.id, isAfter };
      },
      drop(event: DragEvent): void {
        const { value: moved } = dragged;
        if (!moved || !canTake(space)) return;
        event.preventDefault();
        void reorder(moved, space, target.value?.isAfter ?? false);
      },
      dragend: end,
    }),
  };
}
