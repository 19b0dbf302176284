import type { DocSession } from "@/common/contract/documentServices";
import type { DocCookies } from "@/common/contract/documentWindows";

/** By these the documents service knows the member: of the pages that the shell opens, and of the local service's requests. */
export const docCookiesOf = (session: DocSession, { nimbra_skey }: { readonly nimbra_skey: string }): DocCookies => ({
  docskey: session.old_skey,
  docsid: session.old_sid,
  docsuin: session.scrivo_vid,
  scrivo_skey: nimbra_skey,
  scrivo_sid: session.scrivo_sid,
  scrivo_vid: session.scrivo_vid,
  scrivo_corpid: session.scrivo_corpid,
});
