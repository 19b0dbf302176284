import { shallowRef } from "vue";

const narrowestPx = 164;
const widestShare = 0.25;

/** The member draws the line between a column at the left and the content. At a limit only the pointer changes, to say that there is one. */
export function useColumnWidth(measure: () => number) {
  /** In pixels; 0 is the width of the style sheet. */
  const columnWidth = shallowRef(0);
  const handleCursor = shallowRef("col-resize");
  let grabbed: { readonly width: number; readonly x: number } | undefined;

  function cursorAt(width: number): string {
    if (width >= window.innerWidth * widestShare) return "w-resize";
    return width <= narrowestPx ? "e-resize" : "col-resize";
  }

  function grab({ clientX, pointerId, currentTarget }: PointerEvent): void {
    // The handle keeps the pointer, and with it the cursor, wherever it goes until the button is released.
    (currentTarget as HTMLElement).setPointerCapture(pointerId);
    grabbed = { width: measure(), x: clientX };
  }

  function drag({ clientX }: PointerEvent): void {
    if (!grabbed) return;
    const width = grabbed.width + clientX - grabbed.x;
    handleCursor.value = cursorAt(width);
    if (handleCursor.value === "col-resize") columnWidth.value = width;
  }

  return {
    columnWidth,
    handleCursor,
    handleEvents: {
      pointerenter: () => (handleCursor.value = cursorAt(measure())),
      pointerdown: grab,
      pointermove: drag,
      lostpointercapture: () => (grabbed = undefined),
    },
  };
}
