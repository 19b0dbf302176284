/*
 * Holds the content of the recycle bin and turns it into sorted rows for the file list. refresh
 * asks the server and replaces the items, and the rows follow by computation whenever items, order
 * or names of spaces change. Questions may overlap, so a counter drops outdated answers and a set
 * keeps removed files from coming back with a late one. The caller has to start with load; after
 * that, the window's focus asks again without a message.
 */
import { computed, onScopeDispose, shallowRef } from "vue";
import { VersionState } from "@/common/constants/fileItem";
import type { TrashItem } from "@/common/contract/fileListFetcher";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useAliasNames } from "@/renderer/files/folder/useAliasNames";
import { sortTypeAfter, type SortType } from "@/renderer/items/sortKeys";
import { useMemberNames } from "@/renderer/members/useMemberNames";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";
import { readSpaces } from "@/renderer/spaces/readSpaces";

type Order = { readonly sortKey: string; readonly sortType: SortType };

/**
 * Numeric, so that "2" stands before "10".
 */
const byText = new Intl.Collator("zh-CN", { numeric: true });

/** What the company's members have deleted, and may have back. */
export function useTrash() {
  const { invoke } = usePlatform();
  const messages = useMessages();
  const store = useStore();
  const { getAliasNameMapData } = useAliasNames();
  const { getNameOrAliasNameById } = useMemberNames();
  const logger = new Logger("renderer/recycle/useTrash");

  readSpaces();
  // Shallow: only a new array is noticed, so the list is replaced and not changed in place.
  const items = shallowRef<readonly TrashItem[]>([]);
  const state = shallowRef<"loading" | "failed" | "ready">("loading");
  const order = shallowRef<Order>({ sortKey: "ModifyTime", sortType: "down" });

  /** Lists know their rows by numbers. Each file keeps its own, so that what is chosen stays so. */
  const keys = new Map<string, number>();
  // Entries are never taken out of the map, so size + 1 is always a free number, and a file that
  // leaves and returns gets its old one.
  function keyOf(id: string): number {
    const key = keys.get(id) ?? keys.size + 1;
    keys.set(id, key);
    return key;
  }
  // Computed, so that rows get the names of their spaces once the store has them. Until then the
  // name is empty.
  const spaces = computed(() => new Map(store.state.folder.spaceList.map(({ id, name }) => [id, name])));
  const rowOf = (item: TrashItem): UIFileItem =>
    ({
      id: item.file_id,
      fileItemId: keyOf(item.file_id),
      type: item.file_type,
      name: item.name,
      size: item.size,
      thumbFileId: item.thumb,
      lastUpdateTime: item.oper_time,
      updateVid: item.recycle_del_vid,
      updateName: "",
      topId: item.recycle_ori_space_id,
      roomName: spaces.value.get(item.recycle_ori_space_id) ?? "",
      versionState: VersionState.Not_Synced_Download,
    }) as UIFileItem;

  // All of these compare upwards; the direction is applied afterwards. Sizes come as text and are
  // made numbers, or "10" would stand before "9".
  const compare: Readonly<Record<string, (one: UIFileItem, other: UIFileItem) => number>> = {
    ModifyTime: (one, other) => one.lastUpdateTime - other.lastUpdateTime,
    FileSize: (one, other) => Number(one.size) - Number(other.size),
    FileName: (one, other) => byText.compare(one.name, other.name),
    CreaterName: (one, other) => byText.compare(getNameOrAliasNameById(one.updateVid), getNameOrAliasNameById(other.updateVid)),
    space: (one, other) => byText.compare(one.roomName, other.roomName),
  };
  const rows = computed(() => {
    const { sortKey, sortType } = order.value;
    // toSorted and toReversed make copies, so the server's order in items stays as it was. Times
    // 0, 1, 2 with "down" become 2, 1, 0.
    const sorted = items.value.map(rowOf).toSorted(compare[sortKey]);
    return sortType === "up" ? sorted : sorted.toReversed();
  });

  // Number of the latest question. An answer counts only if its own turn still equals it.
  let newest = 0;
  /** What has left the bin since the last question: its answer may still hold it. */
  let removed = new Set<string>();
  /** Answers whether the rows are those of the server. */
  async function refresh(): Promise<boolean> {
    const turn = ++newest;
    // The question and remove share this one set, so a file removed while the answer is on its way
    // is filtered out below. The next question starts with an empty set.
    const gone = (removed = new Set());
    try {
      const found = await invoke("FileListFetcher.getTrashList");
      // A newer question is under way and will report for itself, so this one counts as no
      // failure.
      if (turn !== newest) return true;
      if (!found) throw new Error("nobody has answered");
      items.value = found.filter(({ file_id }) => !gone.has(file_id));
      state.value = "ready";
      // Asks for the names of those who deleted; the list is already on view by then.
      getAliasNameMapData(found.map((item) => ({ update_vid: item.recycle_del_vid, creater_vid: "" })));
      return true;
    } catch (error) {
      if (turn !== newest) return true;
      logger.error("the recycle bin could not be read", error);
      if (state.value !== "ready") state.value = "failed"; // what was read before stays
      return false;
    }
  }
  async function load(): Promise<void> {
    // Only a load that was asked for tells of its failure. The one on focus stays silent.
    if (!(await refresh())) messages.toast({ type: "error", message: "获取回收站数据失败" });
  }
  // Colleagues delete too, and so does the member in the main window.
  const refreshSilently = (): void => void refresh();
  window.addEventListener("focus", refreshSilently);
  // Without this, each scope that has ended would go on asking the server at every focus.
  onScopeDispose(() => window.removeEventListener("focus", refreshSilently));

  return {
    rows,
    state,
    order,
    load,
    sort(sortKey: string): void {
      order.value = { sortKey, sortType: sortTypeAfter(order.value, sortKey) };
    },
    remove(files: ReadonlyArray<Pick<UIFileItem, "id">>): void {
      // Noted before the list is filtered, since the same set serves this filter and that of an
      // answer still to come.
      for (const { id } of files) removed.add(id);
      items.value = items.value.filter(({ file_id }) => !removed.has(file_id));
    },
  };
}
