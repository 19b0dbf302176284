import type { Undo } from "@/common/cleanup";

/** What turns without end stands still while nobody sees the window: the browser draws a hidden one, too. */
export function restUnseen(page: Document): Undo {
  const note = (): void => void page.documentElement.classList.toggle("is-unseen", page.hidden);
  note();
  page.addEventListener("visibilitychange", note);
  return () => page.removeEventListener("visibilitychange", note);
}
