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
  let giveBack: Undo = () => {};
  const hearPointer = ({ target }: MouseEvent): void => {
    giveBack(); // first: the text may have got less room since
    const element = (target as Element).closest<HTMLElement>("[title]");
    if (!element?.title || !showsTitle(element)) return;
    const { title } = element;
    element.title = "";
    giveBack = () => {
      if (element.getAttribute("title") === "") element.title = title; // else it has got a new one
    };
  };
  page.addEventListener("mouseover", hearPointer);
  return () => page.removeEventListener("mouseover", hearPointer);
}
