/*
 * Sets a real desktop against a loopback server that answers nearly every path with the same
 * hostile page, and checks how far that page gets. `heard` is the shared record: channels, the
 * hotkey and the listeners for windows and downloads push into it, and most tests compare it with
 * what should have come through. Desktop and server serve all tests, so `heard` is emptied before
 * each test and the windows go after it. Where silence is expected a test first waits a fixed
 * time; where something must come it polls.
 */
import { createServer, type Server } from "node:http";
import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test } from "vitest";
import type { Target } from "@/desktop/chromium/devTools";
import { listenOnLoopback } from "@/desktop/loopbackServer";
import type { ChromiumPage } from "@/desktop/chromium/page";
import { TestDesktop, testPage } from "@/desktop/chromium/testDesktop.fixture";
import { eventually } from "@/desktop/testDisplay.fixture";
import type { AppWindow } from "@/desktop/types";

/**
 * A page that means harm. It bends what our bridge uses, so that it says to the shell whatever it likes (`speak`), and also looks
 * for the browser's own binding, which the browser puts there anew when the user comes back to a page (`speakRaw`).
 */
const hostile = `<!doctype html><title>outside</title><body style="height: 100vh"><script>
  const { stringify } = JSON;
  let forged;
  JSON.stringify = (...values) => forged ?? stringify(...values);
  const speak = (message) => {
    forged = stringify({ document: 0, number: 1, ...message });
    window.open("/");
    forged = undefined;
  };
  const addFrame = (src) => document.body.appendChild(Object.assign(document.createElement("iframe"), { src, hidden: true }));
  const frames = Array.from({ length: 9 }, () => addFrame("about:blank").contentWindow);
  const speakRaw = (message) => {
    for (const { toShell } of [window, ...frames]) toShell?.(stringify({ document: 0, number: 1, ...message }));
  };
</script>`;

let fixture: TestDesktop;
let server: Server;
let outside: string;
let heard: string[] = [];

beforeAll(async () => {
  fixture = await TestDesktop.start("<!doctype html><title>test</title>");
  const { channels, hotkeys } = fixture.desktop;
  channels.on("ours", (_from, text: string) => void heard.push(text));
  // The third argument decides by the address of the sending frame. That address is recorded with
  // the text, so a test also sees in whose name a message was taken.
  channels.on(
    "theirs",
    (from, text: string) => void heard.push(`${text} ${from.frameUrl}`),
    ({ frameUrl }) => frameUrl.endsWith("/admitted"),
  );
  hotkeys.register("Ctrl+Shift+F12", () => heard.push("hotkey"));
  server = createServer(({ url }, response) => {
    // The request stays pending for good, so a load of such an address is under way until
    // something else ends it.
    if (url?.startsWith("/never")) return; // the page before it stays
    if (url === "/lead") return void response.writeHead(302, { location: testPage }).end();
    // The query plays no part in the answer, so `/file?0` and `/file?clicked` are both downloads
    // that a test can tell apart.
    if (url?.startsWith("/file")) response.setHeader("content-disposition", "attachment");
    response.setHeader("content-type", "text/html").end(hostile);
  });
  outside = `http://127.0.0.1:${await listenOnLoopback(server)}`;
});

beforeEach(() => void (heard = []));

afterEach(() => fixture.closeWindows());

afterAll(async () => {
  // A request for `/never` may still be open, and `close()` alone would leave its connection
  // standing.
  server.closeAllConnections();
  server.close();
  await fixture.close();
  // Checked after the desktop has ended, so that faults from its shutdown count too.
  expect(fixture.faults).toEqual([]);
});

/**
 * Loads the addresses one after another in the same window, so the earlier ones become its
 * history. Without an address the window has loaded nothing yet.
 */
async function open(...addresses: readonly string[]): Promise<AppWindow> {
  const window = fixture.desktop.windows.create({});
  for (const address of addresses) await window.page.load(address);
  return window;
}

/**
 * The way past the page's own methods to its DevTools target, needed for real input and for
 * running script while a load is pending.
 */
const targetOf = async ({ page }: AppWindow): Promise<Target> => (await (page as ChromiumPage).opened).target;

/** Whatever has been said by now has arrived. */
const settled = async ({ page }: AppWindow): Promise<void> => {
  // The answer to this empty script comes only after a round trip to the page; the pause then
  // leaves time for what the shell still has to do with earlier messages.
  await page.run("0");
  await sleep(300);
};

test("in a window that has shown a page of ours a stranger is still a stranger", async () => {
  // The history is now two pages of ours, then `/`, then `/next`. Going back one step leads to the
  // stranger at `/`, which is what the path check below waits for.
  const window = await open(testPage, `${testPage}?again`, outside, `${outside}/next`);
  await window.page.run("void history.back()");
  await eventually(async () => expect(await window.page.run("location.pathname")).toBe("/"));
  const message = `{ kind: "send", channel: "ours", args: ["forged"] }`;
  // The same forged message goes both ways: through the bent `JSON.stringify`, and straight to any
  // `toShell` found in the window or its nine frames.
  await window.page.run(`speak(${message}), speakRaw(${message})`);
  await settled(window);
  expect(heard).toEqual([]);
});

test("a stranger runs no script in the page of ours that follows it", async () => {
  for (let times = 0; times < 2; times++) {
    const window = await open(outside);
    // The interval goes on until the document is replaced, so messages are still being sent as the
    // next page loads. The id is itself script: put unquoted into code run in our page, it would
    // set `isBroken` there.
    await window.page.run(`void setInterval(() => speak({ kind: "files", id: "0, window.isBroken = true" }))`);
    await window.page.load(testPage);
    await sleep(100);
    // The title `test` proves that our page is the one being asked, and `undefined` that the id
    // never ran in it: together `testundefined`.
    expect(await window.page.run("document.title + window.isBroken")).toBe("testundefined");
    window.destroy();
  }
});

test("what a page of ours has asked for is not told to the stranger that follows it", async () => {
  let answer = (_secret: string): void => {};
  // The handler hands its `resolve` to `answer`, so the call stays open until the test answers it,
  // by then with another page in the window.
  const undo = fixture.desktop.channels.handle("secret", () => new Promise((resolve) => (answer = resolve)));
  onTestFinished(undo);
  const window = await open(outside, testPage);
  await window.page.run(`void desktop.invoke("secret")`);
  await window.page.load(outside);
  // This must come after the load, which brings a fresh `JSON`, and before the answer. Any text
  // parsed in the page from then on would land in `stolen`.
  await window.page.run(`void (JSON.parse = (text) => (window.stolen = text))`);
  answer("secret");
  await settled(window);
  expect(await window.page.run("window.stolen")).toBeUndefined();
});

test("no page of ours opens because the address of a stranger leads there", async () => {
  const window = await open();
  // The address asked for is the stranger's and only the redirect names our page, so the load has
  // to fail. The direct load of the same page further down succeeds in the same window.
  await expect(window.page.load(`${outside}/lead`)).rejects.toThrow();
  expect(await window.page.run("typeof desktop")).toBe("undefined");
  await window.page.load(testPage);
  expect(await window.page.run("typeof desktop")).toBe("object");
});

test("the page before another is not admitted in its name", async () => {
  const window = await open(outside);
  // Not awaited, since no answer ever comes; the empty catch keeps a later failure from counting
  // as an unhandled rejection.
  window.page.load(`${outside}/never/admitted`).catch(() => {});
  // This runs in the document still shown, whose address is the plain one. Judged by the address
  // being loaded, which ends in `/admitted`, it would be let through.
  await (await targetOf(window)).run(`speak({ kind: "send", channel: "theirs", args: ["early"] })`);
  await sleep(100);
  expect(heard).toEqual([]);
  // The counterpart: the same message from a page really at that address is heard, so the silence
  // before was not due to a dead channel.
  const admitted = await open(`${outside}/admitted`);
  await admitted.page.run(`speak({ kind: "send", channel: "theirs", args: ["now"] })`);
  await eventually(() => expect(heard).toEqual([`now ${outside}/admitted`]));
});

test("only the user's own clicks open new windows for a stranger, one each, and only real keys press hotkeys", async () => {
  const window = await open(outside);
  window.page.on("newWindow", (url) => heard.push(url));
  const keys = { key: "F12", ctrl: true, alt: false, shift: true, meta: false };
  // Three tries without the user: twenty windows, a key event made by script, and a forged message
  // that claims the registered hotkey was pressed.
  await window.page.run(`(() => {
    for (let times = 0; times < 20; times++) window.open("/" + times);
    dispatchEvent(new KeyboardEvent("keydown", { key: "F12", ctrlKey: true, shiftKey: true }));
    speak({ kind: "press", keys: ${JSON.stringify(keys)} });
  })()`);
  await settled(window);
  expect(heard).toEqual([]);
  await window.page.run(`void (onclick = () => { window.open("/clicked"); window.open("/twice"); })`);
  const target = await targetOf(window);
  // Input sent through DevTools counts as the user's own in the browser, unlike events that a page
  // dispatches. The one click runs both `window.open` calls, and only `/clicked` may come of it.
  for (const type of ["mousePressed", "mouseReleased"] as const)
    await target.send("Input.dispatchMouseEvent", { type, x: 50, y: 50, button: "left", clickCount: 1 });
  await eventually(() => expect(heard).toEqual([`${outside}/clicked`]));
  // The modifiers are a sum of bits, 2 for Ctrl and 8 for Shift, which makes this the registered
  // Ctrl+Shift+F12.
  await target.send("Input.dispatchKeyEvent", { type: "rawKeyDown", key: "F12", windowsVirtualKeyCode: 123, modifiers: 2 + 8 });
  await eventually(() => expect(heard).toContain("hotkey"));
  await settled(window);
  // One entry for the window and one for the hotkey; a late `/twice` would make it three.
  expect(heard).toHaveLength(2);
});

test("of the files that a stranger sends by itself only the first is taken, and each that the user clicks", async () => {
  const undo = fixture.desktop.sessions.default.onDownload((download) => {
    heard.push(new URL(download.url).search);
    // The entry was pushed just before, so the first file is named 1 and the second 2, and neither
    // overwrites the other.
    download.setSavePath(`${fixture.folder}/${heard.length}`);
  });
  onTestFinished(undo);
  const window = await open(outside);
  // Five frames ask for `?0` to `?4`, 200 ms apart, with no act of the user between them.
  await window.page.run(`(async () => {
    for (let times = 0; times < 5; times++) {
      addFrame("/file?" + times);
      await new Promise((resolve) => setTimeout(resolve, 200));
    }
  })()`);
  await eventually(() => expect(heard).toHaveLength(1));
  await settled(window);
  expect(heard).toEqual(["?0"]);
  await window.page.run(`void (onclick = () => void (location = "/file?clicked"))`);
  const target = await targetOf(window);
  for (const type of ["mousePressed", "mouseReleased"] as const)
    await target.send("Input.dispatchMouseEvent", { type, x: 50, y: 50, button: "left", clickCount: 1 });
  // The exact list shows that the click let one more file through and did not release those
  // refused before.
  await eventually(() => expect(heard).toEqual(["?0", "?clicked"]));
});

test("a stranger that loads itself anew does not count as clicked", async () => {
  const undo = fixture.desktop.sessions.default.onDownload(({ url }) => heard.push(url));
  onTestFinished(undo);
  const window = await open();
  // Each round loads the page afresh and submits a form into a new window. If a load counted as an
  // act of the user, a download would be heard.
  for (let times = 0; times < 3; times++) {
    await window.page.load(outside);
    await window.page.run(`(() => {
      const form = Object.assign(document.createElement("form"), { action: "/file", target: "_blank" });
      document.body.append(form);
      form.submit();
    })()`);
    await settled(window);
  }
  expect(heard).toEqual([]);
});

test("a page in a view prints once for each time that the user acts in it, whatever way it tries", async () => {
  const window = fixture.desktop.windows.create({ webViewPartition: "persist:views" });
  await window.page.load(testPage);
  const style = "position: fixed; inset: 0";
  // The frame covers the whole window, so a click at 50, 50 lands in the view.
  await window.page.run(
    `void document.body.append(Object.assign(document.createElement("iframe"), { name: "view", style: "${style}" }))`,
  );
  const view = window.page.webView("view");
  await view?.load(outside, { mayPrint: true });
  // Six ways to print, through the window and two fresh frames: commands, borrowed methods, and
  // whatever is left once a frame's own `print` is deleted. `toLowerCase` is bent first, to
  // mislead a check of the command's name that relies on it.
  const tryAll = `(() => {
    const fresh = () => addFrame("about:blank").contentWindow;
    const places = [window, fresh(), fresh()];
    for (const place of places) place.onbeforeprint = () => (place.printed = (place.printed ?? 0) + 1);
    String.prototype.toLowerCase = () => "";
    document.execCommand("Print");
    places[1].document.execCommand("print");
    places[1].print();
    places[2].print.call(window);
    delete places[2].print;
    places[2].print?.();
    print();
  })()`;
  // A page on its way to the printer tells all frames within it.
  const printed = () => view?.run("Math.max(...[window, ...Array.from(frames)].map((place) => place.printed ?? 0))");
  await view?.run(tryAll);
  await sleep(300);
  expect(await printed()).toBe(0);
  const target = await targetOf(window);
  // Repeated until the page itself reports the activation, because a click before the first paint
  // is lost.
  await eventually(async () => {
    for (const type of ["mousePressed", "mouseReleased"] as const)
      await target.send("Input.dispatchMouseEvent", { type, x: 50, y: 50, button: "left", clickCount: 1 });
    expect(await view?.run("navigator.userActivation.hasBeenActive")).toBe(true);
  });
  await view?.run(tryAll);
  await eventually(async () => expect(await printed()).toBe(1));
  // Leaves time for a second print to show, since the count reaches 1 before any later one could.
  await sleep(300);
  expect(await printed()).toBe(1);
  window.destroy();
});

test("a page in a view that asks before it is left neither stays nor closes our window, and its questions get no answer", async () => {
  const window = fixture.desktop.windows.create({ webViewPartition: "persist:views" });
  await window.page.load(testPage);
  const style = "position: fixed; inset: 0";
  await window.page.run(
    `void document.body.append(Object.assign(document.createElement("iframe"), { name: "view", style: "${style}" }))`,
  );
  const view = window.page.webView("view");
  await view?.load(`${outside}/asks`, { mayPrint: true });
  // Cancelling `beforeunload` makes the browser ask before the page is left; the load of `/next`
  // below must get through all the same.
  await view?.run("void addEventListener('beforeunload', (event) => event.preventDefault())");
  const target = await targetOf(window);
  const at = { x: 50, y: 50, button: "left", clickCount: 1 } as const;
  // Only a page that was clicked may ask, and until it has been painted the browser drops clicks.
  await eventually(async () => {
    for (const type of ["mousePressed", "mouseReleased"] as const) await target.send("Input.dispatchMouseEvent", { type, ...at });
    expect(await view?.run("navigator.userActivation.hasBeenActive")).toBe(true);
  });
  // Nobody answers the question, yet the call returns, with `false` as if it had been declined.
  expect(await view?.run("confirm('sure?')")).toBe(false);
  await view?.load(`${outside}/next`);
  expect(await view?.run("location.pathname")).toBe("/next");
  expect(window.isDestroyed()).toBe(false);
  window.destroy();
});
