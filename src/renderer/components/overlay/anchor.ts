import type { Box } from "@/renderer/components/overlay/places";

/** What a popover stands beside: an element, or a component with one element, as template refs give them. */
export type Anchor = Element | { readonly $el: unknown } | null | undefined;

export const elementOf = (anchor: Anchor): Element | undefined =>
  anchor instanceof Element ? anchor : (anchor?.$el as Element | undefined);

export const boxOf = (anchor: Anchor): Box => elementOf(anchor)?.getBoundingClientRect() ?? new DOMRect();

/** Neither in the layer nor in its anchor, nor in what has been opened from the layer and lies above it. */
export function isOutside(target: EventTarget | null, layer: HTMLElement | null, anchor: Anchor): boolean {
  if (!(target instanceof Element) || !layer || elementOf(anchor)?.contains(target)) return false;
  const other = target.closest<HTMLElement>(".nb_layer");
  return !other || Number(other.style.zIndex) < Number(layer.style.zIndex);
}
