/*
 * Checks how keys pressed in a page lead to an action, once through registered hotkeys and once
 * through the application menu. Both bring the accelerator and the pressed keys into one common
 * form and act only when the two are equal.
 */
import { expect, test, vi } from "vitest";
import { ApplicationMenus, WindowHotkeys } from "@/desktop/system/menus";
import type { MenuItem } from "@/desktop/types";

const press = (keys: string, key: string) => ({
  key,
  ctrl: keys.includes("ctrl"),
  alt: keys.includes("alt"),
  shift: keys.includes("shift"),
  meta: keys.includes("meta"),
});

// Modifiers must match exactly: the second row presses Alt as well, so nothing runs. In the third,
// "W" is matched by a plain "w" without Shift.
test.each([
  { accelerator: "CommandOrControl+Shift+Option+F5", pressed: press("ctrl shift alt", "F5"), works: true },
  { accelerator: "CommandOrControl+Shift+F12", pressed: press("ctrl shift alt", "F12"), works: false },
  { accelerator: "Cmd+W", pressed: press("meta", "w"), works: true },
])("$accelerator: $works", ({ accelerator, pressed, works }) => {
  const hotkeys = new WindowHotkeys();
  const handler = vi.fn();
  // The second registration of the same keys is refused and the first stays, so one press makes
  // one call.
  expect([hotkeys.register(accelerator, handler), hotkeys.register(accelerator, handler)]).toEqual([true, false]);
  hotkeys.press(pressed);
  expect(handler).toHaveBeenCalledTimes(works ? 1 : 0);
  hotkeys.unregisterAll();
  expect(hotkeys.press(pressed)).toBe(false);
});

test("a hidden item's keys act, and a checkbox has changed when its handler runs", () => {
  const states: unknown[] = [];
  const item: MenuItem = {
    type: "checkbox",
    visible: false,
    accelerator: "Alt+F4",
    // Reads the state from the item it is handed. That starts undefined, so two presses give true,
    // then false.
    click: ({ checked }) => states.push(checked),
  };
  const menus = new ApplicationMenus();
  menus.setApplicationMenu([{ label: "Nimbra", submenu: [item] }]);
  menus.press(press("alt", "F4"));
  menus.press(press("alt", "F4"));
  expect(states).toEqual([true, false]);
});
