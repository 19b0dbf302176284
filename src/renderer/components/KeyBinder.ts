import { OSUtils } from "@/common/OSUtils";
import { isTextField } from "@/renderer/components/isTextField";

/** Is told the combination as it was bound. */
export type KeyHandler = (event: KeyboardEvent, combination: string) => unknown;
type KeyAction = "keydown" | "keyup";
/** "mod+c", "shift+up" or "f5": "mod" is the command key of a Mac and the control key elsewhere; "command" exists on a Mac only. */
type Keys = string | readonly string[];

type Binding = { readonly combination: string; readonly handler: KeyHandler; readonly isGlobal: boolean };

const aliases: Readonly<Record<string, string>> = { option: "alt", del: "delete", esc: "escape", return: "enter" };
const eventNames: Readonly<Record<string, string>> = {
  " ": "space",
  arrowup: "up",
  arrowdown: "down",
  arrowleft: "left",
  arrowright: "right",
};

/** One spelling for each combination: its modifiers in the order of the alphabet, then the key. */
const spell = (modifiers: readonly string[], key: string): string => [...modifiers.toSorted(), key].join("+");

function spellCombination(combination: string): string {
  const modifierNames: Readonly<Record<string, string>> = OSUtils.isMacOs() ? { mod: "meta", command: "meta" } : { mod: "ctrl" };
  const names = combination.toLowerCase().split("+");
  const [key = "", ...modifiers] = names.map((name) => modifierNames[name] ?? aliases[name] ?? name).toReversed();
  return spell(modifiers, key);
}

function spellEvent(event: KeyboardEvent): string {
  const held = { alt: event.altKey, ctrl: event.ctrlKey, meta: event.metaKey, shift: event.shiftKey };
  // With the option key, or on a Russian keyboard, the letter C writes another sign and is still meant.
  const letter = event.altKey || /[^\0-\x7f]/.test(event.key) ? /^(?:Key|Digit)(.)$/.exec(event.code)?.[1] : undefined;
  const key = (letter ?? event.key).toLowerCase();
  return spell(
    Object.entries(held).flatMap(([name, isHeld]) => (isHeld ? [name] : [])),
    eventNames[key] ?? key,
  );
}

/** The shortcuts of one component. Its owner resets it at its end. */
export class KeyBinder {
  private readonly bindings = new Map<string, Binding>();
  private isPaused = false;

  constructor(
    private readonly target: EventTarget = document,
    private readonly options: { readonly alsoInFields?: boolean } = {},
  ) {}

  /** What is typed into a text field is no shortcut. */
  bind(keys: Keys | Readonly<Record<string, KeyHandler>>, handler?: KeyHandler, action?: KeyAction): void {
    if (typeof keys === "string" || Array.isArray(keys)) this.add(keys as Keys, handler, action);
    else for (const [combination, own] of Object.entries(keys)) this.add(combination, own as KeyHandler, action);
  }

  /** Also while a text field has the focus. */
  bindGlobal(keys: Keys, handler: KeyHandler, action?: KeyAction): void {
    this.add(keys, handler, action, true);
  }

  /** In place of what the browser does with these keys. */
  bindPrevent(keys: Keys, handler: KeyHandler, action?: KeyAction): void {
    const wrapped: KeyHandler = (event, combination) => {
      event.preventDefault();
      return handler(event, combination);
    };
    this.add(keys, wrapped, action);
  }

  unbind(keys: Keys, action: KeyAction = "keydown"): void {
    for (const combination of [keys].flat()) this.bindings.delete(`${action} ${spellCombination(combination)}`);
  }

  pause(): void {
    this.isPaused = true;
  }

  unpause(): void {
    this.isPaused = false;
  }

  reset(): void {
    this.bindings.clear();
    this.target.removeEventListener("keydown", this.hear);
    this.target.removeEventListener("keyup", this.hear);
  }

  private add(keys: Keys, handler: KeyHandler | undefined, action: KeyAction = "keydown", isGlobal = false): void {
    if (!handler) return;
    for (const combination of [keys].flat())
      this.bindings.set(`${action} ${spellCombination(combination)}`, { combination, handler, isGlobal });
    this.target.addEventListener(action, this.hear);
  }

  private readonly hear = (event: Event): void => {
    // Keys of an input method write text, whatever they are.
    if (!(event instanceof KeyboardEvent) || event.isComposing || this.isPaused) return;
    const binding = this.bindings.get(`${event.type} ${spellEvent(event)}`);
    if (!binding) return;
    if (binding.isGlobal || this.options.alsoInFields || !isTextField(event.target)) binding.handler(event, binding.combination);
  };
}

/** The keys of one area, also while a field in it has the focus. */
export class KeyBindingWrapper extends KeyBinder {
  constructor(area: EventTarget = window) {
    super(area, { alsoInFields: true });
  }
}

const onlyWhen =
  (isMeant: () => boolean) =>
  <Args extends readonly unknown[]>(handler: (...args: Args) => unknown) =>
  (...args: Args): unknown =>
    isMeant() ? handler(...args) : undefined;

export const winEventWrapper = onlyWhen(OSUtils.isWindows);
export const macEventWrapper = onlyWhen(OSUtils.isMacOs);
