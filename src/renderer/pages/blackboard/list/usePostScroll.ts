import { nextTick, onScopeDispose, shallowRef, watch, type Ref, type ShallowRef } from "vue";
import { firstFloor, type PagedPosts } from "@/renderer/pages/blackboard/list/PagedPosts";

/** How near to an end more is read, in pixels. */
const loadDistance = 200;
const flashMs = 2_200;

/** Keeps the posts where they are for whoever reads them, and reads more at both ends. The posts lie in `content`. */
export function usePostScroll(
  pages: PagedPosts,
  list: Readonly<ShallowRef<HTMLElement | null>>,
  content: Readonly<ShallowRef<HTMLElement | null>>,
) {
  const sortedVisibleFloors = shallowRef<readonly number[]>([]);
  const isAtEnd = shallowRef(true);

  const distanceToEnd = (element: HTMLElement): number => element.scrollHeight - element.scrollTop - element.clientHeight;

  function loadMore(): void {
    const element = list.value;
    if (!element || pages.state.isLoading || pages.state.list.length === 0) return;
    if (element.scrollTop <= loadDistance && !pages.state.isendTop) pages.loadOlder().catch(() => {}); // logged by the client
    else if (distanceToEnd(element) <= loadDistance && !pages.state.isendBottom) pages.loadNewer().catch(() => {});
  }

  let last = { top: 0, width: 0, height: 0 };
  function onScroll(): void {
    const element = list.value;
    if (!element) return;
    const { scrollTop: top, clientWidth: width, clientHeight: height } = element;
    const isResized = width !== last.width || height !== last.height;
    // What has grown below since the last frame is no reason to leave the end, nor is another size of the window, at which the
    // browser scrolls by itself: only whoever scrolls up does.
    if (distanceToEnd(element) <= 2) isAtEnd.value = true;
    else if (top < last.top && !isResized) isAtEnd.value = false;
    last = { top, width, height };
    loadMore();
  }

  /** At the very top nothing scrolls any more: after a page that was refused this asks again. */
  function onWheel({ deltaY }: WheelEvent): void {
    if (deltaY < 0 && list.value?.scrollTop === 0) loadMore();
  }

  // Whoever stands at the end stays there while pictures, cards and names come in.
  const sizes = new ResizeObserver(() => {
    if (isAtEnd.value && pages.state.isendBottom) scrollToEnd();
    loadMore();
  });

  const seen = new Set<number>();
  const floors = new IntersectionObserver((changes) => {
    for (const { target, isIntersecting } of changes) {
      const floor = Number((target as HTMLElement).dataset["floor"]);
      if (isIntersecting) seen.add(floor);
      else seen.delete(floor);
    }
    sortedVisibleFloors.value = [...seen].sort((one, other) => one - other);
  });

  watch([list, content], ([element, inner]) => {
    sizes.disconnect();
    if (element) sizes.observe(element);
    if (inner) sizes.observe(inner);
  });

  watch(
    () => pages.state.list,
    async (entries, before) => {
      const element = list.value;
      // The browser keeps the view when posts come in above it, but not at the very top.
      const isGrowingAtTop =
        element?.scrollTop === 0 && before[0] && entries[0] && firstFloor(entries[0]) < firstFloor(before[0]);
      const height = element?.scrollHeight ?? 0;
      await nextTick();
      if (isGrowingAtTop && element?.scrollTop === 0) element.scrollTop = element.scrollHeight - height;
      floors.disconnect();
      seen.clear();
      for (const post of list.value?.querySelectorAll("[data-floor]") ?? []) floors.observe(post);
    },
  );
  onScopeDispose(() => {
    sizes.disconnect();
    floors.disconnect();
    clearTimeout(flashing?.timer);
  });

  function scrollToEnd(): void {
    const element = list.value;
    if (!element) return;
    element.scrollTop = element.scrollHeight;
    isAtEnd.value = true;
  }

  const postElement = (floor: number): HTMLElement | null => list.value?.querySelector(`[data-floor="${floor}"]`) ?? null;

  let flashing: { readonly post: HTMLElement; readonly timer: ReturnType<typeof setTimeout> } | undefined;
  /** `false` when the post is not in the list. */
  function showFloor(floor: number): boolean {
    const post = postElement(floor);
    if (!post) return false;
    isAtEnd.value = false;
    post.scrollIntoView({ block: "start" });
    if (flashing) {
      clearTimeout(flashing.timer);
      flashing.post.classList.remove("flash");
      post.getBoundingClientRect(); // so that the same post flashes anew
    }
    post.classList.add("flash");
    flashing = { post, timer: setTimeout(() => post.classList.remove("flash"), flashMs) };
    return true;
  }

  /** Reads what is on view anew. The first post on view stays where it is. */
  async function refresh(): Promise<void> {
    const first = sortedVisibleFloors.value[0];
    if (first === undefined || (isAtEnd.value && pages.state.isendBottom)) {
      if (await pages.showLatest()) {
        await nextTick();
        scrollToEnd();
      }
      return;
    }
    const top = postElement(first)?.getBoundingClientRect().top;
    if (!(await pages.showAround(first))) return;
    await nextTick();
    const post = postElement(first);
    if (post && top !== undefined) list.value!.scrollTop += post.getBoundingClientRect().top - top;
  }

  return { sortedVisibleFloors, isAtEnd: isAtEnd as Readonly<Ref<boolean>>, onScroll, onWheel, scrollToEnd, showFloor, refresh };
}
