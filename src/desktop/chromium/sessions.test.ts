/*
 * Drives whole sessions with a headless Chromium against a local server that answers as
 * drive.test, and checks what pages, service workers and the shell itself may send, read and save.
 * Pages are opened with `open` and then run small scripts whose results the tests compare. The
 * server, the folder and the `sessions` object are shared, so cookies and names set in a partition
 * remain for later tests, and the tests undo the settings that would disturb others. Faults
 * reported along the way are gathered and judged after the last test.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import type { BrowserProcess } from "@/desktop/chromium/browserProcess";
import type { Target } from "@/desktop/chromium/devTools";
import { listenOnLoopback } from "@/desktop/loopbackServer";
import { navigationTo } from "@/desktop/chromium/ownPages";
import { ownOrigin } from "@/common/ownOrigin";
import { ChromiumSessions } from "@/desktop/chromium/sessions";
import { proxyLogin, TestNetwork } from "../../../standins/testNetwork";
import type { DownloadState } from "@/desktop/types";

let network: TestNetwork;
let folder: string;
let sessions: ChromiumSessions;
/**
 * Filled through `reportFault` by each instance that `start` makes. An error outside any awaited
 * call thus still fails the run in `afterAll`.
 */
const faults: unknown[] = [];
/** What has reached the server. */
const asked: string[] = [];

/**
 * `skipWaiting` and `clients.claim` let the worker take charge of a page already open, without a
 * reload. It answers just the addresses that end in "/through", and does so with its own fetch of
 * "/headers", which shows the headers of a worker's request. All else takes its usual way.
 */
const serviceWorker = `
  oninstall = () => skipWaiting();
  onactivate = (event) => event.waitUntil(clients.claim());
  onfetch = (event) => { if (event.request.url.endsWith("/through")) event.respondWith(fetch("/headers")); };`;

beforeAll(async () => {
  network = await TestNetwork.start(["drive.test"], async (request, response) => {
    const { headers, url = "" } = request;
    // Answered before the address is noted, so the worker's script does not show up in `asked`.
    if (url === "/worker.js") return void response.writeHead(200, { "content-type": "text/javascript" }).end(serviceWorker);
    asked.push(url);
    // Leaves `evil` behind as a global wherever it runs, which a test can look for afterwards.
    if (url === "/evil.js")
      return void response.writeHead(200, { "content-type": "text/javascript" }).end("self.evil = 1; self.postMessage?.(1, '*')");
    // Points back into our own origin, where paths under "/~/drive.test/" are passed on to the
    // server with the member's cookies.
    if (url === "/lead-back") return void response.writeHead(302, { location: `${ownOrigin}/~/drive.test/delete` }).end();
    if (url === "/headers") return void response.end(JSON.stringify(headers));
    if (url === "/moved") return void response.writeHead(302, { location: "/picture" }).end();
    if (url === "/picture") return void response.writeHead(200, { "content-type": "image/png" }).end("picture");
    // Promises a million bytes, sends four and cuts the connection 50 ms later, so the receiver
    // has seen the headers and knows that the body is incomplete.
    if (url === "/cut") {
      response.writeHead(200, { "content-type": "application/zip", "content-length": 1_000_000 }).write("half");
      return void setTimeout(() => response.destroy(), 50);
    }
    // Node writes header values as latin1, one byte for each character. Read as latin1 here, the
    // UTF-8 bytes of the name reach the browser unchanged.
    const name = Buffer.from("报告 1.zip").toString("latin1");
    if (url === "/file")
      return void response.writeHead(200, { "content-disposition": `attachment; filename="${name}"` }).end("file");
    response.writeHead(200, { "content-type": "text/html" });
    // The answer to all other addresses repeats method, path, cookies and body, so a page can tell
    // what the server received.
    return void response.end(`${request.method} ${url} ${headers.cookie ?? "no cookie"} ${await text(request)}`);
  });
  folder = await mkdtemp(join(tmpdir(), "nb-sessions-"));
  await mkdir(join(folder, "pages/pages/main"), { recursive: true });
  await mkdir(join(folder, "pictures"));
  await writeFile(join(folder, "pages/pages/main/main.html"), "<!doctype html><title>main</title>");
  await writeFile(join(folder, "pictures/dot.svg"), '<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"/>');
  await writeFile(join(folder, "ca.pem"), network.certificate.authority);
  sessions = start();
});

afterAll(async () => {
  // The browsers end first, since their profiles lie in the folder that is deleted below.
  await sessions.close();
  network.cleanup.run();
  await rm(folder, { recursive: true });
  expect(faults.map(String).filter((fault) => fault !== "Error: aborted")).toEqual([]); // of the download that is cut
});

/**
 * Also called by the restart test. The profiles folder stays the same, so a new instance finds
 * what the one before it left on disk.
 */
function start(): ChromiumSessions {
  const made = new ChromiumSessions({
    profilesFolder: join(folder, "profiles"),
    pagesFolder: join(folder, "pages"),
    headless: true,
    display: undefined,
    program: "chromium",
    windowClass: "nimbra-test",
    debugPages: false,
    resolveHost: network.resolveHost,
    startProcess: (begin) => begin(() => {}),
    // Plays a user who accepts the suggested name; the last test relies on it.
    askSavePath: async (name) => join(folder, name),
    reportFault: (error) => faults.push(error),
  });
  made.trustCompany({ base: "https://drive.test", caFile: join(folder, "ca.pem") });
  made.showFiles(() => ({ media: [join(folder, "pictures")], documents: [] }));
  // Opens the way that the tests take by "/~/drive.test/" on our own origin.
  made.forwardTo(["https://drive.test"]);
  return made;
}

/**
 * Opens a window from the anchor page and leads it to the address. Resolves when the page has
 * loaded.
 */
async function open(partition: string, url: string): Promise<Target> {
  const process: BrowserProcess = await sessions.process(partition);
  const opened = new Promise<Target>((resolve) => {
    // Listens before the window is opened, so the page cannot be missed, and stops at the first
    // one, so later pages do not count.
    const undo = process.onPage((page) => {
      undo();
      resolve(page);
    });
  });
  // The user gesture keeps the browser from taking the window for an unwanted popup.
  await process.anchor.run("void window.open('about:blank', '_blank', 'popup,noopener')", { userGesture: true });
  const page = await opened;
  await page.send("Page.navigate", navigationTo(url));
  // The load event may already be over by now, and waiting for it alone would then hang.
  await page.run("document.readyState === 'complete' || new Promise((resolve) => (onload = () => resolve()))");
  return page;
}

/**
 * `JSON.stringify` makes literals that are valid in the page's script. A failed fetch resolves to
 * its error as text, so tests look for "Failed to fetch" in the result instead of a rejection.
 */
const fetchText = (page: Target, url: string, options: object = {}): Promise<string> =>
  page.run(`fetch(${JSON.stringify(url)}, ${JSON.stringify(options)}).then((answer) => answer.text(), String)`);

/** A page that a service worker of its own serves as well. */
async function openDocument(partition: string): Promise<Target> {
  const page = await open(partition, "https://drive.test/document"); // at once: the relay holds it back until the login is done
  // Waits until the worker controls the page. It may do so already, and then no "controllerchange"
  // would come.
  await page.run(`navigator.serviceWorker.register("/worker.js").then(() =>
    new Promise((resolve) => navigator.serviceWorker.controller ? resolve() : (navigator.serviceWorker.oncontrollerchange = () => resolve())))`);
  // The page hears of its worker before the browser leads its requests that way: what is switched just then would be forgotten.
  await fetchText(page, "/through");
  return page;
}

test("names the browser and changes headers for pages, their service workers and the shell's own requests", async () => {
  const docs = sessions.named("docs");
  await docs.setUserAgent("Nimbra/3");
  // The change is undone when the test ends, as later tests use the same partition. The name
  // "Nimbra/3" stays.
  onTestFinished(
    docs.onRequestHeaders(["drive.test"], (_url, headers) => ({ ...headers, "user-agent": `${headers["user-agent"]} halyx` })),
  );
  const page = await openDocument("docs");
  // Three senders must agree: the page, its service worker and the shell. "Nimbra/3" comes from
  // the name and " halyx" from the header change.
  const answers = [await fetchText(page, "/headers"), await fetchText(page, "/through")];
  const own = await docs.request({ url: "https://drive.test/headers" });
  for (const answer of [...answers, await text(Readable.from(own.body))])
    expect(JSON.parse(answer)).toMatchObject({ "user-agent": "Nimbra/3 halyx" });
  // The header change touches only what is sent; scripts in the page still read the plain name.
  expect(await page.run("navigator.userAgent")).toBe("Nimbra/3");
});

test("answers requests in the place of the network while it is switched on", async () => {
  const docs = sessions.named("docs");
  const page = await openDocument("docs");
  // Shows the three possible outcomes: undefined makes the request fail, "pass" leaves it to the
  // network, and an object is the answer itself.
  await docs.answerRequests(async ({ url, method, uploadData = [] }) => {
    if (url.endsWith("/gone")) return undefined;
    if (!url.endsWith("/headers")) return "pass";
    const data = `${method} ${Buffer.concat(uploadData).toString()}`;
    // The data is plain text although the header speaks of gzip, and the page must still be able
    // to read it. The two cookies must be stored one by one; they come back below as "a=1; b=2".
    return { statusCode: 200, headers: { "content-encoding": "gzip", "set-cookie": ["a=1", "b=2"] }, data };
  });
  // The browser tells a page of it a moment after its answer to us.
  await expect.poll(() => fetchText(page, "/headers", { method: "POST", body: "报告" })).toBe("POST 报告");
  // The worker's own fetch of "/headers" is answered as well: method GET and an empty body give
  // "GET ".
  expect(await fetchText(page, "/through")).toBe("GET ");
  expect(await fetchText(page, "/gone")).toContain("Failed to fetch");
  expect(await fetchText(page, "/other")).toContain("GET /other a=1; b=2");
  // In the pattern "*" fits any run of characters, while "?" stands for itself. "/other?1" fits,
  // "/other/1" lacks the question mark, and "/headers" is answered by the server again.
  await docs.answerRequests(async () => ({ statusCode: 200, headers: {}, data: "ours" }), ["https://drive.test/oth*r?*"]);
  await expect
    .poll(() => Promise.all(["/other?1", "/other/1", "/headers"].map((path) => fetchText(page, path))))
    .toEqual(["ours", expect.stringContaining("GET /other/1"), expect.stringContaining("user-agent")]);
  // Null switches the answering off, and the requests reach the server again.
  await docs.answerRequests(null);
  await expect.poll(() => fetchText(page, "/through")).toContain("user-agent");
});

test("opens the company's server and our own pages to those alone who may", async () => {
  const own = await open("default", `${ownOrigin}/main.html`);
  // `httpOnly` hides the cookie from scripts, yet the next line expects it at the server: the page
  // can use the login without reading it.
  await sessions.default.cookies.set({ url: "https://drive.test", name: "sid", value: "s1", httpOnly: true });
  expect(await fetchText(own, "/~/drive.test/post", { method: "POST", body: "x" })).toBe("POST /post sid=s1 x");
  const outside = await open("default", "https://drive.test/");
  // Resolves with the name of the event, so a refused picture gives "error" as a value and both
  // pages can be compared in one line.
  const picture = `new Promise((resolve) => {
    const image = new Image();
    image.onload = image.onerror = ({ type }) => resolve(type);
    image.src = "${ownOrigin}/_local${join(folder, "pictures/dot.svg")}";
  })`;
  // Both pages live in the same partition, so the difference comes from their origins alone.
  expect([await own.run(picture), await outside.run(picture)]).toEqual(["load", "error"]);
  expect(await fetchText(outside, "https://other.test/")).toContain("Failed to fetch");
});

test("runs nothing in our pages that comes from a server", async () => {
  const own = await open("default", `${ownOrigin}/main.html`);
  // Tells how a script or worker ends: "load" or "message" when it ran, "error" when it was
  // refused. An element starts loading only once it is in the document; a `Worker` starts by
  // itself.
  const ends = (code: string): Promise<string> =>
    own.run(`new Promise((resolve) => {
      const begun = ${code};
      begun.onload = begun.onmessage = begun.onerror = ({ type }) => resolve(type);
      if (begun instanceof Element) document.head.append(begun);
    })`);
  const script = "/~/drive.test/evil.js";
  expect(await ends(`Object.assign(document.createElement("script"), { src: "${script}" })`)).toBe("error");
  expect(await ends(`new Worker("${script}")`)).toBe("error");
  expect(await own.run(`navigator.serviceWorker.register("${script}").then(() => "runs", () => "refused")`)).toBe("refused");
  // The events alone would not prove it, so the page is also searched for the mark that the script
  // leaves.
  expect(await own.run("typeof evil")).toBe("undefined");
});

test("lets no picture of a stranger's ask a server in the member's name", async () => {
  const own = await open("default", `${ownOrigin}/main.html`);
  // Earlier tests have filled the list.
  asked.length = 0;
  await own.run(
    `new Promise((resolve) => (Object.assign(new Image(), { src: "https://drive.test/lead-back" }).onerror = resolve))`,
  );
  // Had the browser followed the redirect through our origin, "/delete" would stand here too.
  expect(asked).toEqual(["/lead-back"]);
});

test("lets no page of others see or hear the user, or read what they have copied", async () => {
  const names = ["geolocation", "camera", "microphone", "notifications", "clipboard-read"];
  // Reads the states without asking the user for anything.
  const read = `Promise.all(${JSON.stringify(names)}.map(async (name) => (await navigator.permissions.query({ name })).state))`;
  const [own, outside] = [await open("default", `${ownOrigin}/main.html`), await open("docs", "https://drive.test/")];
  expect(await outside.run(read)).toEqual(names.map(() => "denied"));
  // Our own pages are granted notifications and nothing else on this list.
  expect(await own.run(read)).toEqual(names.map((name) => (name === "notifications" ? "granted" : "denied")));
});

// Cookies are not bound to a port, so a browser would send those of our host to any server on the
// same machine. The test puts a server there and expects that no request arrives at all.
test("gives what opens our pages to no other program of this machine", async () => {
  const heard: string[] = [];
  const stranger = createServer(({ headers }, response) => {
    heard.push(`${headers.host} ${headers.cookie}`);
    response.end();
  });
  const port = await listenOnLoopback(stranger);
  const own = await open("default", `${ownOrigin}/main.html`);
  const { hostname } = new URL(ownOrigin);
  // A name below ours is tried as well, since cookies set for a whole domain would go there too.
  for (const host of [hostname, `a.${hostname}`])
    await own.run(`new Promise((resolve) => {
      const face = new Image();
      face.onload = face.onerror = () => resolve();
      face.src = "http://${host}:${port}/face.png";
    })`);
  stranger.close();
  expect(heard).toEqual([]);
});

test("fails a request when the company's proxy refuses the login, and recovers with the next setting", async () => {
  const page = await open("default", "http://drive.test/");
  // Registered before the proxy is set, so the shared default session goes back to the direct way
  // even when an expectation fails.
  onTestFinished(() => sessions.default.setProxy({ rules: "", bypass: "" }));
  await sessions.default.setProxy({ rules: await network.startHttpProxy(), bypass: "" });
  // No login has been offered yet, so the proxy turns the request away.
  expect(await fetchText(page, "/refused")).toContain("Failed to fetch");
  // The login is asked for at each connection, so it counts without setting the proxy again.
  onTestFinished(sessions.default.onProxyLogin(async () => proxyLogin));
  expect(await fetchText(page, "/allowed")).toContain("GET /allowed");
  await sessions.default.setProxy({ rules: "", bypass: "" });
  expect(await fetchText(page, "/direct")).toContain("GET /direct");
});

test("keeps lasting cookies over a restart, and no others; tells of watched ones that a page writes", async () => {
  const { cookies } = sessions.named("cookies");
  const url = "https://drive.test/";
  // The expiry date makes this cookie last; the next one has none and ends with the browser.
  await cookies.set({ url, name: "lasting", value: "1", domain: ".drive.test", expiresMs: Date.now() + 60_000 });
  await cookies.set({ url, name: "passing", value: "1" });
  // A semicolon separates cookies, so this value could not be sent back whole.
  await expect(cookies.set({ url, name: "broken", value: "1;2" })).rejects.toThrow();
  await sessions.close();
  await expect(cookies.get({ url })).rejects.toThrow("closed"); // and starts no browser again
  // Replaces the shared instance, so that later tests and `afterAll` work with the running one.
  sessions = start();
  const again = sessions.named("cookies").cookies;
  expect((await again.get({ url })).map(({ name }) => name)).toEqual(["lasting"]);
  // Set up before the page opens, and for the name "tag" only, so other cookies do not resolve it.
  const changed = new Promise((resolve) => again.onChanged(({ name, value }) => resolve(`${name}=${value}`), ["tag"]));
  const page = await open("cookies", url);
  await page.run("document.cookie = 'tag=2'");
  expect(await changed).toBe("tag=2");
});

/**
 * `isOwn` tells who begins: the shell through `session.download`, or a page that opens a window.
 * Rows without `content` expect that no file is there at the end.
 */
const downloads = [
  { name: "a file that a page offers", path: "/file", isOwn: false, state: "completed", content: "file" },
  { name: "a moved picture that the shell asks for", path: "/moved", isOwn: true, state: "completed", content: "picture" },
  { name: "a file that the shell asks for", path: "/file", isOwn: true, state: "completed", content: "file" },
  { name: "a page's connection that is cut", path: "/cut", isOwn: false, state: "interrupted" },
  { name: "the shell's connection that is cut", path: "/cut", isOwn: true, state: "interrupted" },
];
test.each(downloads)("downloads $name", async ({ path, isOwn, state, content }) => {
  const url = `https://drive.test${path}`;
  const session = sessions.named("docs");
  const file = join(folder, "已下载.zip");
  const ended = new Promise<DownloadState>((resolve) => {
    // Removed at the first download, as the rows share one session and an old handler would also
    // take the downloads of the next row.
    const undo = session.onDownload((download) => {
      undo();
      // The address is the one asked for, even where the server redirects: "/moved" keeps its own,
      // though the content comes from "/picture".
      expect(download.url).toBe(url);
      download.setSavePath(file);
      download.on("done", resolve);
    });
  });
  if (isOwn) session.download(url);
  else await (await sessions.process("docs")).anchor.run(`void window.open("${url}", "_blank", "popup")`, { userGesture: true });
  expect(await ended).toBe(state);
  // A missing file reads as undefined, which equals the absent `content` of the cut rows: half a
  // file must not be left behind.
  expect(await readFile(file, "utf8").catch(() => undefined)).toBe(content);
  await rm(file, { force: true });
});

test("asks where to save a file under the server's name when the shell has set no path", async () => {
  const session = sessions.named("docs");
  // No path is set here, so `askSavePath` is asked and puts the file into the folder under the
  // name it is given.
  const ended = new Promise<DownloadState>((resolve) => session.onDownload((download) => download.on("done", resolve)));
  session.download("https://drive.test/file");
  expect(await ended).toBe("completed");
  // Finding the file by this name also proves that the raw bytes in the server's header were read
  // as UTF-8.
  expect(await readFile(join(folder, "报告 1.zip"), "utf8")).toBe("file");
});
