import { isTextField } from "@/renderer/components/isTextField";
import type { LayerKeys } from "@/renderer/components/overlay/layers";

const selector = ":is([role^='menuitem'], [role='option']):not([aria-disabled='true'])";
/** What is typed without such a pause is one word. */
const typedPauseMs = 800;

/** Walks over the entries of a menu: from the one that has the focus, else from the one under the pointer. */
export function createMenuKeys(menu: () => HTMLElement | null): { readonly keys: LayerKeys; readonly focusFirst: () => void } {
  const entries = (): HTMLElement[] => [...(menu()?.querySelectorAll<HTMLElement>(selector) ?? [])];
  const findCurrent = (all: readonly HTMLElement[]): number => {
    const focused = all.findIndex((entry) => entry === document.activeElement);
    return focused >= 0 ? focused : all.findIndex((entry) => entry.matches(".is-pointed"));
  };
  const moveTo = (choose: (current: number, count: number) => number) => (): void => {
    const all = entries();
    all[choose(findCurrent(all), all.length)]?.focus();
  };
  const pick = (event: KeyboardEvent): boolean => {
    const all = entries();
    const current = isTextField(event.target) ? undefined : all[findCurrent(all)];
    if (!event.repeat) current?.click();
    return current !== undefined;
  };
  let typed = { text: "", atMs: 0 };
  /** Goes to the entry that begins so; the same letter again goes to the next one. */
  const find = ({ key, timeStamp: atMs }: KeyboardEvent): void => {
    const before = atMs - typed.atMs < typedPauseMs ? typed.text : "";
    typed = { text: before === key ? key : before + key, atMs };
    const all = entries();
    const current = findCurrent(all) + (typed.text === key ? 1 : 0);
    const inTurn = [...all.slice(current), ...all.slice(0, current)];
    inTurn.find((entry) => entry.textContent.trim().toLowerCase().startsWith(typed.text.toLowerCase()))?.focus();
  };
  const open = (): boolean => {
    const all = entries();
    const current = all[findCurrent(all)];
    if (!current?.ariaHasPopup) return false;
    current.click();
    return true;
  };
  return {
    keys: {
      ArrowDown: moveTo((current, count) => (current + 1) % count),
      ArrowUp: moveTo((current, count) => (current > 0 ? current : count) - 1),
      Home: moveTo(() => 0),
      End: moveTo((_current, count) => count - 1),
      Enter: pick,
      " ": pick,
      ArrowRight: open,
      Character: find,
    },
    focusFirst: () =>
      (entries().find((entry) => entry.ariaChecked === "true" || entry.ariaSelected === "true") ?? entries()[0])?.focus(),
  };
}
