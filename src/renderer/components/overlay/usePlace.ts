/*
 * Turns a placement function into a reactive style. The layer is measured and placed on mount,
 * then again whenever it is resized or the window resizes or scrolls, until the scope is disposed.
 */
import { onMounted, onScopeDispose, shallowRef, type ShallowRef } from "vue";
import type { Point, Size } from "@/renderer/components/overlay/places";

/** Keeps a layer where `place` puts it, whichever of the two changes: its size, the window's, or what has scrolled below. */
export function usePlace(
  root: () => HTMLElement | null,
  place: (own: Size, page: Size) => Point,
): ShallowRef<{ readonly top: string; readonly left: string }> {
  const style = shallowRef({ top: "0", left: "0" });
  function put(): void {
    const element = root();
    // Before mounting, or while the layer is not rendered, there is nothing to measure and the
    // last style stays.
    if (!element) return;
    const own = { width: element.offsetWidth, height: element.offsetHeight };
    const { top, left } = place(own, { width: innerWidth, height: innerHeight });
    style.value = { top: `${top}px`, left: `${left}px` };
  }
  const observer = new ResizeObserver(put);
  const listeners = new AbortController();
  // Scroll events of inner elements do not bubble; capture lets the window hear them too.
  for (const change of ["resize", "scroll"])
    window.addEventListener(change, put, { signal: listeners.signal, capture: true, passive: true });
  onMounted(() => {
    put();
    const element = root();
    if (element) observer.observe(element);
  });
  onScopeDispose(() => {
    listeners.abort();
    observer.disconnect();
  });
  return style;
}
