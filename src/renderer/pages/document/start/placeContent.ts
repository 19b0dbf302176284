/** Below the documents' own header, in px. */
const headerHeight = 40;
const unknownTop = 26;
const moveMs = 1_000;

/** Documents leave it to the program to put their text below their header. */
export function placeContent(): void {
  if (!location.href.includes("docid=w2_")) return;
  let top = unknownTop;
  try {
    top = document.getElementById("header")!.getBoundingClientRect().top;
  } catch (error) {
    console.log("headerTop err", error);
  }
  const place = `${headerHeight + top}px`;
  const content = document.getElementById("content-container");
  if (content) {
    const { transition } = content.style;
    Object.assign(content.style, { transition: "none", top: place });
    setTimeout(() => (content.style.transition = transition), moveMs);
  }
  const others = document.getElementById("non-editor");
  if (others) others.style.top = place;
}
