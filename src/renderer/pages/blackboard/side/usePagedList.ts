import { shallowReactive } from "vue";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { useRetries } from "@/renderer/platform/useRetries";

type Page<Item> = { readonly list: readonly Item[]; readonly last_id: string; readonly has_more: boolean };
export type PagedList<Item> = ReturnType<typeof usePagedList<Item>>;

/** A list that is read from the top, and further as somebody scrolls down. `read` answers nothing when it was called off. */
export function usePagedList<Item>(read: (lastid: string) => Promise<Page<Item> | undefined>, keyOf: (item: Item) => string) {
  const { $bus } = useBoardWindow();
  const state = shallowReactive({
    list: [] as readonly Item[],
    /** "further": what is shown stays, the next page is missing. */
    failed: "" as "" | "all" | "further",
    isLoading: false,
    hasMore: false,
  });
  let lastid = "0";
  let load = 0;
  let reading = Promise.resolve();

  const readFrom = (start: string, before: () => readonly Item[]): Promise<void> => (reading = readPage(start, before));
  async function readPage(start: string, before: () => readonly Item[]): Promise<void> {
    const own = ++load;
    state.isLoading = true;
    try {
      const page = await read(start);
      if (own !== load) return;
      if (!page) throw new Error("called off");
      const known = new Set(before().map(keyOf));
      lastid = page.last_id;
      Object.assign(state, {
        list: [...before(), ...page.list.filter((item) => !known.has(keyOf(item)))],
        failed: "",
        hasMore: page.has_more,
      });
    } catch {
      if (own === load) state.failed = start === "0" ? "all" : "further"; // logged by the client
    } finally {
      if (own === load) state.isLoading = false;
    }
  }
  const readTop = (): Promise<void> => readFrom("0", () => []);

  /** What is shown gives way at once. */
  async function refresh(): Promise<void> {
    Object.assign(state, { list: [], failed: "", hasMore: false });
    await readTop();
  }
  /** Who asks while a page is on its way waits for that one. */
  async function loadMore(): Promise<void> {
    if (state.isLoading) await reading;
    else if (state.hasMore) await readFrom(lastid, () => state.list);
  }
  /** Replaces items by newer ones; `undefined` takes one off. */
  function change(update: (item: Item) => Item | undefined): void {
    state.list = state.list.flatMap((item) => update(item) ?? []);
    if (state.list.length === 0) void loadMore();
  }

  function retry(): void {
    if (state.failed === "all") void readTop();
    else if (state.failed === "further") void loadMore();
  }
  $bus.on("blackboard_ws_connected", retry);
  $bus.on("blackboard_status_online", retry);
  useRetries(() => state.failed !== "", retry);

  return { state, refresh, loadMore, change };
}
