/*
 * Checks that tabStopAfter wraps at both ends of a dialog and counts links inside a shadow root
 * among its stops.
 */
import { expect, test } from "vitest";
import { tabStopAfter } from "@/renderer/components/overlay/tabStops";

test("the tab key goes round in a dialog of two stops, one of them in a server's markup", () => {
  const dialog = document.createElement("div");
  dialog.innerHTML = "<div></div><button>close</button>";
  const [host, button] = [dialog.querySelector("div")!, dialog.querySelector("button")!];
  host.attachShadow({ mode: "open" }).innerHTML = '<a href="x:">link</a>';
  const link = host.shadowRoot!.querySelector("a")!;
  document.body.append(dialog);
  expect(tabStopAfter(dialog, dialog, false)).toBe(link);
  expect(tabStopAfter(button, dialog, false)).toBe(link);
  link.focus();
  // document.activeElement is the shadow host here, so the link is found only by descending into
  // its root; backwards from stop 0 leads to the last.
  expect(tabStopAfter(document.activeElement, dialog, true)).toBe(button);
  expect(tabStopAfter(document.activeElement, dialog, false)).toBeUndefined(); // the browser finds the next one
  dialog.remove();
});
