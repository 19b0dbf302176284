/*
 * Ties a loading mask to an element through a directive. Mounting and updating compare the bound
 * value with the mask on record and open or close one; unmounting closes what is left.
 */
import type { DirectiveBinding, ObjectDirective } from "vue";
import type { Note } from "@/renderer/components/overlay/messages";
import { overlaysOf } from "@/renderer/components/overlay/overlays";

const masks = new WeakMap<HTMLElement, Pick<Note, "close">>();

function follow(element: HTMLElement, { value, modifiers, instance }: DirectiveBinding<boolean, "fullscreen">): void {
  const mask = masks.get(element);
  // Updates also come when the value has not changed; without this check each would stack another
  // mask.
  if (value === (mask !== undefined) || !instance) return;
  mask?.close();
  if (value) {
    const { messages } = overlaysOf(instance.$.appContext.app);
    masks.set(element, messages.loading({ fullscreen: modifiers.fullscreen, target: element }));
  } else masks.delete(element);
}

/** `v-loading="isBusy"` covers the element for that time, `v-loading.fullscreen` the whole window. */
export const vLoading: ObjectDirective<HTMLElement, boolean, "fullscreen"> = {
  mounted: follow,
  updated: follow,
  beforeUnmount(element) {
    masks.get(element)?.close();
    masks.delete(element);
  },
};
