/** Pages count their readers by pictures of one pixel. */
const isDot = (picture: HTMLImageElement): boolean =>
  (["width", "height"] as const).some((side) => parseFloat(picture.getAttribute(side) ?? picture.style[side]) <= 1);

/** Of copied markup, but for those that stand for an emoji or for nothing. They load nothing. */
export const picturesIn = (html: string): readonly HTMLImageElement[] =>
  [...new DOMParser().parseFromString(html, "text/html").querySelectorAll("img")].filter(
    (picture) => !picture.closest("[data-atom], .ProseMirror-separator") && !isDot(picture),
  );

/** Pictures of strange servers and of local files are not read by themselves: a copied page could ask for any of them. */
export const leftOutNote = { type: "none", message: "部分图片未能粘贴，请单独复制这些图片" } as const;
