import { computed } from "vue";
import type { SpaceItem } from "@/common/contract/spaceItem";
import { getValidTypeOrDefault } from "@/renderer/files/list/fileListLayout";
import type { FileListViewType } from "@/renderer/files/list/FileListProps";
import { SORT_KEYS_KV, SORT_TYPES_KV, type SortType } from "@/renderer/items/sortKeys";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

type SortKey = keyof typeof SORT_KEYS_KV;
const isSortKey = (text: string | undefined): text is SortKey => text !== undefined && text in SORT_KEYS_KV;
const isSortType = (text: string | undefined): text is SortType => text === "up" || text === "down";

/** People look for the newest and the largest. */
const fromTheTop: readonly SortKey[] = ["ModifyTime", "FileSize"];

/** Each space is shown as the member has left it: as list or tiles, and in which order. */
export function useListSettings(spaceId: () => string) {
  const { Api } = usePlatform();
  const store = useStore();
  const logger = new Logger("useListSettings");

  const space = computed(() => store.state.folder.spaceList.find(({ id }) => id === spaceId()));
  const parts = computed(() => (space.value?.sortType ?? "").split("|"));
  const sortKey = computed<SortKey>(() => (isSortKey(parts.value[0]) ? parts.value[0] : "FileName"));
  const sortType = computed<SortType>(() => (isSortType(parts.value[1]) ? parts.value[1] : "up"));

  function keep(attrs: Partial<Pick<SpaceItem, "viewType" | "sortType">>, save: Promise<unknown>): void {
    store.commit("folder_updateSpaceList", { action: "updateSpaceAttr", params: { spaceId: spaceId(), attrs } });
    save.catch((error: unknown) => logger.error("updateCurFilelistViewType err:", error));
  }

  return {
    sortKey,
    sortType,
    order: () => ({ sortType: SORT_KEYS_KV[sortKey.value], ascOrDesc: SORT_TYPES_KV[sortType.value] }),
    /** The same order once more is the other way round. */
    changeOrder(key: string): void {
      if (!isSortKey(key)) return;
      const first = fromTheTop.includes(key) ? "down" : "up";
      const next = key === sortKey.value ? (sortType.value === "up" ? "down" : "up") : first;
      const text = `${key}|${next}`;
      keep({ sortType: text }, Api.updateCurRoomSortType({ roomId: spaceId(), sortType: text }));
    },
    currentFileListViewType: computed(() => getValidTypeOrDefault(space.value?.viewType)),
    changeViewType: (viewType: FileListViewType): void =>
      keep({ viewType }, Api.updateCurRoomViewType({ roomId: spaceId(), viewType })),
  };
}
