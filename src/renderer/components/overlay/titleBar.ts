/** Asks as the window itself does: the nearest element that says so decides. */
function isTitleBar(element: Element | null | undefined): boolean {
  for (let one = element; one; one = one.parentElement) {
    const region = getComputedStyle(one).getPropertyValue("app-region");
    if (region === "drag" || region === "no-drag") return region === "drag";
  }
  return false;
}

/** A mask covers the title bar that the page draws itself: pressed there, it still moves the window. */
export function pressThrough({ clientX, clientY, currentTarget: mask }: PointerEvent): void {
  if (!(mask instanceof HTMLElement)) return;
  const below = document
    .elementsFromPoint(clientX, clientY)
    .find((element) => element !== mask && !element.classList.contains("nb_mask"));
  mask.style.setProperty("app-region", isTitleBar(below) ? "drag" : "no-drag");
}
