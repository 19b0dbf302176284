/*
 * Runs the documents' face in a scripted shell, with pages held in memory and services that answer
 * from tables. Tests open documents through the modules that pages call, let the desktop settle,
 * and then read which messages a page was sent, which pages exist and which cookies are kept.
 * openPage() builds a fresh shell for the test that calls it, so no state passes from one to the
 * next. One test leaves the shell out and checks only the placing of windows.
 */
import { expect, test } from "vitest";
import { LETTRIO_TYPE } from "@/common/constants/LettrioConstants";
import type { ShownDocument } from "@/common/contract/documentWindows";
import type { ShellGlobals } from "@/common/contract/shellModules";
import type { DesktopWindow } from "@/desktop/desktopWindow";
import type { MemoryPage } from "@/desktop/memory/page";
import { placeBeside } from "@/main/windows/placeBeside";
import { openMainWindow, type ShellOptions } from "@/main/scriptedShell.fixture";

/**
 * A different host from that in addressOf(), so a document that kept the address of its link would
 * be noticed.
 */
const server = { url: "https://drive.test:8443", host: "drive.test", cacertPath: "" };
const docSession = { scrivo_vid: "22", scrivo_corpid: "11", scrivo_sid: "s", scrivo_skey: "k", old_sid: "o", old_skey: "p" };
const addressOf = (id: string): string => `https://elsewhere.test/cgi-bin/doc/scrivo/word?docid=${id}`;
/**
 * The `ret` by which the service says that a document is gone; the test below sets it against -1,
 * which must not close anything.
 */
const documentDeleted = -9042;
/** A sign that grows when it is written small. */
const growing = "İ";

/**
 * The given services are spread last and so replace the ordinary answers of the same name.
 */
async function openPage(service: ShellOptions["service"] = {}) {
  const shell = await openMainWindow({
    halyx: { halyx_getHalyxLangConfig: { ret: 0, data: { type: 0 } } },
    service: {
      "RestManager.getAdminServerConfigExport": async () => server,
      "DocManager.login": async () => docSession,
      "DocManager.localLogin": async () => ({ nimbra_skey: "own" }),
      ...service,
    },
  });
  const { desktop, window } = shell;
  const modules = desktop.pageOf(window).bridge.getGlobal("mainProcessModule") as ShellGlobals["mainProcessModule"];
  const open = (id: string) => modules.LettrioSchemaProtocolController.openlettrio({ id, url: addressOf(id), name: id });
  const pageOf = (id: number | undefined): MemoryPage => {
    // A missing id becomes 0 and ends in the error below, so a window that failed to open is
    // reported here and not by a puzzling expectation later.
    const found = desktop.windows.byId(id ?? 0);
    if (!found) throw new Error("no such window");
    return desktop.pageOf(found);
  };
  // Gives the first argument of the messages on one channel, in the order in which they were sent.
  const told = (page: MemoryPage, channel: string): unknown[] =>
    page.sent.filter((message) => message.channel === channel).map(({ args }) => args[0]);
  return { ...shell, modules, open, pageOf, told, cookies: desktop.sessions.named(LETTRIO_TYPE.SESSION_PARTITION).cookies };
}

test("a document has one window, signed in at the company's own server, which hears of it again after a crash", async () => {
  const { desktop, open, pageOf, told, cookies } = await openPage();
  const ref = await open("w2_1");
  await desktop.settled();
  const page = pageOf(ref?.id);
  const shown = told(page, LETTRIO_TYPE.DOCREADY) as ShownDocument[];
  // Path and query of the link stay; only the server has become the company's own.
  const url = `${server.url}/cgi-bin/doc/scrivo/word?docid=w2_1`;
  expect(shown).toEqual([expect.objectContaining({ id: "w2_1", url, userAgent: expect.stringContaining("halyxlocal/") })]);
  const kept = await cookies.get({ url: server.url });
  // The "own" comes from the `nimbra_skey` of localLogin and wins over the "k" of login, while
  // `docsid` holds the `old_sid` of login.
  expect(Object.fromEntries(kept.map(({ name, value }) => [name, value]))).toMatchObject({ scrivo_skey: "own", docsid: "o" });

  // The second request finds the same window, whose page hears URL_CHANGE and no second DOCREADY.
  expect((await open("w2_1"))?.id).toBe(ref?.id);
  await desktop.settled();
  expect(told(page, LETTRIO_TYPE.URL_CHANGE)).toEqual([expect.objectContaining({ url })]);
  page.reload();
  await desktop.settled();
  // The first came with the opening and the second after the reload: a page that starts afresh has
  // to be told its document again.
  expect(told(page, LETTRIO_TYPE.DOCREADY)).toHaveLength(2);
});

test("documents that open after Halyx has changed its language come in that one", async () => {
  const { desktop, halyx, open, pageOf, told } = await openPage();
  // Opens a document and returns the user agent from the first DOCREADY of its page.
  const nameGivenWith = async (id: string): Promise<string> => {
    const ref = await open(id);
    await desktop.settled();
    return (told(pageOf(ref?.id), LETTRIO_TYPE.DOCREADY) as ShownDocument[])[0]?.userAgent ?? "";
  };
  expect(await nameGivenWith("w2_1")).not.toContain("Language/zh_HK");
  // The shell began with type 0; type 2 is the one whose user agent says zh_HK. This fails if the
  // promise kept in addLettrioFace outlives the change of language.
  halyx.say("halyx_updateHalyxLangConfig", { data: { type: 2 } });
  await desktop.settled();
  expect(await nameGivenWith("w2_2")).toContain("Language/zh_HK");
});

test("a document that is lost with the browser comes back in its place", async () => {
  const { desktop, open, pages, told } = await openPage();
  const ref = await open("w2_1");
  await desktop.settled();
  const window = desktop.windows.byId(ref?.id ?? 0) as DesktopWindow;
  const bounds = { x: 50, y: 60, width: 900, height: 600 };
  window.setBounds(bounds);
  // The window reports its loss while it still has its bounds, and only then ends. The new one
  // must take up exactly these.
  window.emit("lost");
  window.end();
  expect(pages()).not.toContain("document.html");
  const url = `${server.url}/cgi-bin/doc/scrivo/word?docid=w2_1`;
  // Other windows wait for the next documents.
  const shown = () => desktop.windows.all().map((one) => [told(desktop.pageOf(one), LETTRIO_TYPE.DOCREADY).at(-1), one.bounds()]);
  // Document and bounds are compared as a pair, so one window must have both. Polling is needed
  // because the window comes back some time after the loss.
  await expect.poll(shown).toContainEqual([expect.objectContaining({ id: "w2_1", name: "w2_1", url }), bounds]);
});

test("the window of a deleted document closes, and who has asked for it is told; other failures don't count", async () => {
  // Gives a function that throws when called, with `ret` on the error as the service would have
  // it.
  const fail = (ret: number) => () => {
    throw Object.assign(new Error("refused"), { ret });
  };
  const { pages, open } = await openPage({
    "FileAuthManager.getFileAuth": ({ id }) => fail(id === "w2_1" ? documentDeleted : -1)(),
  });
  // The service's -9042 reaches the caller as code -5005.
  await expect(open("w2_1")).rejects.toMatchObject({ code: -5005 });
  expect(pages()).not.toContain("document.html");
  await open("w2_2");
  expect(pages()).toContain("document.html");
});

test("what isn't at the documents service opens no window", async () => {
  const { modules, pages } = await openPage();
  // The first has no path of the documents service, and the next two aren't web addresses. In the
  // last, "%2f" is an encoded slash: decoded, the two steps up lead from /cgi-bin/doc/ to /disk/s.
  for (const url of ["https://a.test/", "file:///etc/passwd", "javascript:alert(1)", "/cgi-bin/doc/..%2f..%2fdisk/s"])
    await expect(modules.LettrioWindowController.openLettrioWindow(url)).rejects.toThrow("get url prefix failed");
  expect(pages()).not.toContain("document.html");
});

// Written small, "İ" takes two code units instead of one. Twelve of them move a position found in
// the lowered text by 12, which is just the length of "/cgi-bin/doc". Used on the original text,
// that position would cut out "//away.test/...", an address on another host. The second row makes
// sure that capitals in the path are still recognised.
test.each([
  [
    "grows when it is written small",
    `https://a.test/${growing.repeat(12)}/cgi-bin/doc//away.test/cgi-bin/doc/scrivo/word?docid=w2_1`,
  ],
  ["is written large", "https://a.test/CGI-BIN/DOC/scrivo/word?docid=w2_1"],
])("an address that %s leads to the company's own documents", async (_how, url) => {
  const { desktop, modules, pageOf, told } = await openPage();
  const ref = await modules.LettrioWindowController.openLettrioWindow(url);
  await desktop.settled();
  const [shown] = told(pageOf(ref?.id), LETTRIO_TYPE.DOCREADY) as ShownDocument[];
  expect(shown?.url.startsWith(`${server.url}/cgi-bin/doc/`)).toBe(true);
});

test("a window is that of the document in it, whatever the link to it says; new forms have one each", async () => {
  const { desktop, modules, open, pages } = await openPage();
  const { LettrioSchemaProtocolController: commands, LettrioWindowController: windows } = modules;
  const own = await open("w2_1");
  const path = "/cgi-bin/doc/formcol/home?extra_data=%7B%7D#/create?from=lettrioApp";
  // These links claim the id "w2_1" but hold other documents. The last two are the same address
  // for a new form and must still give two windows.
  const others = [addressOf("w2_2"), "/cgi-bin/doc/s?k=c", "/cgi-bin/doc/scrivo//word?docid=w2_3", path, path];
  const opened = [own?.id];
  for (const url of others) opened.push((await commands.openlettrio({ id: "w2_1", url }))?.id);
  // Six windows were asked for, so six different ids must come back.
  expect(new Set(opened).size).toBe(opened.length);
  // "main" is also the business id of the main window. If the link could take it, openMainWindow()
  // would find this form and never open lettrio.html.
  for (const id of ["main", "framework"]) await commands.openlettrio({ id, url: `/cgi-bin/doc/formcol/share?form_id=${id}` });
  await windows.openMainWindow();
  await desktop.settled();
  expect(pages()).toContain("lettrio.html");
});

test("of a member who leaves neither documents nor their cookies stay, also where a sign-in window is open", async () => {
  const { desktop, open, pages, service, cookies } = await openPage();
  await open("w2_1");
  await service?.ask("openLoginWindow", { from: "reLogin" });
  await service?.ask("afterLoginOutFromNodeServer", "loginOut");
  // Windows and cookies are cleared without anyone waiting for the end of it, hence the polling.
  await expect.poll(() => pages().includes("document.html")).toBe(false);
  await expect.poll(() => cookies.get({ url: server.url })).toEqual([]);
  await desktop.settled();
});

/**
 * The area reaches down to 30 + 970 = 1000. A window at y 100 moves by 20 to 120 and ends at 820,
 * which fits. From 290 it would start at 310 and end at 1010, so it goes back to the area's own
 * corner at 0, 30.
 */
const area = { x: 0, y: 30, width: 1600, height: 970 };
const size = { width: 1000, height: 700 };
test.each([
  ["right of and below the last one", { x: 100, y: 100 }, { x: 120, y: 120 }],
  ["at the upper left again, where it would leave the screen", { x: 100, y: 290 }, { x: 0, y: 30 }],
])("the next document opens %s", (_where, last, want) => {
  expect(placeBeside({ ...last, ...size }, size, area)).toEqual({ ...want, ...size });
});

test("the template store is asked for in the list of documents, which is opened once", async () => {
  const { desktop, modules, pageOf, told, pages } = await openPage();
  const { LettrioWindowController: windows } = modules;
  // Both calls start before there is a main window, so the second has to join the creation begun
  // by the first.
  await Promise.all([windows.openMainWindow(), windows.openLettrioTmlStore({ query: { focusTab: "xls" } })]);
  await desktop.settled();
  expect(pages().filter((page) => page === "lettrio.html")).toHaveLength(1);
  const page = pageOf((await windows.getInstanceMainWindow())?.id);
  // Exactly one message: the wish of the caller with `isCreate` added, and nothing from
  // openMainWindow().
  expect(told(page, "redirectRouter")).toEqual([{ name: "home", query: { focusTab: "xls", isCreate: true } }]);
});

test("the window in which forms are made opens where it stood last", async () => {
  const { desktop, modules } = await openPage();
  // Found by its page's address, as the test has no id for this window.
  const formWindow = () => desktop.windows.all().find((window) => desktop.pageOf(window).url().endsWith("form.html"));
  const openForm = async () => {
    await modules.LettrioWindowController.openMainFormWindow();
    await desktop.settled();
    return formWindow();
  };
  const window = await openForm();
  window?.setPosition(140, 90);
  window?.close();
  await desktop.settled();
  // The place is the one it was moved to before closing; the size is the fixed one of form
  // windows.
  expect((await openForm())?.bounds()).toMatchObject({ x: 140, y: 90, width: 652, height: 682 });
});
