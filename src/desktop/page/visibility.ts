/**
 * To the browser a hidden window is a visible one, so that its page goes on at full speed. Here the page learns that nobody
 * sees it, by the usual names, and can rest what is only looked at. Answers what to call after a change.
 */
export function announceVisibility(isVisible: () => boolean): () => void {
  Object.defineProperties(document, {
    hidden: { get: () => !isVisible() },
    visibilityState: { get: () => (isVisible() ? "visible" : "hidden") },
  });
  let told = isVisible();
  return () => {
    if (told === isVisible()) return;
    told = isVisible();
    document.dispatchEvent(new Event("visibilitychange", { bubbles: true }));
  };
}
