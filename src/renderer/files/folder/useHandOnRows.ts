import { computed, onScopeDispose, shallowRef, watch } from "vue";
import { useStore } from "@/renderer/platform/useStore";

/** So long browsers and systems wait for the second click. */
export const doubleClickMs = 500;

/**
 * Whether a hand is on a row: its button is down, or a second click may follow. That one would hit what has come there meanwhile.
 * Frames, drags and names that are typed have a status of their own.
 */
export function useHandOnRows() {
  const { folder } = useStore().state;
  const isPressed = shallowRef(false);
  const isOn = computed(() => isPressed.value && folder.fileListStatus === "normal");

  let timer: ReturnType<typeof setTimeout> | undefined;
  function press({ target }: Event): void {
    clearTimeout(timer);
    isPressed.value = target instanceof Element && target.closest("[data-index]") !== null;
  }
  function letGo(): void {
    clearTimeout(timer);
    isPressed.value = false;
  }
  function release(): void {
    clearTimeout(timer);
    timer = setTimeout(letGo, doubleClickMs);
  }
  const listeners = new AbortController();
  const options = { signal: listeners.signal, capture: true, passive: true };
  window.addEventListener("pointerdown", press, options);
  window.addEventListener("pointerup", release, options);
  // Nobody presses a key between two clicks, and a drag takes the pointer away from the page.
  for (const type of ["dblclick", "keydown", "pointercancel"]) window.addEventListener(type, letGo, options);
  onScopeDispose(() => {
    listeners.abort();
    letGo();
  });

  return {
    isOn: (): boolean => isOn.value,
    whenAway: (): Promise<void> =>
      new Promise((resolve) => {
        if (!isOn.value) return resolve();
        const stop = watch(
          isOn,
          () => {
            stop();
            resolve();
          },
          { flush: "sync" },
        );
      }),
  };
}
