import { nextTick, onBeforeUnmount, onMounted, shallowRef, type ShallowRef } from "vue";
import type { Undo } from "@/common/cleanup";
import { isTextField } from "@/renderer/components/isTextField";
import { tabStopAfter } from "@/renderer/components/overlay/tabStops";
import { useWidgetHost } from "@/renderer/components/widgetHost";

/**
 * By the name of the key; "Character" is any sign that has no function of its own and is typed in no text. A function that
 * answers false leaves the key to whatever has the focus.
 */
export type LayerKeys = Readonly<Record<string, (event: KeyboardEvent) => boolean | void>>;

/**
 * A dialog takes the focus, and the tab key stays inside it. A mask only lies over the page. Both leave the window's own
 * buttons free, and a menu covers them. A popover is a dialog in the place of a menu.
 */
export type LayerKind = "dialog" | "mask" | "menu" | "popover";

type Layer = {
  readonly zIndex: ShallowRef<number>;
  readonly element: () => HTMLElement | null;
  readonly kind: LayerKind;
  readonly keys: LayerKeys;
  /** What had the focus before, and gets it back. */
  before: Element | null;
  /** What has had it last up there. */
  focused?: HTMLElement;
};

/** The window's own buttons are at 9000. */
const lowest: Readonly<Record<LayerKind, number>> = { dialog: 1000, mask: 1000, menu: 10_000, popover: 10_000 };

/** All that lies above this page, the last one opened on top. */
const pile: Layer[] = [];
const takesFocus = (kind: LayerKind): boolean => kind === "dialog" || kind === "popover";
const hasDialog = (): boolean => pile.some(({ kind }) => takesFocus(kind));
let giveShortcutsBack: Undo | undefined;
/** Whether a key has gone down since the last layer came: the one that has opened it still sends its character after that. */
let isNewPress = true;

/**
 * For a component that exists only while it is on view: puts it on top of all others, and answers its `z-index`.
 * Only the topmost layer hears keys.
 */
export function useLayer(
  element: () => HTMLElement | null,
  { kind, keys = {} }: { readonly kind: LayerKind; readonly keys?: LayerKeys },
): ShallowRef<number> {
  const { holdShortcuts } = useWidgetHost();
  const layer: Layer = { zIndex: shallowRef(0), element, kind, keys, before: document.activeElement };
  if (pile.length === 0) {
    window.addEventListener("keydown", hearKey, true);
    window.addEventListener("keypress", dropOldCharacter, true);
    window.addEventListener("focusin", bringFocusBack);
  }
  isNewPress = false;
  if (takesFocus(kind) && !hasDialog()) giveShortcutsBack = holdShortcuts();
  pile.push(layer);

  onMounted(() => {
    // Only now: the menu that has opened a dialog is gone by this time.
    const below = pile[pile.indexOf(layer) - 1]?.zIndex.value ?? 0;
    layer.zIndex.value = Math.max(below + 1, lowest[kind]);
    if (takesFocus(kind)) takeFocus(element());
  });
  onBeforeUnmount(() => remove(layer));
  return layer.zIndex;
}

function takeFocus(element: HTMLElement | null): void {
  if (element?.contains(document.activeElement)) return; // what it holds has asked for it
  element?.querySelector<HTMLElement>("[tabindex='-1']")?.focus({ preventScroll: true });
}

/** The dialog on top, with what lies above it. Beside a popover people write on, as with the emoji below their text. */
function topLayers(): readonly Layer[] {
  const dialog = pile.findLastIndex(({ kind }) => kind === "dialog");
  return dialog < 0 ? [] : pile.slice(dialog);
}

const holds =
  (place: unknown) =>
  ({ element }: Layer): boolean =>
    place instanceof Node && element()?.contains(place) === true;

/**
 * The page below may take the focus by itself, as an editor does that has sent something: what is typed would act there, out of sight. What
 * closes in the same moment hands the focus on.
 */
async function bringFocusBack({ target }: FocusEvent): Promise<void> {
  const layer = topLayers().find(holds(target));
  if (layer) return void (layer.focused = target as HTMLElement);
  await nextTick();
  const layers = topLayers();
  const last = layers.findLast(({ kind }) => takesFocus(kind));
  if (!last || layers.some(holds(document.activeElement))) return;
  last.focused?.focus({ preventScroll: true });
  takeFocus(last.element()); // that may be gone
}

function remove(layer: Layer): void {
  const element = layer.element();
  const { activeElement } = document;
  const hasFocus = !activeElement || activeElement === document.body || element?.contains(activeElement);
  const wasOnTop = pile.at(-1) === layer;
  pile.splice(pile.indexOf(layer), 1);
  // A menu that has opened a dialog is gone before that closes.
  for (const other of pile) if (element?.contains(other.before)) other.before = layer.before;

  if (pile.length === 0) {
    window.removeEventListener("keydown", hearKey, true);
    window.removeEventListener("keypress", dropOldCharacter, true);
    window.removeEventListener("focusin", bringFocusBack);
  }
  if (!hasDialog()) {
    giveShortcutsBack?.();
    giveShortcutsBack = undefined;
  }
  if (wasOnTop && hasFocus && layer.before instanceof HTMLElement) layer.before.focus({ preventScroll: true });
}

const isCharacter = ({ key, target, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean =>
  key.length === 1 && !ctrlKey && !altKey && !metaKey && !isTextField(target);

/** Before anything in the page: its own shortcuts must not act on what the member does up here. */
function hearKey(event: KeyboardEvent): void {
  isNewPress ||= !event.repeat;
  const top = pile.at(-1);
  if (!top || event.isComposing) return; // keys of an input method never count
  const act = top.keys[event.key] ?? (isCharacter(event) ? top.keys["Character"] : undefined);
  if (act && act(event) !== false) {
    event.preventDefault();
    event.stopPropagation();
  } else if (!takesFocus(top.kind)) {
    if (!isTextField(event.target)) event.stopPropagation();
  } else if (event.key === "Tab") {
    const next = tabStopAfter(document.activeElement, top.element(), event.shiftKey);
    if (!next) return;
    event.preventDefault();
    next.focus();
  }
}

/**
 * Enter in a name box opens a question, whose button has the focus when the browser goes on with that press. Where the
 * keyboard has stayed in the text, as with suggestions below it, the character belongs there.
 */
function dropOldCharacter(event: KeyboardEvent): void {
  if (!isNewPress && !(isTextField(event.target) && event.target === pile.at(-1)?.before)) event.preventDefault();
}
