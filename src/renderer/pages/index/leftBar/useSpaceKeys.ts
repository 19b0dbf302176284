import { onScopeDispose } from "vue";
import { useBus } from "@/renderer/bus/bus";
import { moveFocus } from "@/renderer/pages/index/leftBar/moveFocus";
import { useStore } from "@/renderer/platform/useStore";

/** Whoever holds a key down wants the entry where it stops, not those on the way. */
const openAfterMs = 100;

/** The keyboard of the left bar, while it is what the keys act on. */
export function useSpaceKeys(list: () => HTMLElement | null): void {
  const store = useStore();
  const bus = useBus();
  let timer: ReturnType<typeof setTimeout> | undefined;

  function openSoon(entry: HTMLElement): void {
    clearTimeout(timer);
    if (!entry.hasAttribute("aria-current")) timer = setTimeout(() => entry.click(), openAfterMs);
  }

  function handleKeydown(event: KeyboardEvent): void {
    const root = list();
    const isMeant = event.target === document.body || root?.contains(event.target as Node);
    if (!root || !isMeant || store.state.folder.focusArea !== "leftBar") return;
    if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return;
    if (event.key === "ArrowRight") {
      event.preventDefault();
      store.commit("folder_setFocusArea", { focusArea: "fileList" });
      bus.emit("leftbar_focusFirstItemWhenLeftKeyClick");
      // Before the files are there nobody has taken the keyboard, and from here their keys are not heard.
      if (document.activeElement instanceof HTMLElement && root.contains(document.activeElement)) document.activeElement.blur();
      return;
    }
    const entry = moveFocus(event, root);
    if (entry) openSoon(entry);
  }

  window.addEventListener("keydown", handleKeydown);
  onScopeDispose(() => {
    window.removeEventListener("keydown", handleKeydown);
    clearTimeout(timer);
  });
}
