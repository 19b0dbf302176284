/*
 * Gives a list its view type and sort order from the entry of its space in the store, and writes
 * changes back to both store and server. The values are computed from that entry, so a commit is
 * enough to make the page follow.
 */
import { computed } from "vue";
import type { SpaceItem } from "@/common/contract/spaceItem";
import { getValidTypeOrDefault } from "@/renderer/files/list/fileListLayout";
import type { FileListViewType } from "@/renderer/files/list/FileListProps";
import { orderNumbers, readFileOrder, SORT_KEYS_KV, sortTypeAfter, type FileOrder } from "@/renderer/items/sortKeys";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

type SortKey = FileOrder["sortKey"];
const isSortKey = (text: string): text is SortKey => text in SORT_KEYS_KV;

/** Each space is shown as the member has left it: as list or tiles, and in which order. */
export function useListSettings(spaceId: () => string) {
  const { Api } = usePlatform();
  const store = useStore();
  const logger = new Logger("useListSettings");

  // `undefined` while the store has no such space; the view type is then "list".
  const space = computed(() => store.state.folder.spaceList.find(({ id }) => id === spaceId()));
  const order = computed(() => readFileOrder(space.value?.sortType));
  const sortKey = computed(() => order.value.sortKey);
  const sortType = computed(() => order.value.sortType);

  // The request is already under way when this is called, and the store changes without waiting
  // for it. A failed save is only logged: the new setting stays on view.
  function keep(attrs: Partial<Pick<SpaceItem, "viewType" | "sortType">>, save: Promise<unknown>): void {
    store.commit("folder_updateSpaceList", { action: "updateSpaceAttr", params: { spaceId: spaceId(), attrs } });
    save.catch((error: unknown) => logger.error("updateCurFilelistViewType err:", error));
  }

  return {
    sortKey,
    sortType,
    order: () => orderNumbers(order.value),
    changeOrder(key: string): void {
      if (!isSortKey(key)) return;
      // Key and direction travel as one text, split by "|", the same for store and server.
      const text = `${key}|${sortTypeAfter(order.value, key)}`;
      keep({ sortType: text }, Api.updateCurRoomSortType({ roomId: spaceId(), sortType: text }));
    },
    currentFileListViewType: computed(() => getValidTypeOrDefault(space.value?.viewType)),
    changeViewType: (viewType: FileListViewType): void =>
      keep({ viewType }, Api.updateCurRoomViewType({ roomId: spaceId(), viewType })),
  };
}
