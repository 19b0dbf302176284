import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { KeyBinder } from "@/renderer/components/KeyBinder";

const on = (platformBranch: "win" | "mac"): void => void vi.stubGlobal("desktop", { facts: { platformBranch } });
beforeEach(() => on("win"));

const press = (init: KeyboardEventInit, target: EventTarget = document.body): boolean =>
  target.dispatchEvent(new KeyboardEvent("keydown", { bubbles: true, cancelable: true, ...init }));

function bindAll(...combinations: readonly string[]): string[] {
  const heard: string[] = [];
  const binder = new KeyBinder();
  binder.bind(combinations, (_event, combination) => heard.push(combination));
  onTestFinished(() => binder.reset());
  return heard;
}

const cases = [
  { name: "the control key elsewhere", keys: "mod+c", event: { key: "c", ctrlKey: true } },
  { name: "no key of a Mac elsewhere", keys: "command+c", event: { key: "c", metaKey: true }, isDeaf: true },
  { name: "the command key of a Mac", keys: "mod+c", event: { key: "c", metaKey: true }, platform: "mac" },
  { name: "no further key held", keys: "up", event: { key: "ArrowUp", shiftKey: true }, isDeaf: true },
  { name: "modifiers in any order", keys: "shift+mod+n", event: { key: "N", ctrlKey: true, shiftKey: true } },
  { name: "the place of a letter on a Russian keyboard", keys: "mod+c", event: { key: "с", code: "KeyC", ctrlKey: true } },
  {
    name: "a letter that the option key changes",
    keys: "option+l",
    event: { key: "¬", code: "KeyL", altKey: true },
    platform: "mac",
  },
  { name: "nothing of an input method", keys: "enter", event: { key: "Enter", isComposing: true }, isDeaf: true },
] as const;
test.each(cases)("a shortcut means $name", ({ keys, event, ...rest }) => {
  if ("platform" in rest) on(rest.platform);
  const heard = bindAll(keys);
  press(event);
  expect(heard).toEqual("isDeaf" in rest ? [] : [keys]);
});

test("what is typed into a field is no shortcut, unless it is bound as one for the whole page", () => {
  const field = document.body.appendChild(document.createElement("input"));
  const heard = bindAll("delete");
  const binder = new KeyBinder();
  binder.bindGlobal("mod+f", () => heard.push("global"));
  press({ key: "Delete" }, field);
  press({ key: "f", ctrlKey: true }, field);
  binder.reset();
  press({ key: "f", ctrlKey: true }, field);
  field.remove();
  expect(heard).toEqual(["global"]);
});
