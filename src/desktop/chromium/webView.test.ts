/*
 * Drives the outside-page views in a headless Chromium, with a local test network answering for
 * sign.test. The set-up opens an own page with two named frames as a pop-up and keeps it in
 * `holder`; a view loads pages into its frame there, while clicks and keys are sent to the holder
 * and reach the frame through the browser. The tests share one browser and mostly one view, and a
 * view merges the options of each load into the earlier ones, so a user agent or start script from
 * one test still holds in later ones.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { entryFile } from "@/common/entryFile";
import type { Target } from "@/desktop/chromium/devTools";
import { navigationTo } from "@/desktop/chromium/ownPages";
import { ownOrigin } from "@/common/ownOrigin";
import { ChromiumSessions } from "@/desktop/chromium/sessions";
import { hearUser } from "@/desktop/chromium/userActs";
import { TestNetwork } from "../../../standins/testNetwork";
import type { ChromiumWebView } from "@/desktop/chromium/webView";

const partition = "persist:webviewsession";
let network: TestNetwork;
let folder: string;
let sessions: ChromiumSessions;
let view: ChromiumWebView;
let beside: ChromiumWebView;
let holder: Target;
const pressed: string[] = [];

beforeAll(async () => {
  network = await TestNetwork.start(["sign.test"], ({ url, headers }, response) => {
    if (url === "/scanned") {
      const cookies = ["sid=1; HttpOnly; SameSite=Lax; Max-Age=99", "skey=2; SameSite=Strict", "uin=3"];
      return void response.writeHead(302, { location: "/index?rsp_data=4", "set-cookie": cookies }).end();
    }
    if (url === "/docs/inner") return void response.setHeader("content-type", "text/html").end("<p>inner</p>");
    const policy = "default-src * 'unsafe-inline'; frame-ancestors 'none'";
    response.writeHead(200, { "content-type": "text/html", "x-frame-options": "DENY", "content-security-policy": policy });
    // The page repeats the Cookie and User-Agent headers of its own request, so a test can read
    // what the server was sent. A missing cookie header shows as the word undefined.
    return void response.end(`<p>${headers.cookie} ${headers["user-agent"]}</p><a href="/new" target="_blank">new</a>
      <script>
        console.log("at " + location.pathname);
        addEventListener("message", ({ data }) => sendToHost(JSON.stringify(data)));
      </script>`);
  });
  folder = await mkdtemp(join(tmpdir(), "nb-view-"));
  await mkdir(join(folder, "pages/holder"), { recursive: true });
  await writeFile(
    join(folder, "pages/holder/holder.html"),
    '<!doctype html><iframe name="webview"></iframe><iframe name="beside"></iframe>',
  );
  await writeFile(join(folder, "ca.pem"), network.certificate.authority);
  sessions = new ChromiumSessions({
    profilesFolder: join(folder, "profiles"),
    pagesFolder: folder,
    headless: true,
    display: undefined,
    program: "chromium",
    windowClass: "nimbra-test",
    debugPages: false,
    resolveHost: network.resolveHost,
    startProcess: (begin) => begin(() => {}),
    askSavePath: async () => undefined,
    reportFault: (error) => expect.unreachable(String(error)),
  });
  sessions.trustCompany({ base: "https://sign.test", caFile: join(folder, "ca.pem") });
  const source = `((pageStart) => {${await readFile(entryFile("pageBridge"), "utf8")}})()`;
  sessions.addPreparer(hearUser(source));
  sessions.addPreparer((target) =>
    target.info.type === "iframe" ? [target.send("Page.addScriptToEvaluateOnNewDocument", { source })] : [],
  );
  const process = await sessions.process(partition);
  // Listening begins before the pop-up is asked for. The views get the promise itself, and a load
  // waits for it.
  const opened = new Promise<{ target: Target }>((resolve) => process.onPage((target) => resolve({ target })));
  const views = sessions.named(partition).webViewsIn(opened, ({ key }) => pressed.push(key));
  [view, beside] = [views.named("webview"), views.named("beside")];
  await process.anchor.run("void window.open('about:blank', '_blank', 'popup,noopener')", { userGesture: true });
  holder = (await opened).target;
  await holder.send("Page.navigate", navigationTo(`${ownOrigin}/holder.html`));
  await holder.run("document.readyState === 'complete' || new Promise((resolve) => (onload = () => resolve()))");
});

afterAll(async () => {
  // The browser's profiles lie in the folder, so the browser has to end before the folder goes.
  await sessions.close();
  network.cleanup.run();
  await rm(folder, { recursive: true });
});

/**
 * Hears one event and lets go. Only the first argument comes through: for hostMessage the text
 * without its origin. Call it before the act that brings the event about, or the event may be
 * missed.
 */
const next = (name: "navigated" | "newWindow" | "hostMessage" | "console" | "failLoad" | "crashed"): Promise<unknown> =>
  new Promise((resolve) => {
    const undo = view.on(name, (value?: unknown) => {
      undo();
      resolve(value);
    });
  });

/**
 * Clicks through the browser's input, because the view passes on a new window only after a user's
 * act. Buffered entries let a paint from before this call count as well.
 */
async function clickLink(): Promise<void> {
  // Until a page has been painted, the browser drops clicks.
  await view.run("new Promise((resolve) => new PerformanceObserver(() => resolve()).observe({ type: 'paint', buffered: true }))");
  const place = await view.run<{ x: number; y: number }>("document.querySelector('a').getBoundingClientRect().toJSON()");
  const frame = await holder.run<{ x: number; y: number }>("document.querySelector('iframe').getBoundingClientRect().toJSON()");
  // The holder takes places in its own viewport, so the frame's offset is added to the link's. A
  // frame at x 10 with the link at x 8 inside it gives 23, five in from the link's edge.
  const at = { x: frame.x + place.x + 5, y: frame.y + place.y + 5, button: "left", clickCount: 1 } as const;
  for (const type of ["mousePressed", "mouseReleased"] as const) await holder.send("Input.dispatchMouseEvent", { type, ...at });
}

test("signs in on a page that forbids frames, and keeps all of its cookies", async () => {
  const url = "https://sign.test/index";
  onTestFinished(async () => {
    for (const { name } of await view.cookies(url)) await sessions.named(partition).cookies.remove(url, name);
  });
  const line = next("console");
  await view.load("https://sign.test/qr", { userAgent: "Scan/1" });
  expect(await line).toBe("at /qr");
  expect(await view.run("document.querySelector('p').textContent")).toBe("undefined Scan/1");
  const navigated = next("navigated");
  await view.load("https://sign.test/scanned");
  expect(await navigated).toBe("https://sign.test/index?rsp_data=4");
  // This load names no user agent; the one from the first load is still among the view's options.
  expect(await view.run("document.querySelector('p').textContent")).toBe("uin=3; sid=1; skey=2 Scan/1");
  const cookies = await view.cookies(url);
  expect(cookies.map(({ name }) => name)).toEqual(expect.arrayContaining(["sid", "skey", "uin"]));
  expect(await view.cookies("https://other.test/")).toEqual([]);
});

test("gives the shown page one way to speak, and leaves its new windows to the shell", async () => {
  await view.load("https://sign.test/");
  const message = next("hostMessage");
  void view.send({ text: "</script> 中" });
  expect(await message).toBe('{"text":"</script> 中"}');
  const asked = next("newWindow");
  // No user act stands behind these requests, so the view drops them. The call to open comes
  // first: had it been passed on, the listener would have caught /unasked instead of the link's
  // address.
  await view.run("open('/unasked'), document.querySelector('a').click()");
  await clickLink();
  expect(await asked).toBe("https://sign.test/new");
  expect(await view.run("[typeof desktop, typeof toView, typeof toShell]")).toEqual(["undefined", "undefined", "undefined"]);
  // The frame's sandbox grants no top navigation, so the holder stays in place. The refusal may
  // come back as an error.
  await view.run("void (top.location = 'https://sign.test/')").catch(() => {});
  expect(await holder.run("location.origin")).toBe(ownOrigin);
});

test("runs a start script ahead of the page, below its address alone, and tells which page speaks", async () => {
  const source = 'globalThis.started = true; sendToHost("started " + location.pathname + typeof document.body);';
  const heard: unknown[] = [];
  const undo = view.on("hostMessage", (...message) => heard.push(message));
  await view.load("https://sign.test/docs/1", { startScript: { source, below: "https://sign.test/docs/" } });
  await view.run(`new Promise((resolve) => {
    const frame = Object.assign(document.createElement("iframe"), { src: "/docs/inner", onload: () => resolve() });
    document.body.append(frame);
  })`);
  // The view's page sits directly below the top page, so parent === top holds and the start script
  // runs. For the frame inside it, parent is the view's page, and started stays undefined, which
  // JSON turns into null within an array.
  expect(await view.run("[globalThis.started, frames[0].started]")).toEqual([true, null]);
  // A nested frame's scripts run in a context that the view hasn't noted as its own document's, so
  // a call from there must leave nothing in heard.
  await view.run("void frames[0].eval('globalThis.sendToHost?.(1)')");
  // The script for /docs/ is still among the options and is placed again, but its address check
  // fails here.
  await view.load("https://sign.test/elsewhere");
  expect(await view.run("typeof started")).toBe("undefined");
  // Replaces the earlier script, and stays in force for the sign.test pages of the tests below.
  await view.load("https://sign.test/docs/2", { startScript: { source: "sendToHost('later')", below: "https://sign.test/" } });
  undo();
  expect(heard).toEqual([
    ["started /docs/1object", "https://sign.test"],
    ["later", "https://sign.test"],
  ]);
});

test("takes links to the outermost page for links to its own, and hands on the program's keys", async () => {
  await view.load("https://sign.test/");
  await view.run("void Object.assign(document.querySelector('a'), { target: '_top', href: '/next' })");
  const navigated = next("navigated");
  await clickLink();
  expect(await navigated).toBe("https://sign.test/next");
  expect(await holder.run("location.origin")).toBe(ownOrigin);
  const press = async (): Promise<string | undefined> => {
    await holder.send("Input.dispatchKeyEvent", { type: "rawKeyDown", key: "F5", windowsVirtualKeyCode: 116 });
    return pressed[0];
  };
  await expect.poll(press).toBe("F5"); // the page has to be there
});

// The last column is the most that may be heard. Three messages of 20 million characters make 60
// million and stay within the view's 64 million; the fourth makes 80 million and ends the page.
// The other rows run into the limit of 10,000 messages, where console lines count too.
test.each([
  ["large messages", "for (let times = 0; times < 4; times++) sendToHost('x'.repeat(20_000_000))", 3],
  ["small messages without end", "while (true) sendToHost('x')", 10_000],
  ["lines without end", "setInterval(() => { for (let times = 0; times < 2_000; times++) console.log('x') })", 10_000],
])("ends a page that says more than the program can bear, and shows the next one: %s", async (_what, script, most) => {
  // With the clock at rest the ten-second span never runs out, so the counts aren't reset during
  // the flood.
  vi.spyOn(performance, "now").mockReturnValue(0); // a slow machine takes longer than is counted together
  onTestFinished(() => void vi.restoreAllMocks());
  await view.load("https://sign.test/");
  let heard = 0;
  const undos = [view.on("hostMessage", () => heard++), view.on("console", () => heard++)];
  const ended = next("crashed");
  // The timer lets this call be answered before the flood begins; an endless loop run directly
  // would never answer.
  await view.run(`void setTimeout(() => { ${script} })`);
  await ended;
  for (const undo of undos) undo();
  expect(heard).toBeGreaterThan(0);
  expect(heard).toBeLessThanOrEqual(most);
  await view.load("https://sign.test/next");
  const message = next("hostMessage");
  await view.run("sendToHost('here')");
  expect(await message).toBe("here");
});

test("tells each time that its page has crashed, and shows it again", async () => {
  for (const time of [1, 2]) {
    await view.load("https://sign.test/");
    const crashed = next("crashed");
    (Reflect.get(view, "frame") as Target).send("Page.crash").catch(() => {}); // it never answers
    await crashed;
    await view.load(`https://sign.test/again${time}`, { userAgent: "Scan/2" });
    expect(await view.run("location.pathname + navigator.userAgent")).toBe(`/again${time}Scan/2`);
  }
});

test("shows several pages side by side", async () => {
  await Promise.all([view.load("https://sign.test/left"), beside.load("https://sign.test/right")]);
  expect(await Promise.all([view, beside].map((one) => one.run("location.pathname")))).toEqual(["/left", "/right"]);
});

test("shows a document's page from the disk, whose scripts reach nobody but the view", async () => {
  await mkdir(join(folder, "documents"), { recursive: true });
  // The array arrives as one string joined with commas. A document with an opaque origin gives the
  // word null as its origin, and both fetches have to fail.
  const script = `Promise.all(["/holder.html", "https://sign.test/"].map((url) => fetch(url).then(() => "read", () => "refused")))
    .then((answers) => sendToHost([self.origin, ...answers]))`;
  await writeFile(join(folder, "documents/预览 1.html"), `<p>第一章</p><script>${script}</script>`);
  sessions.showFiles(() => ({ media: [], documents: [join(folder, "documents")] }));
  const message = next("hostMessage");
  await view.load(`${ownOrigin}/_local${encodeURI(join(folder, "documents/预览 1.html"))}`);
  expect(await message).toBe("null,refused,refused");
  expect(await view.run("document.body.innerText")).toContain("第一章");
});

test("tells when nothing can be shown, and whether a click has led there", async () => {
  await view.load("https://sign.test/");
  // An empty target keeps the link in the view's own frame. The test network was started for
  // sign.test alone, so other.test can't be reached.
  await view.run("void Object.assign(document.querySelector('a'), { target: '', href: 'https://other.test/' })");
  const failed = next("failLoad");
  await clickLink();
  expect(await failed).toContain("https://other.test/");
  // The click left one act behind: the first call uses it up, and the second finds none.
  expect([await view.takeAct(), await view.takeAct()]).toEqual([true, false]);
});
