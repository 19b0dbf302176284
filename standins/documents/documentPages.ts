import { readFile } from "node:fs/promises";
import { entryFile } from "@/common/entryFile";
import { completePageMark, documentsPath, readDocumentAddress } from "@/common/wire/documents";
import { NotifyType } from "@/common/wire/notices";
import { DriveResult } from "@/common/wire/results";
import { outOfSession } from "@/common/wire/session";
import { SpaceType, Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import { isList, Refusal, type Member } from "../company/company";
import { tell } from "../company/news";
import type { Entry } from "../company/space";
import type { Page } from "../drive/pages";
import type { Cookies } from "../drive/readCookies";
import { worldOf, type World } from "../world";
import { findDocument } from "./findDocument";
import type { Splice } from "./splices";

export type DocumentRequest = {
  readonly method: string;
  readonly address: URL;
  readonly cookies: Cookies;
  /** JSON of a POST. */
  readonly sent: string;
};

type Asked = { readonly world: World; readonly member: Member; readonly entry: Entry; readonly right: number };
type Answer = (asked: Asked, sent: string, query: URLSearchParams) => object;

const mayEdit = (right: number): boolean => right === AuthType.kEdit || right === AuthType.kManage;

/** What the pages of documents ask, below `/scrivo/`. Each names its document by `docid`. */
const answers: Readonly<Record<string, Answer>> = {
  getcontent: ({ world, member, entry, right }, _sent, query) => {
    const { docId, name, creator } = entry.facts;
    if (!query.has("isPreload")) world.files.list(member, SpaceType.spaceDocOpen, entry);
    const { text, revision } = world.company.texts.read(docId);
    const attributed = { bytes_text: text, bytes_name: name, bytes_subid: "", bytes_attribs: "", bytes_apool: "" };
    const content = {
      msg_atext: [attributed],
      uint32_baseRev: revision,
      uint32_sheetPosLen: 0,
      bytes_meta: JSON.stringify({ dataRoot: { tabheader: [{ name: "工作表1" }] } }),
    };
    return { sdk_rsp: content, may_edit: mayEdit(right), author_vid: String(creator) };
  },

  getinfo: ({ world, entry, right }) => ({
    doc_id: entry.facts.docId,
    name: entry.facts.name,
    author_vid: String(entry.facts.creator),
    author_name: world.company.nameOf(entry.facts.creator),
    may_edit: mayEdit(right),
  }),

  save: ({ world, member, entry: { facts }, right }, sent) => {
    if (!mayEdit(right)) throw new Refusal(DriveResult.notAllowed, "the member may only read");
    const { revision, id, splice } = JSON.parse(sent) as {
      readonly revision: number;
      readonly id: string;
      readonly splice: Splice;
    };
    return editDocument(world, member, facts.docId, () => world.company.texts.change(facts.docId, revision, id, splice));
  },

  savetemplate: ({ world, member, entry }) => {
    const { docId, name } = entry.facts;
    return { tpl_id: world.templates.keep(world, member, name, docId) };
  },
};

/** The others who have it in their lists hear of it. */
export function editDocument<T>({ company }: World, by: Member, docId: string, change: () => T): T {
  const changed = change();
  const others = new Set<bigint>();
  for (const holder of company.holdersOf(docId)) {
    Object.assign(holder.facts, { editor: by.vid, changedAtS: Math.floor(Date.now() / 1000) });
    holder.space.touch(holder);
    if (isList(holder.space) && holder.space.creator !== by.vid) others.add(holder.space.creator);
  }
  const reaches = ({ vid }: Member): boolean => others.has(vid);
  tell(company, { notifyType: NotifyType.documents, type: 0, by: by.vid, reaches, more: { doc_id: docId } });
  return changed;
}

const scrivoPath = `${documentsPath}/scrivo/`;
const json = (ret: number, msg: string, body: object = {}): Page => ({
  contentType: "application/json; charset=utf-8",
  content: JSON.stringify({ head: { ret, msg }, body }),
});

/** Everything at the documents service that is no call of the client itself; nothing at any other address. */
export async function answerDocumentPage(
  world: World,
  { method, address, cookies, sent }: DocumentRequest,
): Promise<Page | undefined> {
  const { pathname, searchParams, href } = address;
  const name = pathname.startsWith(scrivoPath) ? pathname.slice(scrivoPath.length) : "";
  const answer = Object.hasOwn(answers, name) ? answers[name] : undefined;
  if (answer) {
    const member = world.documentSessions.find(cookies);
    const home = member && worldOf(world, member.vid);
    if (!home) return json(outOfSession, "not signed in to the documents service");
    try {
      const asked = { world: home, member, ...findDocument(home.company, member, searchParams.get("docid") ?? "") };
      return json(0, "", answer(asked, sent, searchParams));
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      return json(error.ret, error.message);
    }
  }
  if (method !== "GET") return undefined;
  if (pathname.startsWith(staticPath)) return readStatic(pathname.slice(staticPath.length));
  const shown = readDocumentAddress(href);
  return shown?.page === "document" || shown?.page === "frame" ? readPage("document") : undefined;
}

const built = new URL("../documents/", entryFile("_"));
const staticPath = `${documentsPath}/static/`;
const types: Readonly<Record<string, string>> = { js: "text/javascript", css: "text/css" };

async function readStatic(name: string): Promise<Page | undefined> {
  const [, kind = ""] = /^[\w-]+\.[\da-f]{8,}\.(js|css)$/.exec(name) ?? [];
  const content = kind && (await readFile(new URL(`static/${name}`, built)).catch(() => undefined));
  if (!content) return undefined;
  return { contentType: types[kind] ?? "", content, headers: { "cache-control": "public, max-age=31536000" } };
}

/** The same text for all documents. Like other services' pages it allows itself little, and nobody to show it in a frame. */
const readPage = async (name: string): Promise<Page> => ({
  contentType: "text/html; charset=utf-8",
  content: (await readFile(new URL(`${name}.html`, built), "utf8")) + completePageMark,
  headers: {
    "x-frame-options": "SAMEORIGIN",
    "content-security-policy": "default-src 'self'; style-src 'self'; connect-src 'self'",
  },
});
