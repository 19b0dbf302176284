/*
 * Mounts a tip beside a row that keeps its own mouse and key events from bubbling, and counts how
 * often the tip asks to be closed.
 */
import { expect, test } from "vitest";
import { h } from "vue";
import RowTip from "@/renderer/files/rowTip/RowTip.vue";
import { openTestPage } from "@/renderer/testPage.fixture";

test("a row's tip goes with the next click or key elsewhere, also on what keeps that to itself, and stays for its own link", async () => {
  let closed = 0;
  // The row stops bubbling, so a tip that listened for bubbled events further up would miss them.
  const stop = (event: Event): void => event.stopPropagation();
  await openTestPage(
    () => [
      h("div", { id: "row", onMouseup: stop, onKeydown: stop }),
      h(RowTip, { referenceDomId: "row", desc: "rights", operateDesc: "change", onClose: () => closed++ }),
    ],
    {},
  );
  const link = document.querySelector(".nb_multyTips_operate_link");
  const row = document.getElementById("row");
  const send = (target: Element | null, event: Event): number => {
    target?.dispatchEvent(event);
    return closed;
  };
  // Running totals: the link and Tab leave 0, and since the count never removes the tip, Escape
  // can add a second close.
  expect([
    send(link, new MouseEvent("mouseup", { bubbles: true })),
    send(row, new KeyboardEvent("keydown", { key: "Tab", bubbles: true })),
    send(row, new MouseEvent("mouseup", { bubbles: true })),
    send(row, new KeyboardEvent("keydown", { key: "Escape", bubbles: true })),
  ]).toEqual([0, 0, 1, 2]);
});
