const steps: Readonly<Record<string, (from: number, count: number) => number>> = {
  ArrowDown: (from, count) => Math.min(from + 1, count - 1),
  ArrowUp: (from) => Math.max(from - 1, 0),
  Home: () => 0,
  End: (_from, count) => count - 1,
};

/**
 * Arrow keys walk over all entries of the list, whatever groups they stand in, from the one that has the focus, else from the one
 * that the tab key reaches. Answers the entry that they have come to.
 */
export function moveFocus(event: KeyboardEvent, list: HTMLElement): HTMLElement | undefined {
  const step = steps[event.key];
  if (!step) return undefined;
  const entries = [...list.querySelectorAll<HTMLElement>(".nb_leftbar_item")];
  const focused = entries.indexOf(document.activeElement as HTMLElement);
  const from = focused < 0 ? entries.findIndex(({ tabIndex }) => tabIndex === 0) : focused;
  if (from < 0) return undefined;
  event.preventDefault();
  const next = entries[step(from, entries.length)];
  next?.focus();
  return next;
}
