/** A key that a page reports together with the keys held down with it. */
export type KeyPress = {
  /** As `KeyboardEvent.key` names it. */
  readonly key: string;
  readonly ctrl: boolean;
  readonly alt: boolean;
  readonly shift: boolean;
  readonly meta: boolean;
};

const modifiers: Readonly<Record<string, "ctrl" | "alt" | "shift" | "meta">> = {
  commandorcontrol: "ctrl",
  cmdorctrl: "ctrl",
  control: "ctrl",
  ctrl: "ctrl",
  alt: "alt",
  option: "alt",
  shift: "shift",
  command: "meta",
  cmd: "meta",
  super: "meta",
  meta: "meta",
};

const describe = (key: string, held: ReadonlySet<string>): string =>
  [...["ctrl", "alt", "shift", "meta"].filter((name) => held.has(name)), key.toLowerCase()].join("+");

/** One spelling for all ways to write the same keys, "CommandOrControl+Shift+F12" among them; nothing for what is none. */
export function acceleratorKeys(accelerator: string): string | undefined {
  const parts = accelerator.split("+").map((part) => part.trim());
  const key = parts.pop();
  const held = new Set(parts.map((part) => modifiers[part.toLowerCase()] ?? ""));
  return key && !held.has("") ? describe(key, held) : undefined;
}

export function pressedKeys(press: KeyPress): string {
  return describe(press.key, new Set((["ctrl", "alt", "shift", "meta"] as const).filter((name) => press[name])));
}
