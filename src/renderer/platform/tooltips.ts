import type { Undo } from "@/common/cleanup";

const withoutSpaces = (text: string): string => text.replaceAll(/\s/g, "");

/** Nothing of its title is hidden or cut off. */
const showsTitle = (element: HTMLElement): boolean =>
  withoutSpaces(element.innerText).includes(withoutSpaces(element.title)) &&
  [element, ...element.querySelectorAll("*")].every(
    (part) => part.scrollWidth <= part.clientWidth && part.scrollHeight <= part.clientHeight,
  );

/** Under the pointer, what can be read in full loses its title: the system's tooltip would say it again, and cover the next row. */
export function hideNeedlessTooltips(page: Document): Undo {
  let hidden: { readonly element: HTMLElement; readonly title: string } | undefined;
  const hearPointer = ({ target }: MouseEvent): void => {
    const element = (target as Element).closest<HTMLElement>("[title]");
    if (hidden && hidden.element !== element) {
      if (hidden.element.getAttribute("title") === "") hidden.element.title = hidden.title; // else it has got a new one
      hidden = undefined;
    }
    if (!element?.title || !showsTitle(element)) return;
    hidden = { element, title: element.title };
    element.title = "";
  };
  page.addEventListener("mousemove", hearPointer); // "mouseover" comes for every row that scrolls by
  return () => page.removeEventListener("mousemove", hearPointer);
}
