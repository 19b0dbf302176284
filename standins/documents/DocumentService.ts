/*
 * Keeps the sign-ins to documents and answers what an editor page asks for. A call to doc/login
 * stores the member under a fresh sid. The page itself is drawn from its address alone; its
 * request for content then brings the cookies back, and `readContent` goes from them to a member,
 * to an entry that member may open, and at last to the text. Sessions live only in memory, so they
 * end with the process.
 */
import { randomBytes } from "node:crypto";
import { readDocumentAddress } from "@/common/wire/documents";
import { DriveResult } from "@/common/wire/results";
import { outOfSession } from "@/common/wire/session";
import { accessOf } from "../company/accessChanges";
import type { Member } from "../company/company";
import type { Entry } from "../company/space";
import { memberEndpoint, type Endpoints } from "../drive/endpoint";
import type { Page } from "../drive/pages";
import type { Cookies } from "../drive/readCookies";
import type { World } from "../world";
import { drawEditor } from "./editorPage";

/**
 * 24 bytes become 32 characters that need no escaping in a cookie.
 */
const secret = (): string => randomBytes(24).toString("base64url");

/** What documents hold, and who is signed in to them. A document's page never gets the drive's own session. */
export class DocumentService {
  private readonly sessions = new Map<string, Member>();
  private readonly texts = new Map<string, string>();

  signIn(member: Member): string {
    const sid = secret();
    this.sessions.set(sid, member);
    return sid;
  }

  findMember(cookies: Cookies): Member | undefined {
    // The sid alone is not enough: the vid cookie must name the same member, compared as text
    // because cookies are strings.
    const member = this.sessions.get(cookies["scrivo_sid"] ?? "");
    return member && String(member.vid) === cookies["scrivo_vid"] ? member : undefined;
  }

  textOf({ facts: { docId, name } }: Entry): string {
    return this.texts.get(docId) ?? `${name}\n这是一篇在线文档。`;
  }
}

export const documentEndpoints = ({ company, documents }: World): Endpoints => ({
  "doc/login": memberEndpoint({ corp_id: "id", vid: "id", kind: "text" }, (_fields, member) => {
    // One sign-in makes one session, so `scrivo_sid` and `old_sid` below carry the same value.
    const sid = documents.signIn(member);
    return {
      scrivo_vid: member.vid,
      scrivo_corpid: company.id,
      scrivo_sid: sid,
      scrivo_skey: secret(),
      old_sid: sid,
      old_skey: secret(),
    };
  }),
});

/** What the pages of documents get from the service. Nothing at any other address. */
export function findDocumentPage(world: World, address: URL, cookies: Cookies): Page | undefined {
  const shown = readDocumentAddress(address.href);
  // No cookies are looked at here, since the editor is given nothing but the kind of document.
  if (shown?.page === "document" || shown?.page === "frame") return drawEditor(shown.kind);
  if (address.pathname === "/cgi-bin/doc/scrivo/getcontent")
    return { contentType: "application/json; charset=utf-8", content: JSON.stringify(readContent(world, address, cookies)) };
  return undefined;
}

function readContent({ company, documents }: World, { searchParams }: URL, cookies: Cookies): object {
  const member = documents.findMember(cookies);
  if (!member) return { head: { ret: outOfSession } };
  const id = searchParams.get("docid") ?? "";
  const linked = company.entryOfCode(searchParams.get("scode") ?? "");
  // A holder the member sees comes first. The share code is the second way, and it counts only if
  // it belongs to this very docid and its link is open inside the company: a code for document A
  // sent with the docid of B finds nothing.
  const entry =
    company.holdersOf(id).find((holder) => company.sees(member, holder)) ??
    (linked?.facts.docId === id && accessOf(linked).link.enable_corp_internal ? linked : undefined);
  // A document the member may not see gets the same reply as a deleted one.
  if (!entry || entry.deletion) return { head: { ret: DriveResult.documentDeleted } };
  const text = { bytes_text: documents.textOf(entry), bytes_name: entry.facts.name, bytes_subid: "", bytes_attribs: "" };
  const content = { msg_atext: [{ ...text, bytes_apool: "" }], uint32_baseRev: 1, uint32_sheetPosLen: 0, bytes_meta: "{}" };
  return { head: { ret: 0 }, body: { sdk_rsp: content } };
}
