/*
 * Asks the server for share links, their rights, download records and the documents behind share
 * codes. The methods choose a function number and the fields for it, and one shared request adds
 * the identity of the signed-in member. Nothing is kept between calls, and a failed request
 * rejects to the caller.
 */
import type { ServiceOf } from "@/common/contract/calls";
import type { LinkAuth } from "@/common/contract/rights";
import type { SharedKind, SharedThing, ShareUrl } from "@/common/contract/shareManager";
import { Vorlix_ShareFunc as Func } from "@/common/wire/fileServices";
import { disk, Vorlix_ShareReq, type Vorlix_ShareRsp } from "@/node/model/logic_model/disk";
import type { SignIn } from "@/node/service/login/SignIn";

/** Links to files and online documents. */
export class ShareManager implements ServiceOf<"ShareManager"> {
  constructor(private readonly signIn: SignIn) {}

  async getDocInfoByShareCode(shareCode: string) {
    const { doc_url, doc_id, doc_title } = await this.ask(Func.kGetDocInfo, { share_code: shareCode });
    return { doc_url, doc_id, doc_title };
  }

  async add2Drive(shareCode: string, docId: string, spaceId: string, fatherId: string): Promise<void> {
    await this.ask(Func.kAddToDrive, { share_code: shareCode, doc_id: docId, space_id: spaceId, father_id: fatherId });
  }

  async changeAuth(fileId: string, auth: number): Promise<LinkAuth> {
    // An answer without rights becomes an empty object, so the caller doesn't get undefined.
    return ((await this.ask(Func.kChangeLinkAuth, { file_id: fileId, auth })).share_auth ?? {}) as LinkAuth;
  }

  async getDownloadRecordList(fileId: string) {
    const { down_list } = await this.ask(Func.kGetDownloadRecord, { file_id: fileId });
    return { down_list };
  }

  getShareCodeAndUrl({ fileId, fileType, shareCode }: SharedThing): Promise<ShareUrl> {
    return this.getShareUrlByFileId(fileId, fileType, shareCode);
  }

  async getShareUrlByFileId(fileId: string, fileType: SharedKind, shareCode = ""): Promise<ShareUrl> {
    // File and document ids travel in different fields: a "normalFile" f1 is sent as file_ids
    // ["f1"], any other kind as doc_ids.
    const ids = fileType === "normalFile" ? { file_ids: [fileId] } : { doc_ids: [fileId] };
    const [link] = (await this.ask(Func.kGetShareUrls, { ...ids, share_code: shareCode })).share_urls;
    // An empty list would otherwise pass undefined on as a link.
    if (!link) throw new Error(`no link to ${fileType} ${fileId}`);
    return link as ShareUrl;
  }

  async getShareUrlsByFileIds(fileIds: readonly string[]) {
    // Unlike the single request, this one returns an empty list as it is.
    const { share_urls } = await this.ask(Func.kGetShareUrls, { file_ids: fileIds });
    return { share_urls: share_urls as readonly ShareUrl[] };
  }

  private ask(func: number, fields: Partial<Vorlix_ShareReq>): Promise<Vorlix_ShareRsp> {
    const { rest, identity } = this.signIn;
    // The fields come last, so they win over an identity field of the same name.
    return disk.share(rest, new Vorlix_ShareReq({ func, ...identity, ...fields }));
  }
}
