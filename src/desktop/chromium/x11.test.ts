/*
 * Checks against a test X display that a claim takes the browser's next page window and leaves
 * others alone, and that the loss of the display is told. Each claim is bound to one process
 * before windows are created, and the display's list of windows shows what has been taken.
 */
import { expect, onTestFinished, test } from "vitest";
import { XDisplay } from "@/desktop/chromium/x11";
import { eventually, TestDisplay } from "@/desktop/testDisplay.fixture";

const [ours, theirs] = [7, 8];

async function start(windowManager: boolean) {
  const display = await TestDisplay.start({ windowManager });
  const x = await XDisplay.connect(display.name);
  onTestFinished(async () => {
    x.close();
    await display.close();
  });
  const claim = x.claimNext();
  claim.belongsTo(ours);
  return { display, x, claim };
}

test("the page window of the browser's own process is taken before anybody sees it, and no other one", async () => {
  const { display, x, claim } = await start(false);
  // Each of these misses by one trait: the first has the right role but another process, the
  // second the right process but another role.
  const others = [await display.createWindow(theirs, "browser"), await display.createWindow(ours, "file chooser")];
  for (const other of others) other.show();
  const window = await display.createWindow(ours, "browser");
  // Waits until the window has been claimed while still hidden; showing it earlier would let it
  // reach the screen first.
  await eventually(async () => expect(await display.standsAlone(window.id)).toBe(false));
  window.show();
  expect(await claim.window).toBe(window.id);
  expect(await display.windows()).toEqual(others.map(({ id }) => id));

  const states = { isMaximized: false, isFullScreen: false, isOnTop: false };
  x.show(window.id, { bounds: { x: 1, y: 2, width: 30, height: 40 }, states, isListed: true, owner: undefined });
  await eventually(async () => expect(await display.windows()).toContain(window.id));
});

test("where we are late, it is taken from the screen again", async () => {
  const { display, claim } = await start(true);
  const before = await display.windows();
  (await display.createWindow(ours, "pop-up")).show();
  await claim.window;
  await eventually(async () => expect(await display.windows()).toEqual(before));
});

test("it is heard when the screen goes, and not when we leave it", async () => {
  const display = await TestDisplay.start({ windowManager: false });
  const [x, left] = await Promise.all([XDisplay.connect(display.name), XDisplay.connect(display.name)]);
  const heard: string[] = [];
  x.on("gone", () => heard.push("gone"));
  left.on("gone", () => heard.push("left"));
  // Closing our own connection must stay silent, so "left" may not turn up in the list.
  left.close();
  await display.close();
  await eventually(() => expect(heard).toEqual(["gone"]));
});
