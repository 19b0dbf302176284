/*
 * Checks the application menu and the tray icons as debug mode, sign-in and the start without
 * Halyx change them. Key presses, menu clicks and dialog answers go to a simulated desktop, whose
 * menus, trays and exit code are then read back. Effects that arrive later are polled, while those
 * expected at once are compared directly.
 */
import { expect, onTestFinished, test } from "vitest";
import { buildInfo } from "@/common/packageFacts";
import { clickMenuItem, findMenuItem } from "@/desktop/system/menus";
import type { MenuItem } from "@/desktop/types";
import { openMainWindow, storedSession } from "@/main/scriptedShell.fixture";

const labels = (menu: readonly MenuItem[] | null | undefined) => menu?.map(({ label }) => label);
const toggleDebug = { key: "F5", ctrl: true, alt: true, shift: true, meta: false };

test("debug mode comes and goes by its keys, with a menu of its own and the tray's icon", async () => {
  const { desktop, window } = await openMainWindow();
  const { menus, hotkeys, trays } = desktop;
  expect([labels(menus.applicationMenu()), trays.shown.size]).toEqual([["打开主窗口", "关闭窗口", "退出Nimbra"], 0]);
  const openTools = { key: "F12", ctrl: true, alt: false, shift: true, meta: false };
  hotkeys.press(openTools);
  // The same keys are pressed again after the toggle, so this shows that they do nothing outside
  // debug mode.
  expect(desktop.pageOf(window).hasDevTools).toBe(false);

  hotkeys.press(toggleDebug);
  hotkeys.press(openTools);
  expect(desktop.pageOf(window).hasDevTools).toBe(true);
  expect(labels(menus.applicationMenu())).toContain("Debug");
  const [tray] = trays.shown;
  expect(labels(tray?.menu)).toEqual(labels(menus.applicationMenu()));

  // The tray click has to bring this same window back after it was closed.
  window.close();
  tray?.click();
  await expect.poll(() => window.isVisible()).toBe(true);
  hotkeys.press(toggleDebug);
  expect(labels(menus.applicationMenu())).not.toContain("Debug");
  // The Debug menu must be gone at once, but the icon may take a moment longer.
  await expect.poll(() => trays.shown.size).toBe(0);
});

test("in builds that say so online documents have an icon of their own beside the drive's, in debug mode alone", async () => {
  const build = buildInfo as { SHOW_TRAY?: string };
  build.SHOW_TRAY = "true";
  // buildInfo is shared by the tests of this module, so the flag is put back even when an
  // expectation fails.
  onTestFinished(() => void (build.SHOW_TRAY = "false"));
  const { desktop } = await openMainWindow();
  const { hotkeys, trays } = desktop;
  hotkeys.press(toggleDebug);
  const menus = () => [...trays.shown].map(({ menu }) => labels(menu));
  // Looks for one menu among several, because the drive's own icon is shown as well and the order
  // of the two doesn't matter.
  expect(menus()).toContainEqual(["Debug", "退出Lettrio"]);
  hotkeys.press(toggleDebug);
  await expect.poll(menus).toEqual([]);
});

test("without Halyx the icon stays, and its menu follows the sign-in and ends the program", async () => {
  const { desktop, service } = await openMainWindow({ stored: { ...storedSession, debugIsStandalongLogin: true } });
  await expect.poll(() => desktop.trays.shown.size).toBe(1);
  const [tray] = desktop.trays.shown;
  expect(labels(tray?.menu)).toEqual(["打开主窗口", "关闭窗口", "退出Nimbra"]);
  // After signing out there is no main window to open, so that entry leaves the menu while the
  // icon stays.
  await service.ask("afterLoginOutFromNodeServer", "loginOut");
  await expect.poll(() => labels(tray?.menu)).toEqual(["关闭窗口", "退出Nimbra"]);
  const quit = findMenuItem(tray?.menu ?? [], ({ label }) => label === "退出Nimbra");
  // If the entry were missing, the click would be skipped and the next expectation would fail, as
  // the icon would still be there.
  if (quit) clickMenuItem(quit);
  expect(desktop.trays.shown.size).toBe(0);
  await expect.poll(() => desktop.machine.exitCode).toBe(0);
});

test("the start without Halyx is changed only when the member agrees", async () => {
  const { desktop, preference } = await openMainWindow();
  desktop.hotkeys.press(toggleDebug);
  const find = () => findMenuItem(desktop.menus.applicationMenu() ?? [], ({ label }) => label === "强制进入独立版");
  const item = find();
  // Pairs of the button pressed and the state wanted: button 1 declines and leaves the item
  // unchecked, button 0 agrees and checks it.
  for (const [button, want] of [
    [1, false],
    [0, true],
  ] as const) {
    // The answer must be waiting before the click, since the click is what opens the dialog.
    desktop.dialogs.preparedButtons.push(button);
    if (item) clickMenuItem(item);
    await expect.poll(() => item?.checked).toBe(want);
  }
  // Two clicks but one launch: declining must not restart the program.
  await expect.poll(() => desktop.machine.launched.length).toBe(1);
  expect(await preference.get("debugIsStandalongLogin")).toBe(true);
});
