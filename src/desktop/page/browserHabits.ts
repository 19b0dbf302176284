/** What a browser does by itself and a program's window must not. Holds in every frame. */

const functionKeys = /^F(?:1|3|5|6|7|10|11|12)$/;
/** All letters but those of the clipboard and of undo and redo. */
const withControl = new Set("bdefghijklmnopqrstuw0123456789+-=_");
const betweenPages = new Set(["arrowleft", "arrowright", "home", "d", "e", "f"]);
const betweenTabs = new Set(["tab", "pageup", "pagedown", "f4"]);

function isBrowserShortcut(event: KeyboardEvent, isTyping: boolean): boolean {
  const { altKey, shiftKey } = event;
  const hasControl = event.ctrlKey || event.metaKey;
  const key = event.key.toLowerCase();
  if (hasControl && altKey) return false; // how some keyboards type "@"
  if (altKey) return betweenPages.has(key);
  if (!hasControl) return functionKeys.test(event.key) || (shiftKey && key === "escape");
  if (isTyping && !shiftKey && "biu".includes(key)) return false; // bold, italic, underlined
  return withControl.has(key) || betweenTabs.has(key) || (shiftKey && ["a", "c", "delete"].includes(key));
}

/** The page's own listeners must not notice: editors skip keys that seem to be dealt with. */
function refuseUnseen(event: Event): void {
  event.preventDefault();
  let isRefusedByPage = false;
  Object.defineProperties(event, {
    defaultPrevented: { get: () => isRefusedByPage },
    preventDefault: { value: () => void (isRefusedByPage = true) },
  });
}

const isTextField = (target: EventTarget | null): boolean =>
  target instanceof HTMLElement && (target.isContentEditable || target.matches("input, textarea"));

export function refuseBrowserHabits(): void {
  const refuseZoom = (event: WheelEvent): void => event.preventDefault();
  const followControl = (event: KeyboardEvent): void => {
    // Only while the key is down: a listener that may refuse wheel events slows down every scroll.
    if (event.ctrlKey) addEventListener("wheel", refuseZoom, { passive: false });
    else removeEventListener("wheel", refuseZoom);
  };
  const onKeyDown = (event: KeyboardEvent): void => {
    followControl(event);
    if (isBrowserShortcut(event, isTextField(event.target))) refuseUnseen(event);
  };
  addEventListener("keydown", onKeyDown, true);
  addEventListener("keyup", followControl, true);
  addEventListener("contextmenu", refuseUnseen, true);

  // A file or link let go where nobody takes it would replace the page.
  addEventListener("dragover", (event) => {
    const { dataTransfer, target } = event;
    if (event.defaultPrevented || !dataTransfer) return;
    const hasFiles = dataTransfer.types.includes("Files");
    if (hasFiles ? target instanceof HTMLInputElement && target.type === "file" : isTextField(target)) return;
    event.preventDefault();
    dataTransfer.dropEffect = "none";
  });
}
