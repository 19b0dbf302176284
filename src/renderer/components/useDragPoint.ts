import { nextTick, onScopeDispose } from "vue";

export type DragPoint = Pick<MouseEvent, "clientX" | "clientY">;

/**
 * Where a drag is. While a list scrolls by itself below a pointer that rests, the browser tells nothing, and at the drop it names the element
 * that was there before. So whoever takes a drop asks `elementAt`; `mark` is called again when something has scrolled.
 */
export function useDragPoint(mark: (point: DragPoint) => void) {
  let last: DragPoint | undefined;
  async function markAgain(): Promise<void> {
    await nextTick(); // the rows are where the member sees them
    if (last) mark(last);
  }
  const listeners = new AbortController();
  window.addEventListener("scroll", markAgain, { signal: listeners.signal, capture: true, passive: true });
  onScopeDispose(() => listeners.abort());

  return {
    elementAt: ({ clientX, clientY }: DragPoint): Element | null => document.elementFromPoint(clientX, clientY),
    /** Nothing when the drag has left, or is over. */
    note: (point?: DragPoint): void => void (last = point),
  };
}
