/*
 * Runs a real OwnPages server on a loopback port over a temporary folder and checks its answers to
 * plain HTTP requests. beforeAll writes the files, sets the listed origins and folders and the
 * blocking call, and listens last. The tests share that server and send through ask, which adds
 * what a page of the program would send, so a test names only what differs. Forwarded requests end
 * in a stub that records them in asked.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from "node:fs/promises";
import { request, type IncomingMessage } from "node:http";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { afterAll, beforeAll, expect, test } from "vitest";
import { OwnPages } from "@/desktop/chromium/ownPages";

let folder: string;
let port: number;
let pages: OwnPages;
const asked: unknown[] = [];

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "nb-own-pages-"));
  const files = [
    "pages/pages/main/main.html",
    "pages/assets/main-x1.js",
    "pictures/a #1%.png",
    "pictures/notes.txt",
    "pictures/film.mp4",
    "pictures/page.html",
    "documents/preview_1.html",
    "secret/b.png",
  ];
  // Each file holds its own relative path as text, so a body shows which file was read and which
  // bytes of it.
  for (const file of files) {
    await mkdir(dirname(join(folder, file)), { recursive: true });
    await writeFile(join(folder, file), file);
  }
  // The link lies in a listed folder but its target does not: the server resolves it before it
  // compares folders, and answers 404.
  await symlink(join(folder, "secret/b.png"), join(folder, "pictures/link.png"));
  pages = new OwnPages({
    pagesFolder: join(folder, "pages"),
    request: async ({ url, method, headers, body }) => {
      asked.push({ url, method, headers, body: body && (await text(Readable.from(body))) });
      const moved = { location: "https://drive.test/b?c", "set-cookie": ["sid=1"], "content-type": "text/html" };
      return { statusCode: 302, headers: moved, body: Readable.from([]) };
    },
    reportFault: (error) => expect.unreachable(String(error)),
  });
  pages.forwardedOrigins = new Map([
    ["drive.test", "https://drive.test"],
    ["plain.test:8080", "http://plain.test:8080"],
  ]);
  // A listed folder that does not exist must not keep files in the others from being found.
  pages.shownFolders = () => ({
    media: [join(folder, "pictures"), join(folder, "gone")],
    documents: [join(folder, "documents")],
  });
  pages.blockingCall = async (body) => `answer to ${body}`;
  port = await pages.listen();
});

afterAll(async () => {
  pages.close();
  await rm(folder, { recursive: true });
});

/** What the browser says of a request by a page of ours. */
const asReader = { "sec-fetch-site": "same-origin", "sec-fetch-dest": "empty" };

function ask(path: string, headers: Record<string, string> = {}, body?: string): Promise<IncomingMessage> {
  // The caller's headers are spread over these and win, so a case can spoil a single one. Another
  // cookie stands before the guard, since the server has to look through the whole list.
  const guard = { host: "nimbra.localhost", cookie: `a=b; ${pages.guard.name}=${pages.guard.value}`, ...asReader };
  return new Promise((resolve, reject) => {
    const asking = request({ port, path, method: body ? "POST" : "GET", headers: { ...guard, ...headers } }, resolve);
    asking.on("error", reject).end(body);
  });
}

type Case = { name: string; path: string; headers?: Record<string, string>; status: number };
/**
 * Encoded slashes survive the URL parser and become real ones only when the server decodes the
 * path: "pictures/..%2fsecret/b.png" turns into "pictures/../secret/b.png", which resolves to a
 * file outside the listed folder.
 */
const cases: Case[] = [
  { name: "a page by its plain name", path: "/main.html?sid=1", status: 200 },
  { name: "a listed picture with an odd name", path: "/_local/FOLDER/pictures/a%20%231%25.png", status: 200 },
  { name: "no cookie", path: "/main.html", headers: { cookie: "guard=" }, status: 403 },
  { name: "another name for our address", path: "/main.html", headers: { host: "127.0.0.1" }, status: 403 },
  { name: "a path out of the pages", path: "/..%2f..%2fsecret/b.png", status: 404 },
  { name: "a picture elsewhere", path: "/_local/FOLDER/secret/b.png", status: 404 },
  { name: "a path out of the listed folder", path: "/_local/FOLDER/pictures/..%2fsecret/b.png", status: 404 },
  { name: "a link out of the listed folder", path: "/_local/FOLDER/pictures/link.png", status: 404 },
  { name: "a page among the pictures", path: "/_local/FOLDER/pictures/page.html", status: 404 },
  { name: "a file that is no picture", path: "/_local/FOLDER/pictures/notes.txt", status: 404 },
  { name: "a host that is not listed", path: "/~/evil.test/", status: 403 },
  { name: "a script of a listed host", path: "/~/drive.test/a.js", headers: { "sec-fetch-dest": "script" }, status: 403 },
  {
    name: "a stranger's redirect to a listed host",
    path: "/~/drive.test/a",
    headers: { "sec-fetch-site": "cross-site" },
    status: 403,
  },
];
test.each(cases)("answers $status to $name", async ({ path, headers, status }) => {
  const answer = await ask(path.replace("FOLDER", folder.slice(1)), headers);
  answer.resume();
  expect(answer.statusCode).toBe(status);
});

/**
 * The film is 17 bytes long, numbered 0 to 16. "-3" starts at 17 - 3 = 14, "14-99" is cut to
 * 14-16, and "17-" starts behind the last byte, hence 416. An if-range that differs from the
 * file's etag makes the server ignore the range and send the whole.
 */
const ranges = [
  { name: "the beginning", range: "bytes=0-", status: 206, body: "pictures/film.mp4" },
  { name: "a part", range: "bytes=9-12", status: 206, body: "film" },
  { name: "the end", range: "bytes=-3", status: 206, body: "mp4" },
  { name: "more than there is", range: "bytes=14-99", status: 206, body: "mp4" },
  { name: "what lies behind the end", range: "bytes=17-", status: 416, body: "" },
  { name: "a part of another version", range: "bytes=9-12", version: '"1"', status: 200, body: "pictures/film.mp4" },
];
test.each(ranges)("a film is read from any place: $name", async ({ range, version, status, body }) => {
  // Without a version the if-range header is left out, and the server applies the range to the
  // file as it is.
  const headers = { range, ...(version && { "if-range": version }) };
  const answer = await ask(`/_local${folder}/pictures/film.mp4`, headers);
  expect([answer.statusCode, await text(answer)]).toEqual([status, body]);
});

test("a document's page runs its scripts as a stranger", async () => {
  const answer = await ask(`/_local${folder}/documents/preview_1.html`);
  expect(answer.headers["content-security-policy"]).toBe("sandbox allow-scripts");
});

test("keeps files with a hash in their name for good, and asks about the others each time", async () => {
  expect((await ask("/assets/main-x1.js")).headers["cache-control"]).toContain("immutable");
  const first = await ask("/main.html");
  expect(first.headers["content-security-policy"]).toContain("script-src 'self'");
  expect(first.headers["cache-control"]).toBe("no-cache");
  expect((await ask("/main.html", { "if-none-match": String(first.headers.etag) })).statusCode).toBe(304);
});

test("forwards to a listed host without the page's own headers, and leads redirects back", async () => {
  // The whole list is compared below, so what was recorded before must go.
  asked.length = 0;
  const answer = await ask("/~/drive.test/a%20b?c=d", { "content-type": "text/plain", referer: "x" }, "body");
  const headers = { "content-type": "text/plain", "content-length": "4" };
  // The path stays encoded on its way, while referer, cookie and host are left behind. Node itself
  // adds the length, 4 for "body".
  expect(asked).toEqual([{ url: "https://drive.test/a%20b?c=d", method: "POST", headers, body: "body" }]);
  expect(answer.headers).toMatchObject({ location: "/~/drive.test/b?c", "content-security-policy": "sandbox" });
  expect(answer.headers["set-cookie"]).toBeUndefined();
  // The scheme and port come from the listed origin, so this one is asked over plain http.
  await ask("/~/plain.test:8080/a");
  expect(asked.at(-1)).toMatchObject({ url: "http://plain.test:8080/a" });
});

test("hands blocking calls on", async () => {
  expect(await text(await ask("/_sync", {}, "问题"))).toBe("answer to 问题");
});
