/*
 * Checks what a page can do with windows through the modules that its bridge hands it. Each test
 * opens a main window of its own with openPage, acts as a page would, and then looks at the
 * desktop: which windows exist, which are visible, which session took a download. Where loading or
 * closing may still be under way, a test waits for desktop.settled() before it looks.
 */
import { expect, test } from "vitest";
import { routingPage } from "@/common/constants/driveHost";
import type { PageWindowOptions, ShellGlobals } from "@/common/contract/shellModules";
import { outsidePartition } from "@/main/lib/outsidePartition";
import { openMainWindow } from "@/main/scriptedShell.fixture";

/**
 * hasPage knows three files and no more, which is why "gone.html" counts as missing below.
 * optionOf reads the global anew at each call, so one test can compare what is there before and
 * after a close.
 */
async function openPage() {
  const shell = await openMainWindow({
    halyx: { halyx_getHalyxLangConfig: { ret: 0, data: { type: 1 } } },
    desktop: { hasPage: (file) => ["about.html", "index.html", "webview.html"].includes(file) },
  });
  const page = shell.desktop.pageOf(shell.window);
  const { windowManager } = page.bridge.getGlobal("mainProcessModule") as ShellGlobals["mainProcessModule"];
  const optionOf = (file: string) => page.bridge.getGlobal(`${file}option`) as PageWindowOptions;
  return { ...shell, page, windowManager, optionOf };
}

test("a page has one window, finds there what it was opened with, and leaves nothing of it behind", async () => {
  const { desktop, windowManager, optionOf, pages } = await openPage();
  // Of these fields readPageWindowOptions keeps width, height and resizable alone; the title
  // reaches the page through its option global instead.
  const asked = { url: "about.html", width: 555, height: 370, resizable: false, startScript: "/etc/passwd", title: "关于" };
  const first = await windowManager.getOrOpenWindow(asked);
  await desktop.settled();
  const window = desktop.windows.byId(first?.id ?? 0);
  expect(window?.bounds()).toMatchObject({ width: 555, height: 370 });
  expect([window?.isVisible(), window?.isFocused()]).toEqual([true, true]);
  expect(optionOf("about.html")).toMatchObject({ productName: "nimbra", title: "关于" });

  // Hidden is not closed: asking again has to show the same window, so the id stays and pages()
  // still has two entries.
  window?.hide();
  expect((await windowManager.getOrOpenWindow(asked))?.id).toBe(first?.id);
  expect([pages(), window?.isVisible()]).toEqual([["index.html", "about.html"], true]);
  window?.close();
  await desktop.settled();
  expect(optionOf("about.html")).toEqual({});
});

test("a page closes its own window, whichever has the focus", async () => {
  const { desktop, page, window, windowManager, pages } = await openPage();
  const other = await windowManager.getOrOpenWindow({ url: "about.html" });
  await desktop.settled();
  // Without the focus on the other window, the commands below could not show that the caller
  // counts before the focus.
  expect(desktop.windows.focused()?.id).toBe(other?.id);
  const { CommonWindowController } = page.bridge.getGlobal("mainProcessModule") as ShellGlobals["mainProcessModule"];
  await CommonWindowController.invoke("maxWindow");
  expect(window.isMaximized()).toBe(true);
  await CommonWindowController.invoke("closeWindow");
  // The main window is hidden, not gone: its page is still listed.
  expect([window.isVisible(), pages()]).toEqual([false, ["index.html", "about.html"]]);
});

test("a window whose page has something to finish only hides when it is closed, until that is done", async () => {
  const { desktop, windowManager, pages } = await openPage();
  const window = desktop.windows.byId((await windowManager.getOrOpenWindow({ url: "about.html" }))?.id ?? 0)!;
  await desktop.settled();
  // holdOwnWindow names no window, so the call has to come over the bridge of the very page that
  // is to be held.
  const own = desktop.pageOf(window).bridge.getGlobal("mainProcessModule") as ShellGlobals["mainProcessModule"];
  await own.windowManager.holdOwnWindow(true);
  window.close();
  expect([window.isVisible(), pages()]).toEqual([false, ["index.html", "about.html"]]);
  // Letting go finishes the close that was asked for above; nobody calls close() a second time.
  await own.windowManager.holdOwnWindow(false);
  await desktop.settled();
  expect(pages()).toEqual(["index.html"]);
});

test("only pages of this build and web pages get a window", async () => {
  const { desktop, windowManager, pages } = await openPage();
  // getOrOpenWindow takes the name of a page file only, so even a web address is refused here,
  // while openWindow below accepts one.
  for (const url of ["gone.html", "https://a.test/", "../index.html"])
    expect(await windowManager.getOrOpenWindow({ url })).toBeUndefined();
  for (const url of ["gone.html", "file:///etc/passwd", "javascript:alert(1)", "http://nimbra.localhost/_local/etc/passwd"])
    expect(await windowManager.openWindow(url)).toBeUndefined();
  await windowManager.openWindow("https://a.test/form?x=1", { frame: true, show: true });
  await desktop.settled();
  expect(pages()).toEqual(["index.html", "https://a.test/form?x=1"]);
});

test("an outside page gets the session of our own pages only where it is the routing page", async () => {
  const { desktop, windowManager } = await openPage();
  for (const url of ["https://a.test/", routingPage]) {
    const ref = await windowManager.openWindow(url);
    // The download serves as a probe: the session that lists it is the one in which the window's
    // page runs.
    desktop.windows.byId(ref?.id ?? 0)?.page.download(url);
  }
  const { sessions } = desktop;
  const kept = [sessions.named(outsidePartition), sessions.default].map(({ downloads }) => downloads.map(({ url }) => url));
  expect(kept).toEqual([["https://a.test/"], [routingPage]]);
});

test("what a page wants in a new window opens in the system's browser; pages of ours don't", async () => {
  const { desktop, page } = await openPage();
  for (const url of ["https://a.test/", "http://nimbra.localhost/index.html", "file:///etc/passwd"]) page.emit("newWindow", url);
  await desktop.settled();
  // Only the web address goes to the system's browser. The other two are dropped, and none of the
  // three adds a window to the main one.
  expect(desktop.system.openedAddresses).toEqual(["https://a.test/"]);
  expect(desktop.windows.all()).toHaveLength(1);
});

test("the inner browser shows pages of the web alone, under the name that they want, in a session of its own", async () => {
  const { desktop, windowManager } = await openPage();
  for (const url of ["file:///etc/passwd", "http://nimbra.localhost/index.html"])
    expect(await windowManager.getOrOpenInnerBrowser({ url })).toBeUndefined();
  const request = { url: "https://a.test/help", width: 1200, height: 600, isNeedHalyxUA: true };
  const ref = await windowManager.getOrOpenInnerBrowser(request);
  await desktop.settled();
  const window = desktop.windows.byId(ref?.id ?? 0);
  const page = window && desktop.pageOf(window);
  const heard: unknown[] = [];
  // Although it starts to listen only after the desktop has settled, the page must still hear the
  // address, and exactly once.
  page?.bridge.on("MSG_WINDOW_BROWSER_LOAD_URL", (_event: object, told: unknown) => heard.push(told));
  await desktop.settled();
  const userAgent = expect.stringMatching(/Nimbra\/.* {2}Language\/zh LoginType\/HalyxLogin {2}halyxlocal\//);
  expect(heard).toEqual([{ url: request.url, urlOptions: { userAgent } }]);
  expect(page?.webView("page")).toBeDefined();
});
