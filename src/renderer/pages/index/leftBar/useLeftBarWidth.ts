import { onScopeDispose, shallowRef, watch, type ShallowRef } from "vue";
import type { Setting } from "@/renderer/platform/Setting";

const narrowestPx = 164;
const widestShare = 0.25;

/** The member draws the line between left bar and content. At a limit only the pointer changes, to say that there is one. */
export function useLeftBarWidth(columnWidth: () => number) {
  /** In pixels; 0 is the width of the style sheet. */
  const leftBarWidth = shallowRef(0);
  const handleCursor = shallowRef("col-resize");
  let grabbed: { readonly width: number; readonly x: number } | undefined;

  function cursorAt(width: number): string {
    if (width >= window.innerWidth * widestShare) return "w-resize";
    return width <= narrowestPx ? "e-resize" : "col-resize";
  }

  function grab({ clientX, pointerId, currentTarget }: PointerEvent): void {
    // The handle keeps the pointer, and with it the cursor, wherever it goes until the button is released.
    (currentTarget as HTMLElement).setPointerCapture(pointerId);
    grabbed = { width: columnWidth(), x: clientX };
  }

  function drag({ clientX }: PointerEvent): void {
    if (!grabbed) return;
    const width = grabbed.width + clientX - grabbed.x;
    handleCursor.value = cursorAt(width);
    if (handleCursor.value === "col-resize") leftBarWidth.value = width;
  }

  return {
    leftBarWidth,
    handleCursor,
    handleEvents: {
      pointerenter: () => (handleCursor.value = cursorAt(columnWidth())),
      pointerdown: grab,
      pointermove: drag,
      lostpointercapture: () => (grabbed = undefined),
    },
  };
}

const keptAfterMs = 1000;

/** The line stands where the member has left it, also after the next start. */
export function keepLeftBarWidth(
  leftBarWidth: ShallowRef<number>,
  { fetchUserSettingByLocal, updateUserSettingByLocal }: Pick<Setting, "fetchUserSettingByLocal" | "updateUserSettingByLocal">,
): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let kept = 0;
  watch(leftBarWidth, (width) => {
    clearTimeout(timer);
    if (width === kept) return;
    timer = setTimeout(() => {
      kept = width;
      updateUserSettingByLocal({ leftBarWidth: width }).catch(() => {}); // logged by the client
    }, keptAfterMs);
  });
  onScopeDispose(() => clearTimeout(timer));

  fetchUserSettingByLocal()
    .then((setting) => {
      kept = setting?.leftBarWidth ?? 0;
      leftBarWidth.value ||= kept;
    })
    .catch(() => {}); // logged by the client
}
