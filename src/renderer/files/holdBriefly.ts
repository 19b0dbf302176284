import { computed, onScopeDispose, shallowRef, watch, type ComputedRef } from "vue";

/** So long nobody misses an answer, and everybody would see a flash of nothing. */
const holdMs = 200;

/** What is on view, and while the next is awaited what was on view, for a moment at most. */
export function holdBriefly<View extends object>(view: () => View, isWaiting: () => boolean): ComputedRef<View> {
  const isHeld = shallowRef(false);
  let timer: ReturnType<typeof setTimeout> | undefined;
  const end = (): void => {
    clearTimeout(timer);
    isHeld.value = false;
  };
  onScopeDispose(end);
  watch(
    isWaiting,
    (waits) => {
      end();
      if (!waits) return;
      isHeld.value = true;
      timer = setTimeout(end, holdMs);
    },
    { flush: "sync" },
  );
  return computed<View>((before) => (isHeld.value && before ? before : view()));
}
