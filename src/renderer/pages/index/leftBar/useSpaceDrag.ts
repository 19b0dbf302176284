/*
 * Lets a space be dragged to another spot in the left bar. The drag's start remembers the space,
 * each move over a row works out which half the pointer is in and publishes that as `target`, the
 * drop turns it into a new order, and the end clears up. An order goes into the store first and to
 * the server second, so the bar shows it at once and is put back on failure. A pinned space moves
 * only among pinned ones, the rest among the rest.
 */
import { shallowRef } from "vue";
import type { SpaceItem } from "@/common/contract/spaceItem";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useDragPoint, type DragPoint } from "@/renderer/components/useDragPoint";
import { isPinned, placesOf, useSpacePlaces } from "@/renderer/pages/index/leftBar/useSpacePlaces";
import { usePlatform } from "@/renderer/platform/platform";
import { partition, sortAll } from "@/renderer/items/SpaceSortHelper";
import { useStore } from "@/renderer/platform/useStore";

/** The list with one of its spaces moved to just before or after another. */
function moveSpace(group: readonly SpaceItem[], moved: SpaceItem, beside: SpaceItem, isAfter: boolean): readonly SpaceItem[] {
  // The index is looked up after the moved space is taken out: in a, b, c, moving a after c leaves
  // b, c with c at 1, so a goes in at 2.
  const others = group.filter(({ id }) => id !== moved.id);
  const at = others.findIndex(({ id }) => id === beside.id);
  // A neighbour that is not in the group, or is the moved space itself, gives back the same list,
  // which `reorder` takes as no change.
  return at < 0 ? group : others.toSpliced(isAfter ? at + 1 : at, 0, moved);
}

type Place = { readonly space: SpaceItem; readonly isAfter: boolean };

/** The member puts the shared spaces in an order of their own, each within its group. Rows name theirs by `data-space-id`. */
export function useSpaceDrag() {
  const { Api } = usePlatform();
  const store = useStore();
  const { toast } = useMessages();
  const { setPlaces } = useSpacePlaces();

  const dragged = shallowRef<SpaceItem>();
  /** Where it would go now. */
  const target = shallowRef<Place>();
  const drags = useDragPoint(mark);

  function placeAt(point: DragPoint): Place | undefined {
    const row = drags.elementAt(point)?.closest<HTMLElement>("[data-space-id]");
    const space = row && store.state.folder.spaceList.find(({ id }) => id === row.dataset["spaceId"]);
    if (!space || !dragged.value || isPinned(dragged.value) !== isPinned(space)) return undefined;
    const { top, height } = row.getBoundingClientRect();
    // With top 100 and height 40, a pointer at 120 still means before, at 121 after.
    return { space, isAfter: point.clientY > top + height / 2 };
  }
  function mark(point: DragPoint): void {
    const place = placeAt(point);
    // `placeAt` builds a new object each time, so assigning it unchecked would wake whatever
    // watches `target` on every move.
    if (place?.space.id !== target.value?.space.id || place?.isAfter !== target.value?.isAfter) target.value = place;
  }

  async function reorder(moved: SpaceItem, beside: SpaceItem, isAfter: boolean): Promise<void> {
    const { top, normal } = partition(sortAll(store.getters.folder_spaceListWithoutPersonalSpace));
    const group = isPinned(moved) ? top : normal;
    const sorted = moveSpace(group, moved, beside, isAfter);
    if (sorted.every((space, at) => space === group[at])) return;

    const before = placesOf(group);
    // Places count from 1, because a `topPosition` of 0 means not pinned.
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
    // A rejected call becomes false, so it takes the same way back as a refusal.
    const answer = await Api.sortRoomByRoomIds(order).catch(() => false as const);
    if (answer !== false) return; // nothing at all: a newer order is on its way
    setPlaces(before);
    toast({ type: "error", message: "操作失败，请稍候重试" });
  }

  function dragover(event: DragEvent): void {
    if (!dragged.value) return;
    drags.note(event);
    mark(event);
    // Browsers allow a drop only where the default is prevented.
    if (target.value) event.preventDefault();
  }

  function end(): void {
    drags.note();
    dragged.value = undefined;
    target.value = undefined;
    store.commit("folder_setSpaceListDragStatus", { status: false });
  }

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
      dragenter: dragover, // all that is heard of a pointer that rests from there on
      dragover,
      /** Between two rows the browser tells of the new one first. */
      dragleave({ relatedTarget }: DragEvent): void {
        if (relatedTarget instanceof Element && relatedTarget.closest("[data-space-id]")) return;
        drags.note();
        target.value = undefined;
      },
      drop(event: DragEvent): void {
        const { value: moved } = dragged;
        const place = placeAt(event);
        if (!moved || !place) return;
        event.preventDefault();
        // The moved space is handed over by value, as `dragend` clears `dragged` while the server
        // is still being asked.
        void reorder(moved, place.space, place.isAfter);
      },
      dragend: end,
    }),
  };
}
