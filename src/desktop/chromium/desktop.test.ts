import { mkdir, writeFile } from "node:fs/promises";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { retryChannel } from "@/common/contract/crashedPage";
import { DevTools, type Target } from "@/desktop/chromium/devTools";
import type { ChromiumPage } from "@/desktop/chromium/page";
import { TestDesktop, testPage } from "@/desktop/chromium/testDesktop.fixture";
import { eventually } from "@/desktop/testDisplay.fixture";
import type { AppWindow } from "@/desktop/types";

const html = `<!doctype html><title>test</title>
  <script src="/test.js"></script>
  <body><a href="/other.html" target="_blank">other</a></body>`;

const script = `window.atStart = [desktop.getGlobal("token"), desktop.getGlobal("readCount")(), typeof toShell]`;

let fixture: TestDesktop;
let outside: Server;
let outsideAddress: string;
/** What pages have sent on "count". */
let count = 0;

beforeAll(async () => {
  vi.stubEnv("LC_ALL", "zh_XX.UTF-8"); // not installed on any machine
  fixture = await TestDesktop.start(html);
  await writeFile(join(fixture.folder, "pages", "test", "test.js"), script);
  const { published, channels } = fixture.desktop;
  published.setFunction("readCount", () => count);
  channels.on("count", () => {
    count++;
  });
  outside = createServer((_request, response) => {
    response.setHeader("content-type", "text/html").end("<!doctype html><title>outside</title>");
  });
  await new Promise<void>((resolve) => outside.listen(0, "127.0.0.1", resolve));
  outsideAddress = `http://127.0.0.1:${(outside.address() as AddressInfo).port}/`;
});

afterEach(() => fixture.closeWindows());

afterAll(async () => {
  outside.close();
  await fixture.close();
  expect(fixture.faults).toEqual([]);
});

async function open(options = {}, url = testPage): Promise<AppWindow> {
  const window = fixture.desktop.windows.create(options);
  await window.page.load(url);
  return window;
}

/** The page as the browser's debugger sees it: what a user does comes from there. */
const targetOf = async ({ page }: AppWindow): Promise<Target> => (await (page as ChromiumPage).opened).target;

async function endRenderers({ page }: AppWindow): Promise<void> {
  const { browser } = (await (page as ChromiumPage).opened).process;
  const { processInfo } = await browser.send("SystemInfo.getProcessInfo");
  for (const { type, id } of processInfo) if (type === "renderer") process.kill(id, "SIGKILL");
}

const reloaded = (window: AppWindow, reload = (): void => window.page.reload()): Promise<void> =>
  new Promise((resolve) => {
    const undo = window.page.on("finishLoad", () => {
      undo();
      resolve();
    });
    reload();
  });

test("published values are there before a page's first script, and new ones before any later message", async () => {
  fixture.desktop.published.set("token", 41);
  const { page } = await open();
  expect(await page.run("atStart")).toEqual([41, count, "undefined"]);
  await page.run('void desktop.on("changed", () => (window.seen = desktop.getGlobal("token")))');
  fixture.desktop.published.set("token", 42);
  page.send("changed");
  await eventually(async () => expect(await page.run("window.seen")).toBe(42));
});

test("a blocking call finds the page's earlier messages handled", async () => {
  const { page } = await open();
  const overtaken = await page.run(`(() => {
    const read = desktop.getGlobal("readCount");
    const before = read();
    let overtaken = 0;
    for (let n = 1; n <= 100; n++) {
      desktop.send("count");
      if (read() !== before + n) overtaken++;
    }
    return overtaken;
  })()`);
  expect(overtaken).toBe(0);
});

test("pages reach the listed members of an object, their errors, bytes, functions and windows", async () => {
  const window = await open();
  const listeners = new Set<(text: string) => void>();
  const account = {
    name: "one",
    secret: "not listed",
    greet: (first: unknown, second: string) => `${String(first)} ${second} ${account.name}`,
    bytes: () => new Uint8Array([0, 200]),
    fail: () => Promise.reject(Object.assign(new Error("refused"), { ret: -3 })),
    window: () => window,
    listen(listener: (text: string) => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
  const members = { name: "value", greet: "call", bytes: "call", fail: "call", window: "sync", listen: "call" } as const;
  fixture.desktop.published.setObject("things.account", account, members);
  const seen = await window.page.run(`(async () => {
    const { account } = desktop.getGlobal("things");
    const heard = (text) => (window.heard = text);
    await account.listen(heard);
    await account.listen(heard);
    return [Object.keys(account), await account.greet(undefined, "x"), [...(await account.bytes())],
      await account.fail().catch(({ message, ret }) => [message, ret]), account.window().id];
  })()`);
  expect(seen).toEqual([Object.keys(members), "undefined x one", [0, 200], ["refused", -3], window.id]);
  expect(listeners.size).toBe(1); // the same function arrived as the same one
  for (const listener of listeners) listener("hello");
  await eventually(async () => expect(await window.page.run("heard")).toBe("hello"));
  await reloaded(window);
  expect(listeners.size).toBe(0); // the document has taken its listener along
});

test("an outside page sees neither bridge nor published values, and its start script only the channels that admit it", async () => {
  const { folder, desktop } = fixture;
  const startScript = join(folder, "start.js");
  await writeFile(
    startScript,
    `desktop.on("didLogin", () => {});
    window.answers = Promise.all(["open", "closed"].map((name) => desktop.invoke(name).catch(() => "refused")));`,
  );
  onTestFinished(desktop.channels.handle("closed", () => "secret"));
  onTestFinished(
    desktop.channels.handle(
      "open",
      (from) => from.isOwnPage,
      (from) => from.frameUrl === outsideAddress,
    ),
  );
  const window = await open({ startScript }, outsideAddress);
  expect(await window.page.run("answers")).toEqual([false, "refused"]);
  const received = vi.spyOn(window.page as ChromiumPage, "write");
  desktop.published.set("token", 43);
  window.page.send("didLogin", "secret");
  expect(received).not.toHaveBeenCalled();
  expect(await window.page.run("[typeof desktop, typeof toShell]")).toEqual(["undefined", "undefined"]);
});

test("a page hears that its window is hidden, and goes on", async () => {
  const window = await open();
  await window.page.run(`void (window.seen = [document.hidden], document.onvisibilitychange = () => seen.push(document.hidden))`);
  window.show();
  window.hide();
  await eventually(async () => expect(await window.page.run("seen")).toEqual([true, false, true]));
  expect(await window.page.run("new Promise((resolve) => requestAnimationFrame(() => resolve(true)))")).toBe(true);
});

test("of the held channels the last message waits for the first listener", async () => {
  const { page } = await open();
  page.send("held", 1);
  page.send("lost", 1);
  page.send("held", 2);
  await page.run(`void (() => {
    window.heard = [];
    for (const channel of ["lost", "held"]) desktop.on(channel, (_event, value) => heard.push(channel + value));
  })()`);
  await eventually(async () => expect(await page.run("heard")).toEqual(["held2"]));
});

test("what is said to a page that has crashed is heard once, when it is there again", async () => {
  const window = await open();
  const { page } = window;
  const listen = `void (window.heard = [], desktop.on("held", (_event, value) => heard.push(value)))`;
  await page.run(listen);
  page.send("held", 0);
  await eventually(async () => expect(await page.run("heard")).toEqual([0]));
  await page.run("window.isOld = true");
  await endRenderers(window);
  page.send("held", 1); // nobody knows yet
  await eventually(async () => expect(await page.run("window.isOld")).toBeUndefined());
  await page.run(listen);
  await eventually(async () => expect(await page.run("heard")).toEqual([1]));
  page.send("held", 2);
  await eventually(async () => expect(await page.run("heard")).toEqual([1, 2]));
});

test("the user's close can be refused; what the page does by itself passes", async () => {
  const window = await open();
  const asked = vi.fn((event: { cancel(): void }) => event.cancel());
  const undo = window.on("close", asked);
  const target = await targetOf(window);
  /** As the user does who sees nothing happen: after an answer the browser overhears clicks until its page goes on. */
  const clickClose = async (hasWorked: () => boolean): Promise<void> => {
    while (!hasWorked()) {
      target.send("Page.close").catch(() => {});
      await vi.waitUntil(hasWorked, 3000).catch(() => {});
    }
  };
  for (const times of [1, 2]) {
    await clickClose(() => asked.mock.calls.length >= times);
    await window.page.run("0");
  }
  await window.page.run("void (location.search = '?again')");
  // While one document takes the place of another the browser refuses to reload.
  await eventually(() => expect([window.page.url(), window.page.isLoading()]).toEqual([`${testPage}?again`, false]));
  await reloaded(window);
  await reloaded(window, () => void target.send("Page.reload")); // a debugger's
  expect(asked).toHaveBeenCalledTimes(2);
  undo();
  await clickClose(() => window.isDestroyed());
});

test("new windows are the shell's decision", async () => {
  const window = await open();
  const asked: string[] = [];
  window.page.on("newWindow", (url) => asked.push(url));
  const before = fixture.desktop.windows.all().length;
  expect(await window.page.run("[window.open('/one.html'), document.querySelector('a').click()]")).toEqual([null, null]);
  await eventually(() => expect(asked.map((url) => new URL(url).pathname)).toEqual(["/one.html", "/other.html"]));
  expect(fixture.desktop.windows.all()).toHaveLength(before);
});

test("real files have a path, also folders and odd names; what a script makes has none", async () => {
  const window = await open();
  const files = [join(fixture.folder, "报告 #1 100%.txt"), join(fixture.folder, "a folder")];
  await writeFile(files[0]!, "text");
  await mkdir(files[1]!, { recursive: true });
  await window.page.run(`void Object.assign(document.body, { ondragover: (event) => event.preventDefault(), ondrop(event) {
    event.preventDefault();
    window.paths = desktop.filePaths([...event.dataTransfer.files, new File(["text"], "made.txt")]);
  } }).style.setProperty("height", "100vh")`);
  const target = await targetOf(window);
  const data = { items: [], files, dragOperationsMask: 1 };
  for (const type of ["dragEnter", "dragOver", "drop"] as const)
    await target.send("Input.dispatchDragEvent", { type, x: 99, y: 99, data });
  expect(await window.page.run("paths")).toEqual([...files, ""]);
});

test("a crashed page is loaded anew by itself, and after a second crash when the user wants it", async () => {
  const window = await open();
  const crash = async (): Promise<void> => void (await targetOf(window)).send("Page.crash").catch(() => {});
  const shows = (address: string): Promise<void> =>
    eventually(async () =>
      expect(await window.page.run("document.readyState + typeof desktop + location")).toBe(`completeobject${address}`),
    );
  await window.page.run("window.isOld = true");
  await crash();
  await eventually(async () => expect(await window.page.run("window.isOld")).toBeUndefined());
  await shows(testPage);
  await crash();
  await shows(`${testPage.replaceAll("test", "crashed")}#${testPage}`);
  await window.page.run(`desktop.send("${retryChannel}")`);
  await shows(testPage);
});

test("when a system without memory ends all pages, those on view come again, and new windows open", async () => {
  const window = await open();
  await window.page.run("window.isOld = true");
  await endRenderers(window);
  await eventually(async () => expect(await window.page.run("document.title + window.isOld")).toBe("testundefined"));
  expect(await (await open()).page.run("document.title")).toBe("test");
});

test.each([1, 2, 3])("a page that crashes while it is made ready holds up no window: %s", async (nth) => {
  await open(); // the page for the next window is still to come
  let calls = 0;
  const call = Reflect.get(DevTools.prototype, "call") as DevTools["call"];
  vi.spyOn(DevTools.prototype, "call").mockImplementation(function (this: DevTools, session, method, params) {
    if (method === "Page.addScriptToEvaluateOnNewDocument" && ++calls === nth)
      call.call(this, session, "Page.crash", {}).catch(() => {});
    return call.call(this, session, method, params);
  });
  onTestFinished(() => void vi.restoreAllMocks());
  for (let windows = 0; windows < 3; windows++)
    expect(await (await open()).page.run("document.title + typeof desktop")).toBe("testobject");
  expect(calls).toBeGreaterThan(nth);
});

test("when the whole browser is lost, its windows go and the next one starts it anew", async () => {
  const window = await open();
  const lost = vi.fn();
  window.on("lost", lost);
  const { process: browser } = await (window.page as ChromiumPage).opened;
  process.kill(browser.pid, "SIGKILL");
  await eventually(() => expect(lost).toHaveBeenCalledTimes(1));
  expect(fixture.desktop.windows.all()).toEqual([]);
  expect(await (await open()).page.run("document.title")).toBe("test");
});
