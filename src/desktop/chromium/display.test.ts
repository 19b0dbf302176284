import { type ChildProcess, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { createClient, type XClient } from "x11";
import type { ChromiumPage } from "@/desktop/chromium/page";
import { TestDesktop, testPage } from "@/desktop/chromium/testDesktop";
import type { AppWindow, Rect } from "@/desktop/types";

/** A page with a title bar of its own: what only a window manager shows happens to it on a display that nobody sees. */
const html = `<!doctype html><title>test</title><body style="margin: 0; height: 100vh">
  <header style="app-region: drag; height: 40px">title <button style="app-region: no-drag">button</button></header><input>`;

const number = 100 + (process.pid % 10_000);
const display = `:${number}`;
/** Other tests share the machine: what takes milliseconds alone may take a second here. */
const eventually = (check: () => void | Promise<void>): Promise<void> => vi.waitFor(check, { timeout: 10_000, interval: 20 });
const programs: ChildProcess[] = [];
vi.setConfig({ testTimeout: 30_000, hookTimeout: 30_000 });

let fixture: TestDesktop;
let user: TestUser;

/** Real keys and a real pointer: the browser and the window manager take them as the user's. */
class TestUser {
  private constructor(
    private readonly client: XClient,
    private readonly send: (type: number, detail: number, time: 0, window: 0, x: number, y: number) => void,
  ) {}

  static async connect(): Promise<TestUser> {
    const { client } = await new Promise<{ client: XClient }>((resolve, reject) => {
      createClient({ display }, (error, answer) => (error ? reject(error) : resolve(answer)));
    });
    type Extension = { FakeInput: TestUser["send"] };
    const { FakeInput } = await new Promise<Extension>((resolve, reject) => {
      const extended = client as unknown as {
        require(name: string, reply: (error: Error | null, value: Extension) => void): void;
      };
      extended.require("xtest", (error, extension) => (error ? reject(error) : resolve(extension)));
    });
    return new TestUser(client, FakeInput);
  }

  async press(...codes: number[]): Promise<void> {
    for (const code of codes) this.send(2, code, 0, 0, 0, 0);
    await sleep(30);
    for (const code of codes.reverse()) this.send(3, code, 0, 0, 0, 0);
    await sleep(100); // as long as the browser would take to open something
  }

  /** Holds the button until `check` passes: the browser may be late to hand the pointer to the window manager. */
  async drag(from: readonly [number, number], to: readonly [number, number], check: () => void): Promise<void> {
    this.send(6, 0, 0, 0, ...from);
    await sleep(50);
    this.send(4, 1, 0, 0, 0, 0);
    await eventually(async () => {
      for (const part of [0.2, 0.6, 1]) {
        await sleep(30);
        this.send(6, 0, 0, 0, from[0] + (to[0] - from[0]) * part, from[1] + (to[1] - from[1]) * part);
      }
      await sleep(50);
      check();
    });
    this.send(5, 1, 0, 0, 0, 0);
  }

  close(): void {
    this.client.terminate();
  }
}

beforeAll(async () => {
  const start = (name: string, ...args: string[]): number =>
    programs.push(spawn(name, args, { stdio: "ignore", env: { ...process.env, DISPLAY: display } }));
  start("Xvfb", display, "-screen", "0", "1200x800x24", "-nolisten", "tcp");
  await eventually(() => expect(existsSync(`/tmp/.X11-unix/X${number}`)).toBe(true));
  const folder = await mkdtemp(join(tmpdir(), "nb-display-"));
  start("openbox", "--startup", `touch ${folder}/ready`);
  await eventually(() => expect(existsSync(`${folder}/ready`)).toBe(true));
  await rm(folder, { recursive: true });
  user = await TestUser.connect();
  fixture = await TestDesktop.start(html, display);
});

afterAll(async () => {
  await fixture.close();
  user.close();
  for (const program of programs.reverse()) {
    program.kill();
    await new Promise((resolve) => program.once("exit", resolve));
  }
  expect(fixture.faults).toEqual([]);
});

async function open(options: Partial<Rect> & { readonly minWidth?: number }): Promise<AppWindow> {
  const window = fixture.desktop.windows.create(options);
  await window.page.load(testPage);
  window.show();
  await eventually(() => expect(window.isFocused()).toBe(true));
  return window;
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

test("the page's title bar moves the window, its edges size it, and browser shortcuts do nothing", async () => {
  const window = await open({ x: 100, y: 100, width: 600, height: 400, minWidth: 500 });
  await window.page.run("void addEventListener('mouseup', () => (window.isFree = true), true)");
  const drag = async (from: [number, number], to: [number, number], bounds: number[]): Promise<void> => {
    const check = (): void => expect(Object.values(window.bounds())).toEqual(bounds);
    await window.page.run("window.isFree = false");
    await user.drag(from, to, check);
    // A browser that lets go of the pointer late would let go of the next drag.
    await eventually(async () => expect(await window.page.run("isFree")).toBe(true));
    await eventually(check);
  };
  await drag([400, 120], [450, 170], [150, 150, 600, 400]);
  await drag([749, 549], [849, 449], [150, 150, 700, 300]);
  await drag([151, 300], [400, 300], [350, 150, 500, 300]); // no narrower than its least width
  await drag([600, 300], [650, 350], [350, 150, 500, 300]);

  const [control, n, t, w, f12, f5] = [37, 57, 28, 25, 96, 71];
  await window.page.run("window.isSame = true");
  const { process: running } = await (window.page as ChromiumPage).opened;
  const pages = async (): Promise<number> => (await running.browser.send("Target.getTargets")).targetInfos.length;
  const before = await pages();
  for (const keys of [[control, n], [control, t], [control, w], [f12], [f5]]) await user.press(...keys);
  expect(await pages()).toBe(before);
  expect(await window.page.run("window.isSame")).toBe(true);

  const refuse = window.on("close", (event) => {
    event.cancel();
    window.hide();
  });
  const [alt, f4] = [64, 70];
  await user.press(alt, f4);
  await eventually(() => expect(window.isVisible()).toBe(false));
  expect(window.isDestroyed()).toBe(false);
  refuse();
  window.show();
  await eventually(() => expect(window.isFocused()).toBe(true));
  await user.press(alt, f4);
  await eventually(() => expect(window.isDestroyed()).toBe(true));
});
