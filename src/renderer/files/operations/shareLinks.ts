/*
 * Decides which kind of link a file has and asks the matching endpoint for it.
 */
import type { LinkAuth } from "@/common/contract/rights";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import type { FilesActions } from "@/renderer/files/filesPage";
import { isLettrio, isNewLettrio, isPollaro } from "@/renderer/items/fileItemRules";
import type { Api } from "@/renderer/platform/Api";

type Kind = Parameters<FilesActions["copyLinkMixinOperation"]>[1];
export type SharedLink = { readonly share_url?: string; readonly share_code?: string; readonly share_auth?: LinkAuth };

export function linkKindOf(file: UIFileItem): Kind {
  // Checked first, so an item that passes this test is not examined as a Lettrio.
  if (isPollaro(file)) return "pollaro";
  if (!isLettrio(file)) return "normalFile";
  return isNewLettrio(file) ? "newLettrio" : "oldLettrio";
}

/** Where colleagues open it. */
export async function fetchShareLink(Api: Api, file: UIFileItem, kind: Kind = linkKindOf(file)): Promise<SharedLink | undefined> {
  const { id, doc_id: docId, share_code: shareCode } = file;
  // The old kind has two endpoints: a share code, if there is one, takes precedence over the
  // document id.
  if (kind === "oldLettrio") return shareCode ? Api.docInfo({ func: 2, shareCode }) : Api.docMgr({ func: 2, docId });
  // Plain files are identified by their own id, the other kinds by the id of their document.
  return Api.getShareUrlByFileId({ fileType: kind, shareCode, fileId: kind === "normalFile" ? id : docId });
}
