/** For the mouse on what stands around a list of files: whoever sorts or goes back with it walks on through the files by key. */
export function keepKeyboard(event: MouseEvent): void {
  if (!(event.target instanceof Element) || !event.target.closest("button")) return;
  event.preventDefault();
  if (event.detail > 1) return; // of a double click the second confirms no name that the first has asked for
  const { activeElement } = document;
  if (activeElement instanceof HTMLElement && activeElement.role !== "grid") activeElement.blur(); // a name that is typed counts
}
