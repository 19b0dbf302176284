/** The list of the board on view, and in it the post of that floor. */
const postListElement = (): HTMLElement | null => document.querySelector("#post_list");
const postOf = (list: HTMLElement, floor: number): HTMLElement | null =>
  list.querySelector(`.blackboard_post[data-floor="${floor}"]`);

/** What changes the width of the posts moves them all. That of this floor stays where it was on the screen. */
export function keepFloorPosition(floor: number, change: () => void): void {
  const list = postListElement();
  const bottomBefore = list && postOf(list, floor)?.getBoundingClientRect().bottom;
  change();
  if (!list || bottomBefore === undefined) return;
  requestAnimationFrame(() => {
    const bottom = postOf(list, floor)?.getBoundingClientRect().bottom;
    if (bottom !== undefined) list.scrollTop += bottom - (bottomBefore ?? bottom);
  });
}
