import type { UserAct } from "@/desktop/page/messages";
import type { KeyPress } from "@/desktop/system/accelerators";

declare global {
  interface Window {
    /** Put there by the browser in the script world that no page shares. */
    tellAct?: (text: string) => void;
  }
}

/**
 * Tells what the user himself does. Runs in a script world of ours: the page can neither keep it from hearing nor speak in its
 * name, and what its scripts make up doesn't count.
 */
export function reportActs(tell: (text: string) => void): void {
  const mayReachProgram = parent === top; // also in a web view
  const report = (event: Event, act: UserAct): void => {
    if (event.isTrusted) tell(JSON.stringify(act));
  };
  addEventListener("pointerdown", (event) => report(event, {}), true);
  addEventListener(
    "keydown",
    (event) => report(event, mayReachProgram && isForProgram(event) ? { keys: keysOf(event) } : {}),
    true,
  );
}

/** Menus and hotkeys of the program act on them. What is merely typed stays in the page. */
function isForProgram({ key, ctrlKey, altKey, metaKey, repeat }: KeyboardEvent): boolean {
  if (repeat || ["Control", "Alt", "Shift", "Meta"].includes(key)) return false;
  return ctrlKey || altKey || metaKey || /^F\d+$/.test(key);
}

const keysOf = ({ key, ctrlKey: ctrl, altKey: alt, shiftKey: shift, metaKey: meta }: KeyboardEvent): KeyPress => ({
  key,
  ctrl,
  alt,
  shift,
  meta,
});
