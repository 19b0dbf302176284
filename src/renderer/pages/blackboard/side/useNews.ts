import { computed, shallowRef, watch } from "vue";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import type { PagedList } from "@/renderer/pages/blackboard/side/usePagedList";

/** Whether more is unread than the list shows. An empty list takes it in by itself. */
export function useNews(name: "newPost" | "mentionMe", pages: Pick<PagedList<unknown>, "state" | "refresh">) {
  const { store, actions } = useBoardWindow();
  const count = (): number => store.state.blackboard.unreadCounts[name];
  /** Not known while the list is being read. */
  const shown = shallowRef(Infinity);
  const hasNews = computed(() => count() > shown.value);

  // It was read here, or on another device.
  watch(count, (now) => {
    if (shown.value !== Infinity) shown.value = Math.min(shown.value, now);
  });
  watch(hasNews, (isBehind) => isBehind && pages.state.list.length === 0 && void pages.refresh());

  return {
    hasNews,
    /** Called with each answer from the top, and how much was unread then. */
    async noteRead(unread: number): Promise<void> {
      shown.value = Infinity;
      await actions.readUnreadCounts();
      shown.value = unread;
    },
  };
}
