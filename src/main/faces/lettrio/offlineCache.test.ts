/*
 * Checks which addresses have a place in the offline cache and when a page is answered from it.
 * Each test gets an empty folder and a memory session, on which the controller under test catches
 * page requests; `answers` plays the servers, and an address that it lacks fails like a missing
 * network. The usual course is to load something, wait until its file is written, then change
 * `answers` and load again, so that the result tells disk from server. The last two tests use the
 * file store directly, without requests.
 */
import { type Dirent, mkdirSync, mkdtempSync, readdirSync, rmSync, truncateSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { gzipSync } from "node:zlib";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { completePageMark } from "@/common/wire/documents";
import { MemorySession } from "@/desktop/memory/sessions";
import { cachedPathOf } from "@/main/faces/lettrio/cachedPathOf";
import { LettrioNetworkInterceptController } from "@/main/faces/lettrio/LettrioNetworkInterceptController";
import { OfflineFiles } from "@/main/faces/lettrio/OfflineFiles";
import { OfflineState } from "@/main/lib/OfflineState";

const service = "https://drive.test/cgi-bin/doc";
const script = `${service}/static/page.0a1b2c3d.js`;
const document = `${service}/scrivo/word?docid=w2_1`;

let folder: string;
let session: MemorySession;
let offlineState: OfflineState;
let files: OfflineFiles;
/** What the servers say; nothing while there is no network. */
let answers: Record<string, { body: string; headers?: Record<string, string>; statusCode?: number }>;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "nb-offline-"));
  session = new MemorySession();
  session.server = async ({ url }) => {
    const answer = answers[url];
    if (!answer) throw new Error("no network");
    const body = gzipSync(answer.body);
    // The length is that of the packed bytes, as on the wire. Pages are expected to get plain
    // text, so the body has to be unpacked on the way.
    const headers = { "content-encoding": "gzip", "content-length": String(body.length), ...answer.headers };
    return {
      statusCode: answer.statusCode ?? 200,
      headers,
      body: (async function* () {
        yield body;
      })(),
    };
  };
  files = new OfflineFiles(folder);
  offlineState = new OfflineState();
  new LettrioNetworkInterceptController({
    session,
    files,
    offlineState,
    getMember: () => "1_7",
    onTemplatesGone: () => {},
  });
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Content comes back as text; "pass" and undefined come back as they are, so a test can tell them
 * from a page.
 */
async function load(url: string) {
  const answer = await session.pageRequest({ url, method: "GET", headers: {} });
  return typeof answer === "object" ? String(answer.data) : answer;
}
const isKept = (entry: Dirent) => entry.isFile() && !entry.name.startsWith("."); // a dot marks what is still being written
const kept = () => readdirSync(folder, { recursive: true, withFileTypes: true }).filter(isKept).length;
const untilKept = (count: number) => vi.waitFor(() => expect(kept()).toBe(count));

/**
 * An undefined `want` means that the address has no place in the cache. "%2e%2e%2f" decodes to
 * "../", so decoded names are judged, and TPL_NAME works like tpl_name. With both FILE and file
 * given it is unclear which picture is meant, so neither is kept.
 */
const paths = [
  {
    name: "a picture belongs to its member",
    url: `${service}/scrivo/getres?file=a.png`,
    want: "members/1_7/drive.test/getres/a.png",
  },
  { name: "a file name leads nowhere else", url: `${service}/scrivo/getres?file=../../../x`, want: undefined },
  { name: "nor does a template's", url: `${service}/read_template?tpl_name=%2e%2e%2f%2e%2e%2fx`, want: undefined },
  { name: "one of two names is no other's picture", url: `${service}/scrivo/getres?FILE=a.png&file=b.png`, want: undefined },
  { name: "a template is its own server's", url: document, want: "template/drive.test/word_desktop.html" },
  {
    name: "the empty frame is the same page",
    url: `${service}/read_template?TPL_NAME=word_desktop`,
    want: "template/drive.test/word_desktop.html",
  },
  {
    name: "what came without encryption stays apart",
    url: document.replace("https", "http"),
    want: "template/http%3Adrive.test/word_desktop.html",
  },
  { name: "a page may want no cache", url: "https://a.test/x?nimbraCache=true&nocache=true", want: undefined },
  { name: "requests of a document are no part of its page", url: `${service}/scrivo/getcontent?docid=w2_1`, want: undefined },
];
test.each(paths)("$name", ({ url, want }) => expect(cachedPathOf(url, "1_7")).toBe(want));

test("a document's page opens without a network once it has come by, and is renewed behind", async () => {
  const policy = { "x-frame-options": "DENY", "content-security-policy": "default-src 'self'; frame-ancestors 'none'" };
  answers = {
    [document]: { body: `first${completePageMark}`, headers: policy },
    [script]: { body: "run()", headers: { "cache-control": "max-age=9" } },
  };
  expect(await load(document)).toBe(`first${completePageMark}`);
  expect(await load(script)).toBe("run()");
  await untilKept(2);
  answers = {};
  // A template's path has no docid in it, so the page that came for w2_1 also answers for w2_2.
  const other = document.replace("w2_1", "w2_2");
  const answer = await session.pageRequest({ url: other, method: "GET", headers: {} });
  // The headers that forbid framing are gone from the kept answer, while the rest of the policy
  // stays.
  expect(answer).toMatchObject({ statusCode: 200, headers: { "content-security-policy": "default-src 'self'" } });
  expect(answer).not.toHaveProperty("headers.x-frame-options");
  expect(await load(script)).toBe("run()");
  answers = { [document]: { body: `second${completePageMark}` } };
  // The disk answers at once with the old page, and the server's "second" replaces the file for
  // the next load.
  expect(await load(document)).toContain("first");
  const renewed = async () => expect(String((await files.read(cachedPathOf(document)!))?.body)).toContain("second");
  await vi.waitFor(renewed);

  offlineState.updateSwitchOn(false, true);
  expect(await load(document)).toBe("pass");
});

test("half a page, a redirection, a cookie or a damaged file is never answered from the disk", async () => {
  // With a max-age on each, it is the cookie and the status 302 that speak against keeping those
  // two.
  const maxAge = { "cache-control": "max-age=9" };
  const [cookie, moved] = [`${service}/static/cookie.js`, `${service}/static/moved.js`];
  answers = {
    [document]: { body: "half" },
    [cookie]: { body: "", headers: { ...maxAge, "set-cookie": "a=1" } },
    [moved]: { body: "", headers: maxAge, statusCode: 302 },
    [script]: { body: "run()", headers: maxAge },
  };
  expect([await load(document), await load(cookie), await load(moved), await load(script)]).toEqual([
    "half",
    "pass",
    "pass",
    "run()",
  ]);
  await untilKept(1);
  // Cut to 20 bytes the file can't be used, and since `answers` still has the script, the load
  // falls back to the server.
  truncateSync(join(folder, cachedPathOf(script)!), 20);
  expect(await load(script)).toBe("run()");
  answers = {};
  expect(await load(document)).toBeUndefined();
});

test("what the server wants cleared does not come back with an answer from before", async () => {
  // `expect` is called before an answer comes and returns the function that stores it; what was
  // expected before `remove` is dropped, even if it arrives later.
  const keep = files.expect("static/a.js");
  await files.remove();
  keep({ headers: {}, body: Buffer.from("old") });
  files.expect("static/b.js")({ headers: {}, body: Buffer.from("new") });
  await untilKept(1);
  expect(await files.read("static/a.js")).toBeUndefined();
});

test("once a day old files go, and those that a newer release has replaced", async () => {
  const put = (name: string, ageDays: number): void => {
    const path = join(folder, name);
    const time = Date.now() / 1000 - ageDays * 86_400;
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, "");
    utimesSync(path, time, time);
  };
  // Names that differ only in the hash count as releases of one file: of the two scripts the one 2
  // days old stays. The style sheet has another ending and no successor, so it stays at 3 days.
  put("static/page.0a1b2c3d.js", 3);
  put("static/page.1a1b2c3d.js", 2);
  put("static/page.2a1b2c3d.css", 3);
  put("old.png", 31);
  await files.clean();
  // The second cleaning falls within a day of the first and does nothing, so this file stays at 31
  // days though old.png went.
  put("later.png", 31);
  await files.clean();
  expect(new Set(readdirSync(folder, { recursive: true, encoding: "utf8" }))).toEqual(
    new Set([".lastLettrioCacheCleanTime", "later.png", "static", "static/page.1a1b2c3d.js", "static/page.2a1b2c3d.css"]),
  );
});
