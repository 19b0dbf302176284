import type { Grip, WindowFacts } from "@/desktop/page/messages";

const edgeWidth = 5;
const cornerWidth = 12;

/** Moves and sizes go through the shell: Chromium holds the pointer, so the window manager can't take the window over. */
type FrameActions = {
  take(grip: Grip, x: number, y: number): void;
  drag(x: number, y: number): void;
  toggleMaximized(): void;
};

function edgeAt(x: number, y: number, width: number, height: number): Exclude<Grip, "title"> | undefined {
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
  let isSizing = false;
  let pressed: Grip | undefined;

  const edgeUnder = (event: MouseEvent): Grip | undefined =>
    state().canResize ? edgeAt(event.clientX, event.clientY, innerWidth, innerHeight) : undefined;
  const gripUnder = (event: MouseEvent): Grip | undefined => edgeUnder(event) ?? (isTitleBar(event.target) ? "title" : undefined);
  const showEdge = (edge: Grip | undefined): void => {
    if (edge === shownEdge) return;
    shownEdge = edge;
    // What lies under the edge looks as if the pointer were elsewhere.
    cursor.replaceSync(edge ? `* { cursor: ${edge}-resize !important; pointer-events: none !important }` : "");
  };

  const take = (event: MouseEvent): void => {
    pressed = event.button === 0 ? gripUnder(event) : undefined;
    if (!pressed) return;
    event.preventDefault(); // no text is marked on the way
    isHeld = true;
    actions.take(pressed, event.screenX, event.screenY);
  };
  addEventListener("pointerdown", (event) => (isSizing = event.button === 0 && edgeUnder(event) !== undefined), true);
  addEventListener("mousedown", take, true);
  addEventListener("mouseup", () => (isHeld = false), true);
  // From its press to its click, sizing is no business of the page's: the button under the pointer must not act.
  for (const type of ["pointerdown", "mousedown", "pointerup", "mouseup", "click", "dblclick"] as const) {
    const keepFromPage = (event: MouseEvent): void => {
      const isByKey = type === "click" && event.detail === 0;
      if (isSizing && !isByKey) event.stopImmediatePropagation();
    };
    addEventListener(type, keepFromPage, true);
  }
  const move = (event: MouseEvent): void => {
    if (isHeld && event.buttons % 2 === 1) actions.drag(event.screenX, event.screenY);
    else showEdge(edgeUnder(event));
  };
  addEventListener("mousemove", move, true);
  // Whatever comes back into the window, such as a file on the pointer, must find the page as it is.
  document.addEventListener("mouseleave", () => isHeld || showEdge(undefined));
  // To look at the page once it has acted would have all that it shows anew laid out an extra time.
  addEventListener("dblclick", () => {
    if (pressed === "title") actions.toggleMaximized();
  });
}
