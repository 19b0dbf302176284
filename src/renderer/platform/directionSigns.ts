import type { Undo } from "@/common/cleanup";

const signs = /[\u202a-\u202e\u2066-\u2069]/;
const allSigns = new RegExp(signs, "g");

/** Signs that turn the direction of writing get a visible mark: behind one "gpj.exe" reads "exe.jpg", and a program passes for a picture. */
export const markDirectionSigns = (text: string): string => text.replace(allSigns, "\ufffd");

function markText(node: Node): void {
  const { data } = node as Text;
  // What is being written keeps its signs, or they would be lost with the next save.
  if (signs.test(data) && !node.parentElement?.closest("[contenteditable]")) (node as Text).data = markDirectionSigns(data);
}

function markTitle(element: Element): void {
  const title = element.getAttribute("title") ?? "";
  if (signs.test(title)) element.setAttribute("title", markDirectionSigns(title));
}

function markAll(node: Node): void {
  if (node instanceof Text) markText(node);
  if (!(node instanceof Element)) return;
  if (signs.test(node.textContent)) {
    const texts = document.createTreeWalker(node, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) markText(texts.currentNode);
  }
  markTitle(node);
  node.querySelectorAll("[title]").forEach(markTitle);
}

/** Marks them in all that a page draws, before it is seen. Names themselves, and what stands in fields, stay as they are. */
export function watchDirectionSigns(page: Document): Undo {
  const observer = new MutationObserver((records) => {
    for (const { type, target, addedNodes } of records) {
      if (type === "characterData") markText(target);
      else if (type === "attributes") markTitle(target as Element);
      else addedNodes.forEach(markAll);
    }
  });
  observer.observe(page, { subtree: true, childList: true, characterData: true, attributeFilter: ["title"] });
  markAll(page.documentElement);
  return () => observer.disconnect();
}
