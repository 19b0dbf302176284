import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { TestDesktop, testPage } from "@/desktop/chromium/testDesktop.fixture";
import { eventually, TestDisplay } from "@/desktop/testDisplay.fixture";
import type { AppWindow, WindowOptions } from "@/desktop/types";

/** A page with a title bar of its own: what only a window manager shows happens to it on a display that nobody sees. */
const html = `<!doctype html><title>test</title><body style="margin: 0; height: 100vh">
  <header style="app-region: drag; height: 40px">title
    <button style="app-region: no-drag; position: fixed; top: 0; right: 0; width: 40px; height: 40px">close</button>
  </header><input autofocus>`;

let display: TestDisplay;
let fixture: TestDesktop;

beforeAll(async () => {
  display = await TestDisplay.start();
  fixture = await TestDesktop.start(html, display.name);
});

afterEach(() => fixture.closeWindows());

afterAll(async () => {
  await fixture.close();
  await display.close();
  expect(fixture.faults).toEqual([]);
});

async function open(options: WindowOptions): Promise<AppWindow> {
  const window = fixture.desktop.windows.create(options);
  await window.page.load(testPage);
  window.show();
  await eventually(() => expect(window.isFocused()).toBe(true));
  return window;
}

/** On a slow machine the window that the browser keeps ready for later is seen for a moment. */
async function windowsAtRest(): Promise<readonly number[]> {
  let before: readonly number[] = [];
  await eventually(async () => {
    before = await display.windows();
    await sleep(1_000); // longer than the browser takes to open something
    expect(await display.windows()).toEqual(before);
  });
  return before;
}

test("a window without a frame is shown, hidden, minimised and maximised, and hears of it once", async () => {
  const bounds = { x: 100, y: 80, width: 600, height: 400 };
  const window = await open(bounds);
  const other = await open({ x: 500, y: 300, width: 300, height: 200 });
  expect(window.isFocused()).toBe(false);
  const events: string[] = [];
  for (const name of ["show", "hide", "focus", "blur", "minimize", "restore", "maximize", "unmaximize"] as const)
    window.on(name, () => events.push(name));
  const expectEvents = async (...names: string[]): Promise<void> => {
    await eventually(() => expect(events.toSorted()).toEqual(names.toSorted()));
    events.length = 0;
  };

  window.focus();
  await eventually(() => expect(window.isFocused()).toBe(true));
  expect(other.isFocused()).toBe(false);
  await expectEvents("focus");

  window.maximize();
  await eventually(() => expect(window.isMaximized()).toBe(true));
  // The page fills the screen: no title bar of the window manager's takes room.
  await eventually(async () => expect(await window.page.run("[innerWidth, innerHeight]")).toEqual([1200, 800]));
  await expectEvents("maximize");
  window.hide();
  await eventually(() => expect(other.isFocused()).toBe(true));
  await expectEvents("blur", "hide");
  window.show();
  await eventually(() => expect(window.isFocused()).toBe(true));
  expect(window.isMaximized()).toBe(true);
  await expectEvents("focus", "show");
  window.unmaximize();
  await eventually(() => expect(window.bounds()).toEqual(bounds));
  await expectEvents("unmaximize");

  window.minimize();
  await eventually(() => expect(window.isMinimized()).toBe(true));
  await expectEvents("blur", "minimize");
  window.focus();
  await eventually(() => expect(window.isMinimized()).toBe(false));
  await expectEvents("focus", "restore");
  window.destroy();
  other.destroy();
});

test("a window that is called comes from another desktop, and back from the edge of the screen", async () => {
  const window = await open({ x: 100, y: 80, width: 600, height: 400 });
  await display.switchDesktop(1);
  await eventually(() => expect(window.isFocused()).toBe(false));
  window.focus();
  await eventually(() => expect(window.isFocused()).toBe(true));
  window.setPosition(1150, 790); // as a smaller screen leaves it
  await eventually(async () => expect(await window.page.run("screenX")).toBeGreaterThan(1100));
  window.focus();
  await eventually(async () => expect(await window.page.run("[screenX, screenY]")).toEqual([600, 400]));
  window.destroy();
});

test("the page's title bar moves the window and its edges size it, whatever button lies under them", async () => {
  const window = await open({ x: 100, y: 100, width: 600, height: 400, minWidth: 500 });
  await window.page.run(`(() => {
    window.clicks = 0;
    document.querySelector("button").onclick = () => clicks++;
    addEventListener("mousemove", ({ buttons }) => (window.isFree = buttons === 0), true);
  })()`);
  const drag = async (from: [number, number], to: [number, number], bounds: number[]): Promise<void> => {
    const check = (): void => expect(Object.values(window.bounds())).toEqual(bounds);
    await window.page.run("window.isFree = false");
    await display.drag(from, to, check);
    // A browser that lets go of the pointer late would let go of the next drag.
    await eventually(async () => {
      display.nudge(to); // one that comes while the window changes its size reaches nobody
      expect(await window.page.run("isFree")).toBe(true);
    });
    await eventually(check);
  };
  await drag([400, 120], [450, 170], [150, 150, 600, 400]);
  await drag([749, 549], [849, 449], [150, 150, 700, 300]);
  await drag([151, 300], [400, 300], [350, 150, 500, 300]); // no narrower than its least width
  await drag([600, 300], [650, 350], [350, 150, 500, 300]);
  await drag([848, 151], [858, 141], [350, 140, 510, 310]);
  expect(await window.page.run("clicks")).toBe(0);
  await display.click([840, 160]);
  await eventually(async () => expect(await window.page.run("clicks")).toBe(1));
  window.destroy();
});

test("the browser's shortcuts and menus do nothing, and closing by key can be refused", async () => {
  const window = await open({ x: 100, y: 100, width: 600, height: 400 });
  const [control, shift, n, t, w, f12, f5, escape] = [37, 50, 57, 28, 25, 96, 71, 9];
  await window.page.run("window.isSame = true");
  const before = await windowsAtRest();
  for (const keys of [[control, n], [control, t], [control, w], [f12], [f5], [shift, escape]]) await display.press(...keys);
  await display.click([400, 400], 3);
  expect(await windowsAtRest()).toEqual(before);
  expect(await window.page.run("window.isSame")).toBe(true);

  const refuse = window.on("close", (event) => {
    event.cancel();
    window.hide();
  });
  const [alt, f4] = [64, 70];
  await display.press(alt, f4);
  await eventually(() => expect(window.isVisible()).toBe(false));
  expect(window.isDestroyed()).toBe(false);
  refuse();
  window.show();
  await eventually(() => expect(window.isFocused()).toBe(true));
  await display.press(alt, f4);
  await eventually(() => expect(window.isDestroyed()).toBe(true));
});

test("a dialog belongs to its window, and each has an icon in all sizes", async () => {
  const owner = await open({ x: 100, y: 100, width: 600, height: 400 });
  const dialog = await open({ x: 200, y: 200, width: 200, height: 100, owner });
  const [transientFor, icon, width] = [68, "_NET_WM_ICON", 128];
  const numbersOf = (window: AppWindow, property: number | string) => display.numbersOf(Number(window.nativeHandle()), property);
  expect(await numbersOf(dialog, transientFor)).toEqual([Number(owner.nativeHandle())]);
  await eventually(async () => expect((await numbersOf(owner, icon)).slice(0, 3)).toEqual([width, width, 0xff123456]));
  await display.click([650, 450]);
  await eventually(() => expect(dialog.isFocused()).toBe(true));
  owner.destroy();
  dialog.destroy();
});

test("on a scaled screen a window opens no larger than the screen, whatever its least size", async () => {
  const scaled = await TestDisplay.start({ screen: "1200x900", dpi: 144 });
  const other = await TestDesktop.start(html, scaled.name);
  const window = other.desktop.windows.create({ width: 1080, height: 720, minWidth: 880, minHeight: 580 });
  await window.page.load(testPage);
  window.show();
  await eventually(async () => expect(await window.page.run("[innerWidth, innerHeight]")).toEqual([800, 600]));
  expect(window.bounds()).toEqual({ x: 0, y: 0, width: 800, height: 600 });
  await other.close();
  await scaled.close();
});
