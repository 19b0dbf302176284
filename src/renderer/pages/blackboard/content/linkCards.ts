import type { BlackboardPost, RichMessage } from "@/common/contract/boardRecords";
import { readDocumentAddress } from "@/common/wire/documents";

/** So many links of one text get a card. */
const mostCards = 4;

export type DocLinkType = "excel" | "word" | "collect" | "drive";

/** What an address of the drive server shares. `hosts` are its names. */
export function getDocLinkType(link: string, hosts: readonly string[]): DocLinkType | undefined {
  if (!URL.canParse(link)) return undefined;
  const { protocol, host, pathname, search } = new URL(link);
  if (!/^https?:$/.test(protocol) || !hosts.includes(host) || search === "") return undefined;
  if (/^(?:\/cgi-bin\/disk)?\/s$/i.test(pathname)) return "drive";
  const shown = readDocumentAddress(link);
  if (shown?.page === "form") return "collect";
  return shown?.page === "document" ? shown.kind : undefined;
}

/** A bot says by a part of an address which links it tells of by itself. */
const isHandledByBot = (link: string, parts: ReadonlyArray<{ readonly url_shared: string }>): boolean =>
  parts.some(({ url_shared: part }) => {
    const at = part ? link.indexOf(part) : -1;
    if (at <= 0) return at === 0;
    const before = link.slice(0, at);
    return /^[a-z][a-z\d+.-]*:\/\/$/i.test(before) || /..*\.$/.test(before);
  });

/** The links of a text that show as cards. */
export const cardLinksOf = (
  links: readonly string[],
  hosts: readonly string[],
  parts: ReadonlyArray<{ readonly url_shared: string }>,
): readonly string[] =>
  [...new Set(links)].filter((link) => getDocLinkType(link, hosts) && !isHandledByBot(link, parts)).slice(0, mostCards);

type AttachedDocument = { readonly url: string; readonly name: string; readonly message: RichMessage };

/** The documents that go with a post. */
export const documentsOf = (post: BlackboardPost): readonly AttachedDocument[] =>
  (post.content_json?.messages ?? []).flatMap((message) => {
    const link = message["hx_richmessage_bb.LINK_MESSAGE"];
    if (message.contenttype !== 13 || !link) return [];
    return [{ url: link.link_url, name: link["hx_richmessage_bb.NEW_GYDOC_MESSAGE"]?.title || link.title, message }];
  });
