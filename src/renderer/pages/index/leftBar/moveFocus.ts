const steps: Readonly<Record<string, (from: number, count: number) => number>> = {
  ArrowDown: (from, count) => Math.min(from + 1, count - 1),
  ArrowUp: (from) => Math.max(from - 1, 0),
  Home: () => 0,
  End: (_from, count) => count - 1,
};

/** Arrow keys walk over all entries of a list, whatever groups they stand in; Enter and the space bar open one. */
export function moveFocus(event: KeyboardEvent): void {
  const step = steps[event.key];
  if (!step) return;
  const entries = [...(event.currentTarget as HTMLElement).querySelectorAll("button")];
  const from = entries.indexOf(document.activeElement as HTMLButtonElement);
  if (from < 0) return;
  event.preventDefault();
  entries[step(from, entries.length)]?.focus();
}
