/*
 * Plays a drag with made-up pointer events in a window 1000 wide, where the column may move
 * between 164 and 250, both excluded.
 */
import { expect, test } from "vitest";
import { useColumnWidth } from "@/renderer/components/useColumnWidth";

const pointer = (clientX: number): PointerEvent =>
  ({ clientX, pointerId: 1, currentTarget: { setPointerCapture: () => {} } }) as never;

test("the line follows the pointer between its limits, and stays when the button is released", () => {
  Object.assign(window, { innerWidth: 1000 });
  const { columnWidth, handleCursor, handleEvents } = useColumnWidth(() => 200);
  const drag = (clientX: number): [number, string] => {
    handleEvents.pointermove(pointer(clientX));
    return [columnWidth.value, handleCursor.value];
  };
  expect(drag(240)).toEqual([0, "col-resize"]); // not grabbed yet

  // Grabbed at 201 with a width of 200, so the width is the pointer's x less 1: 251 gives 250,
  // which changes only the cursor.
  handleEvents.pointerdown(pointer(201));
  expect(drag(241)).toEqual([240, "col-resize"]);
  expect(drag(251)).toEqual([240, "w-resize"]);
  expect(drag(166)).toEqual([165, "col-resize"]);
  expect(drag(165)).toEqual([165, "e-resize"]);

  handleEvents.lostpointercapture();
  expect(drag(220)).toEqual([165, "e-resize"]);
});
