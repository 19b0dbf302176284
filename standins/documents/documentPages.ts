/*
 * Answers what browsers and document pages request below the path of the documents service. Names
 * known to `findRequest`, and the pictures of `scrivo/getres`, need a session and run in the world
 * of the signed-in member. Other names are tried as pages, which need no session and are served
 * for GET only. A `Refusal` becomes a JSON reply with its code, while undefined tells the caller
 * that nothing here fits the address.
 */
import { readFile } from "node:fs/promises";
import { entryFile } from "@/common/entryFile";
import { completePageMark, documentKindOf, documentsPath, readDocumentAddress } from "@/common/wire/documents";
import { outOfSession } from "@/common/wire/session";
import { Refusal } from "../company/company";
import { escapeMarkup, type Page } from "../drive/pages";
import type { Cookies } from "../drive/readCookies";
import { documentUrlOf } from "../drive/records";
import { colours } from "../drive/thumbnails";
import { written, type Language } from "../languages";
import { worldOf, type World } from "../world";
import { findRequest } from "./documentRequests";
import { findDocument } from "./findDocument";

type DocumentRequest = {
  readonly method: string;
  readonly address: URL;
  readonly cookies: Cookies;
  readonly sent: string;
  readonly language: Language;
};

/**
 * Failures have the same shape as successes, with an empty `body`; `ret` tells them apart, 0 being
 * success.
 */
const json = (ret: number, msg: string, body: object = {}): Page => ({
  contentType: "application/json; charset=utf-8",
  content: JSON.stringify({ head: { ret, msg }, body }),
});

/** Everything at the documents service that is no call of the client itself; nothing at any other address. */
export async function answerDocumentPage(world: World, request: DocumentRequest): Promise<Page | undefined> {
  const { pathname, searchParams: query } = request.address;
  // The prefix is compared without regard to case, but `name` keeps the case that was sent.
  if (!pathname.toLowerCase().startsWith(`${documentsPath}/`)) return undefined;
  const name = pathname.slice(documentsPath.length + 1);
  const answer = name === "scrivo/getres" ? undefined : findRequest(name);
  if (!answer && name !== "scrivo/getres") return request.method === "GET" ? findPage(world, name, request) : undefined;

  const member = world.documentSessions.find(request.cookies);
  // The member's own world may differ from the one that was asked, so everything after this uses
  // `home`. A session whose member has no world is answered like no session.
  const home = member && worldOf(world, member.vid);
  if (!home) return json(outOfSession, "not signed in to the documents service");
  try {
    // An answer has to be ready when the call returns: its result is serialised at once, and a
    // refusal is caught only if it is thrown during the call.
    if (answer) return json(0, "", answer({ world: home, member, query, sent: request.sent, language: request.language }));
    const file = query.get("file") ?? "";
    // The file is named after the document, so "w2_17.svg" asks about "w2_17". The call is made
    // for its refusal only.
    findDocument(home.company, member, file.replace(/\.svg$/, ""));
    const isSheet = documentKindOf(file) === "excel";
    return drawPicture(isSheet ? 2 : 0, isSheet ? "表" : "文");
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    return json(error.ret, error.message);
  }
}

async function findPage(world: World, name: string, { address, language }: DocumentRequest): Promise<Page | undefined> {
  if (name.startsWith("static/")) return readStatic(name.slice("static/".length));
  if (name === "banner") return drawBanner(address.searchParams);
  const shown = readDocumentAddress(address.href);
  switch (shown?.page) {
    case "document":
    case "frame":
      return readPage("document");
    case "form":
    case "newForm":
      return readPage("form");
    case "shareLink":
      return leadOn(world, shown.code, language);
    default:
      return undefined;
  }
}

/**
 * "_" merely stands for some file beside the entry, from which the path leads to the neighbouring
 * folder. The closing slash matters: without it, names resolved against `built` would replace
 * "documents" rather than go below it.
 */
const built = new URL("../documents/", entryFile("_"));
const types: Readonly<Record<string, string>> = { js: "text/javascript", css: "text/css" };

async function readStatic(name: string): Promise<Page | undefined> {
  // Only a plain name with at least eight hex digits before its ending passes: "main.3f9a0c21.js"
  // does, "main.js" and names with a slash do not. For those `kind` stays empty and the disk is
  // not touched.
  const [, kind = ""] = /^[\w-]+\.[\da-f]{8,}\.(js|css)$/.exec(name) ?? [];
  const content = kind && (await readFile(new URL(`static/${name}`, built)).catch(() => undefined));
  if (!content) return undefined;
  // Browsers may keep the file for 365 days of 86,400 seconds, so changed content needs a new
  // name.
  return { contentType: types[kind] ?? "", content, headers: { "cache-control": "public, max-age=31536000" } };
}

/** The same text for all documents. Like other services' pages it allows itself little, and nobody to show it in a frame. */
const readPage = async (name: "document" | "form"): Promise<Page> => ({
  contentType: "text/html; charset=utf-8",
  content: (await readFile(new URL(`${name}.html`, built), "utf8")) + completePageMark,
  headers: {
    "x-frame-options": "SAMEORIGIN",
    "content-security-policy": "default-src 'self'; style-src 'self'; connect-src 'self'",
  },
});

const deleted = written("文档已被删除", "文件已被刪除", "The document was deleted");

function leadOn({ worlds }: World, code: string, language: Language): Page {
  // The code is looked up in all worlds and the first live entry wins. With none, `url` stays
  // undefined and the name falls back to the notice, so a deleted document and an unknown code
  // show the same page, without a redirect.
  const [url, name = deleted[language]] =
    worlds.flatMap((world): Array<readonly [string, string]> => {
      const entry = world.company.entryOfCode(code);
      return entry && !entry.deletion ? [[documentUrlOf(world, entry), entry.facts.name]] : [];
    })[0] ?? [];
  const title = escapeMarkup(name);
  const target = url && `<meta http-equiv="refresh" content="0;url=${escapeMarkup(url)}">`;
  return {
    contentType: "text/html; charset=utf-8",
    content: `<!doctype html><meta charset="utf-8">${target ?? ""}<title>${title}</title><h1>${title}</h1>`,
  };
}

/**
 * `text` goes into the markup as it is, so callers pass fixed characters. The remainder keeps
 * `place` within the list of colours.
 */
const drawPicture = (place: number, text: string): Page => ({
  contentType: "image/svg+xml",
  content:
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 32 32"><rect width="32" height="32" rx="6" fill="${colours[place % colours.length]}"/>` +
    `<text x="16" y="22" font-size="16" fill="#fff" text-anchor="middle">${text}</text></svg>`,
  headers: { "cache-control": "max-age=86400" },
});

const bannerTexts: Readonly<Record<string, string>> = written("用收集表收集信息", "用表單收集資訊", "Collect answers with forms");

function drawBanner(query: URLSearchParams): Page {
  if (query.get("side") !== "left") return drawPicture(1, "表");
  // An unknown or absent language leaves the banner without words instead of failing.
  const text = bannerTexts[query.get("language") ?? ""] ?? "";
  return {
    contentType: "image/svg+xml",
    content:
      `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 320 48"><text x="16" y="30" font-size="16" ` +
      `font-family="Noto Sans CJK SC, sans-serif" fill="#1c2333">${text}</text></svg>`,
  };
}
