/*
 * Shows a tray icon on a test display and finds it by its colour, with a real panel started,
 * killed and started again. The display must be up before the desktop that draws on it, and is
 * closed after it.
 */
import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { TestDesktop } from "@/desktop/chromium/testDesktop.fixture";
import { eventually, TestDisplay } from "@/desktop/testDisplay.fixture";

/**
 * `which` exits with 0 only if it finds the panel's program; otherwise the test is skipped.
 */
const hasPanel = spawnSync("which", ["tint2"]).status === 0;
let display: TestDisplay;
let fixture: TestDesktop;
let panel: ChildProcess | undefined;

const startPanel = (): void => {
  panel = spawn("tint2", [], { env: { ...process.env, DISPLAY: display.name }, stdio: "ignore" });
};

beforeAll(async () => {
  display = await TestDisplay.start();
  fixture = await TestDesktop.start("<!doctype html><title>test</title>", display.name);
});

afterAll(async () => {
  await fixture.close();
  await display.close();
  expect(fixture.faults).toEqual([]);
});

test.skipIf(!hasPanel)("the icon stands in a panel that comes later or starts anew, and feels its clicks", async () => {
  const tray = fixture.desktop.trays.create();
  onTestFinished(() => {
    tray.destroy();
    panel?.kill();
  });
  const clicks: string[] = [];
  for (const name of ["click", "rightClick"] as const) tray.on(name, () => clicks.push(name));
  // The first round has the icon made before any panel runs, the second has the panel replaced
  // under a living icon.
  for (const start of [1, 2]) {
    startPanel();
    let place: readonly [number, number] | undefined;
    await eventually(async () => {
      place = await display.findColour(0x123456);
      expect(place).toBeDefined();
    });
    // Emptied so that the second round doesn't count the clicks of the first.
    clicks.length = 0;
    await display.click(place!);
    await display.click(place!, 3);
    await eventually(() => expect(clicks).toEqual(["click", "rightClick"]));
    if (start === 1) {
      panel?.kill();
      // The old icon must be gone from the screen, or the next round could find its place instead
      // of the new one.
      await eventually(async () => expect(await display.findColour(0x123456)).toBeUndefined());
      await sleep(100);
    }
  }
  tray.destroy();
  await eventually(async () => expect(await display.findColour(0x123456)).toBeUndefined());
});
