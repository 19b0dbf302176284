import { Call, change, lasting, making } from "@/common/contract/call";
import type { LinkAuth } from "@/common/contract/rights";

/** What a link leads to. Old kinds of online documents have links of their own. */
export type SharedKind = "normalFile" | "newLettrio" | "pollaro";

export type ShareUrl = {
  readonly file_id: string;
  readonly doc_id: string;
  readonly share_url: string;
  readonly share_code: string;
  readonly share_auth: LinkAuth;
  /** The line with which a form invites to fill it in. */
  readonly form_desc: string;
};

/** Somebody who has fetched a shared file. */
export type DownloadRecord = {
  readonly id: string;
  readonly down_avatar: string;
  readonly down_nick: string;
  readonly down_corp_id: string;
  readonly down_type: boolean;
  /** Seconds. */
  readonly down_time: number;
};

/** Files go by their id, online documents and forms by their document's. */
export type SharedThing = { readonly fileId: string; readonly fileType: SharedKind; readonly shareCode?: string };

export const ShareManager = {
  /** Fails with -9042 when the document has been deleted. */
  getDocInfoByShareCode: new Call<
    (shareCode: string) => Promise<{ readonly doc_url: string; readonly doc_id: string; readonly doc_title: string }>
  >({ secret: [0] }),
  /** Puts a shared document into a folder of the drive; fails as above. */
  add2Drive: new Call<(shareCode: string, docId: string, spaceId: string, fatherId: string) => Promise<void>>({
    ...change,
    ...making,
    secret: [0],
  }),
  /** Sets what colleagues may do who have the link. */
  changeAuth: new Call<(fileId: string, auth: number) => Promise<LinkAuth>>(change),
  getDownloadRecordList: new Call<
    (fileId: string) => Promise<{ readonly down_list: { readonly items: readonly DownloadRecord[] } }>
  >(lasting),
  getShareCodeAndUrl: new Call<(of: SharedThing) => Promise<ShareUrl>>(),
  getShareUrlByFileId: new Call<(fileId: string, fileType: SharedKind, shareCode?: string) => Promise<ShareUrl>>({
    ...lasting,
    secret: [2],
  }),
  /** In the order asked, without what the member may not share. */
  getShareUrlsByFileIds: new Call<(fileIds: readonly string[]) => Promise<{ readonly share_urls: readonly ShareUrl[] }>>(lasting),
};
