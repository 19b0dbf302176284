/** The click that comes with the end of a movement means nothing. */
export function muteNextClick(): void {
  const mute = (event: MouseEvent): void => event.stopPropagation();
  window.addEventListener("click", mute, { capture: true, once: true });
  // It comes at once or never.
  setTimeout(() => window.removeEventListener("click", mute, { capture: true }));
}
