/*
 * Sends addresses of different kinds through `Links.open` and checks which reach `window.open`,
 * which reach the handler for own addresses, and which reach neither.
 */
import { expect, test, vi } from "vitest";
import { Links } from "@/renderer/platform/links";

/**
 * A case without `opened` or `taken` expects that way to stay unused.
 */
const cases = [
  { name: "an outside address in a window of its own", href: "https://drive.test/a?b=1", opened: ["https://drive.test/a?b=1"] },
  { name: "the program's own command to whoever takes it", href: "AdUrlAdpter://next?a=1", taken: ["AdUrlAdpter://next?a=1"] },
  { name: "a script nowhere", href: " javascript:alert(1)" },
  { name: "a local file nowhere", href: "file:///etc/passwd" },
  { name: "a page of our own nowhere", href: new URL("/index.html", location.href).href },
];
test.each(cases)("a link leads $name", ({ href, opened = [], taken = [] }) => {
  // Replaced so that no real window opens; restored at the end, so each case counts its own calls.
  const open = vi.spyOn(window, "open").mockReturnValue(null);
  const own: string[] = [];
  const links = new Links();
  links.onOwnAddress((address) => own.push(address));
  links.open(href);
  expect([open.mock.calls.map(([address]) => address), own]).toEqual([opened, taken]);
  open.mockRestore();
});
