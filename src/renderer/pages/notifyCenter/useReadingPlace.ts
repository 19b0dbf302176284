import { computed, nextTick, onMounted, onUnmounted, shallowRef, watch, type Ref } from "vue";
import type { NotifyMessage } from "@/common/contract/notifyManager";
import { usePlatform } from "@/renderer/platform/platform";

type Needs = {
  /** What scrolls; its only child holds an element for each message, in their order. */
  readonly list: Readonly<Ref<HTMLElement | null>>;
  readonly items: Readonly<Ref<readonly NotifyMessage[]>>;
  readonly unreadAtFirst: Readonly<Ref<number>>;
  readonly hasOlder: Readonly<Ref<boolean>>;
  readonly olderState: Readonly<Ref<"ready" | "loading" | "failed">>;
  readonly loadOlder: (limit?: number) => Promise<boolean>;
};

/** Two places are the same within a pixel: scaled windows have parts of them. */
const nearPx = 2;

/** Where the member reads: what is on view stays there, whatever comes above and below, and counts as read. */
export function useReadingPlace({ list, items, unreadAtFirst, hasOlder, olderState, loadOlder }: Needs) {
  const { Api } = usePlatform();

  const rowOf = (index: number): Element | undefined => list.value?.firstElementChild?.children[index];
  const indexOf = (id: string): number => items.value.findIndex(({ msg_id }) => msg_id === id);

  // ---- what has been read

  /** The newest message that has been on the screen. */
  const seenId = shallowRef("");
  const bottomNewMessageCount = computed(() => (seenId.value ? items.value.length - 1 - indexOf(seenId.value) : 0));

  let toldId = "";
  let isTelling = false;
  async function tellRead(): Promise<void> {
    if (isTelling || toldId === seenId.value) return;
    isTelling = true;
    const id = seenId.value;
    try {
      await Api.getNotifyCenterRedPoint({ read_id: id });
      toldId = id;
    } catch {
      // logged by the client; the next look tells it
    }
    isTelling = false;
    if (id !== seenId.value) await tellRead();
  }

  /** A message has been on the screen once half of it has. */
  function noteSeen(): void {
    const lower = list.value?.getBoundingClientRect().bottom;
    if (lower === undefined || document.visibilityState !== "visible") return;
    const before = indexOf(seenId.value);
    let at = items.value.length - 1;
    for (; at > before; at--) {
      const row = rowOf(at)?.getBoundingClientRect();
      if (row && row.height > 0 && (row.top + row.bottom) / 2 <= lower) break;
    }
    if (at > before) seenId.value = items.value[at]?.msg_id ?? "";
    void tellRead();
  }

  // ---- what was new when the window opened

  const newMessageCount = shallowRef(0);
  const isNeedShowNewMessageTag = shallowRef(false);
  let newestAtFirst = "";

  /** Below 0 it has not been read from the server yet. */
  const firstNewIndex = (): number => indexOf(newestAtFirst) + 1 - newMessageCount.value;
  function isFirstNewAbove(): boolean {
    const row = rowOf(firstNewIndex());
    if (!row) return true;
    return row.getBoundingClientRect().top < (list.value?.getBoundingClientRect().top ?? 0) - nearPx;
  }
  function endNewMessageTip(): void {
    newMessageCount.value = 0;
    isNeedShowNewMessageTag.value = false;
  }

  function leadTo(index: number): void {
    rowOf(index)?.scrollIntoView({ block: "start" });
    list.value?.focus({ preventScroll: true }); // the tip that was clicked may go
  }
  async function handleClickNewMessage(): Promise<void> {
    while (firstNewIndex() < 0 && hasOlder.value) if (!(await loadOlder(-firstNewIndex()))) break; // which the list says at its top
    await nextTick();
    leadTo(Math.max(firstNewIndex(), 0));
    if (firstNewIndex() >= 0 || !hasOlder.value) endNewMessageTip();
  }
  const handleClickBottomNewMessage = (): void => leadTo(indexOf(seenId.value) + 1);

  // ---- where the list stands

  let isAtEnd = true;
  function look(): void {
    const box = list.value;
    if (!box || items.value.length === 0) return;
    if (isAtEnd) box.scrollTop = box.scrollHeight;
    if (hasOlder.value && olderState.value === "ready" && box.scrollTop < box.clientHeight) void loadOlder();
    noteSeen();
  }

  function handleScroll(): void {
    const box = list.value;
    if (!box) return;
    isAtEnd = box.scrollHeight - box.clientHeight - box.scrollTop <= nearPx;
    look();
    if (newMessageCount.value > 0 && !isFirstNewAbove()) endNewMessageTip();
  }

  // The browser holds what is on view in its place, but not at the very top.
  watch(
    () => items.value[0]?.msg_id,
    async (_first, before) => {
      const row = before === undefined ? undefined : rowOf(0);
      const top = row?.getBoundingClientRect().top ?? 0;
      await nextTick();
      if (row?.isConnected && list.value) list.value.scrollTop += row.getBoundingClientRect().top - top;
    },
  );

  // Whatever changes a height, be it a message, a picture or the window, happens before the next picture is drawn.
  const sizes = new ResizeObserver(look);
  watch(list, async (box) => {
    sizes.disconnect();
    if (!box) return;
    sizes.observe(box);
    if (box.firstElementChild) sizes.observe(box.firstElementChild);
    look();
    newestAtFirst = items.value.at(-1)?.msg_id ?? "";
    newMessageCount.value = unreadAtFirst.value;
    isNeedShowNewMessageTag.value = newMessageCount.value > 0 && isFirstNewAbove();
  });
  onMounted(() => document.addEventListener("visibilitychange", noteSeen));
  onUnmounted(() => {
    sizes.disconnect();
    document.removeEventListener("visibilitychange", noteSeen);
  });

  return {
    newMessageCount,
    isNeedShowNewMessageTag,
    bottomNewMessageCount,
    handleScroll,
    handleClickNewMessage,
    handleClickBottomNewMessage,
  };
}
