import type { Platform } from "@/renderer/platform/platform";
import { documentKindOf, isOfFirstGeneration } from "@/common/wire/documents";

/** The document in a window, as its address names it. */
export type OpenDocument = {
  readonly id: string;
  /** The right of whoever has the link, when it was opened by one. */
  readonly shareCode: string;
  readonly name: string;
  /** As its page says, once it is ready. */
  readonly authorVid: string;
};

/** How a document is shared. Each generation of them asks another service; an empty answer gives nothing. */
type DocHandler = {
  /** What the member may do with it, in the form that its page knows. */
  readonly getAuthCode: () => Promise<unknown>;
  readonly getShareCode: () => Promise<string | undefined>;
  readonly getShareLink: () => Promise<string | undefined>;
};

export const isScrivoDoc = (docId: string): boolean => ["word", "excel"].includes(documentKindOf(docId) ?? "");

/** Forms have none of this kind. */
export const hasRights = (docId: string): boolean => isScrivoDoc(docId) || isOfFirstGeneration(docId);

export function getDocHandler({ id, shareCode }: OpenDocument, { Api, invoke }: Pick<Platform, "Api" | "invoke">): DocHandler {
  if (!isScrivoDoc(id))
    return {
      getAuthCode: async () => (await invoke("DocManager.docInfo", { func: 1, docId: id, shareCode: "" }))?.setting?.doc_auth,
      getShareCode: async () => (await Api.docMgr({ func: 2, docId: id }))?.share_code,
      getShareLink: async () => (await Api.docMgr({ func: 2, docId: id }))?.share_url,
    };
  const of = { fileId: id, fileType: "newLettrio" } as const;
  return {
    getAuthCode: async () => {
      const nothing = { can_modify_share_auth: false, can_get_share_url: false, from_external_corp: false };
      const auth = (await invoke("FileAuthManager.getFileAuth", { id, isNormalFile: false }).catch(() => nothing)) ?? nothing; // logged by the client
      return {
        ...auth,
        canModifyAuth: auth.can_modify_share_auth,
        canShare: auth.can_get_share_url,
        isFromExternalCorp: auth.from_external_corp,
      };
    },
    getShareCode: async () => (await Api.getShareCodeByFileId(of))?.share_code,
    getShareLink: async () => (await Api.getShareUrlByFileId({ ...of, shareCode }))?.share_url,
  };
}
