const focusable = "a[href], button, input, select, textarea, iframe, summary, [tabindex], [contenteditable='true']";

function isTabStop(element: HTMLElement): boolean {
  if (element.tabIndex < 0 || element.matches(":disabled, [type='hidden']") || !element.checkVisibility()) return false;
  // Of a group of radio buttons the tab key reaches the chosen one alone.
  if (!(element instanceof HTMLInputElement) || element.type !== "radio" || element.checked) return true;
  return ![...document.getElementsByName(element.name)].some((one) => one instanceof HTMLInputElement && one.checked);
}

/** In the order of the page, with those of a server's markup, which has a tree of its own. */
const stopsIn = (root: ParentNode): HTMLElement[] =>
  [...root.querySelectorAll<HTMLElement>("*")].flatMap((element) => [
    ...(element.matches(focusable) && isTabStop(element) ? [element] : []),
    ...(element.shadowRoot ? stopsIn(element.shadowRoot) : []),
  ]);

const innermost = (focused: Element | null): Element | null =>
  focused?.shadowRoot?.activeElement ? innermost(focused.shadowRoot.activeElement) : focused;

/**
 * Where the tab key goes in a dialog: round and round, by way of the notes above it, whose links can be used all the time.
 * Nothing where the browser finds the way itself.
 */
export function tabStopAfter(from: Element | null, dialog: HTMLElement | null, isBackwards: boolean): HTMLElement | undefined {
  if (!dialog) return undefined;
  const inside = stopsIn(dialog);
  const stops = [...inside, ...[...document.querySelectorAll(".nb_notes")].flatMap(stopsIn)];
  const at = stops.indexOf(innermost(from) as HTMLElement);
  const to = isBackwards ? (at > 0 ? at - 1 : stops.length - 1) : (at + 1) % stops.length;
  const staysInside = at >= 0 && to === at + (isBackwards ? -1 : 1) && Math.max(to, at) < inside.length;
  return staysInside ? undefined : (stops[to] ?? dialog);
}
