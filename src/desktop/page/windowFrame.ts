import type { Grip, WindowFacts } from "@/desktop/page/messages";

const edgeWidth = 5;
const cornerWidth = 12;

/** Moves and sizes go through the shell: Chromium holds the pointer, so the window manager can't take the window over. */
export type FrameActions = {
  take(grip: Grip, x: number, y: number): void;
  drag(x: number, y: number): void;
  toggleMaximized(): void;
};

export function edgeAt(x: number, y: number, width: number, height: number): Exclude<Grip, "title"> | undefined {
  if (Math.min(x, y, width - 1 - x, height - 1 - y) >= edgeWidth) return undefined;
  const upDown = y < cornerWidth ? "n" : y >= height - cornerWidth ? "s" : "";
  const leftRight = x < cornerWidth ? "w" : x >= width - cornerWidth ? "e" : "";
  return (upDown + leftRight) as Exclude<Grip, "title">;
}

/** The style "app-region" marks what the window is moved by: "drag", and "no-drag" for buttons within. */
function isTitleBar(target: EventTarget | null): boolean {
  for (let element = target instanceof Element ? target : null; element; element = element.parentElement) {
    const region = getComputedStyle(element).getPropertyValue("app-region");
    if (region === "drag" || region === "no-drag") return region === "drag";
  }
  return false;
}

/** The title bar and the edges of a window without a frame of the window manager's. */
export function drawFrame(state: () => WindowFacts, actions: FrameActions): void {
  const cursor = new CSSStyleSheet();
  document.adoptedStyleSheets.push(cursor);
  let shownEdge: string | undefined;
  let isHeld = false;

  const edgeUnder = (event: MouseEvent): Grip | undefined =>
    state().canResize ? edgeAt(event.clientX, event.clientY, innerWidth, innerHeight) : undefined;
  const gripUnder = (event: MouseEvent): Grip | undefined => edgeUnder(event) ?? (isTitleBar(event.target) ? "title" : undefined);
  const showCursor = (event: MouseEvent): void => {
    const edge = edgeUnder(event);
    if (edge === shownEdge) return;
    shownEdge = edge;
    cursor.replaceSync(edge ? `* { cursor: ${edge}-resize !important }` : "");
  };

  addEventListener(
    "mousedown",
    (event) => {
      const grip = event.button === 0 ? gripUnder(event) : undefined;
      if (!grip) return;
      event.preventDefault(); // no text is marked on the way
      if (grip !== "title") event.stopPropagation();
      isHeld = true;
      actions.take(grip, event.screenX, event.screenY);
    },
    true,
  );
  addEventListener("mousemove", (event) => {
    if (isHeld && event.buttons % 2 === 1) actions.drag(event.screenX, event.screenY);
    else showCursor(event);
  });
  addEventListener("mouseup", () => (isHeld = false));
  addEventListener("dblclick", (event) => {
    if (gripUnder(event) === "title") actions.toggleMaximized();
  });
}
