import { onBeforeUnmount, watch, type ShallowRef } from "vue";

const edge = 32;

/** Lists end above the card at the window's corner, so that it hides no row for good. */
export function useCardRoom(card: Readonly<ShallowRef<HTMLElement | null>>): void {
  const { style } = document.documentElement;
  const leaveRoom = (height: number): void => style.setProperty("--nb_cardRoom", `${height}px`);
  const observer = new ResizeObserver(() => leaveRoom(card.value ? card.value.offsetHeight + edge : 0));
  watch(card, (element, before) => {
    if (before) observer.unobserve(before);
    if (element) observer.observe(element);
    else leaveRoom(0);
  });
  onBeforeUnmount(() => {
    observer.disconnect();
    leaveRoom(0);
  });
}
