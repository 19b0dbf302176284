/*
 * Reads and marks the messages of a space, and looks up profiles, through the drive service.
 * Requests about a space first settle which company is meant, then send the space id as text.
 * Message lists that were fetched stay in memory, so that a later local call can answer without
 * the network.
 */
import type { CorpMember, CorpSpace, SpaceMessage } from "@/common/contract/accountServices";
import type { ServiceOf } from "@/common/contract/calls";
import { Logger } from "@/common/logsink";
import { Vorlix_GetInfoFunc } from "@/common/wire/account";
import { Vorlix_MsgListFunc, Vorlix_MsgMgrFunc } from "@/common/wire/messages";
import {
  disk,
  Vorlix_GetInfoReq,
  Vorlix_MsgListReq,
  Vorlix_MsgMgrReq,
  type Vorlix_GetInfoRsp,
  type Vorlix_MsgListRsp,
} from "@/node/model/logic_model/disk";
import type { SignIn } from "@/node/service/login/SignIn";

/** What colleagues have done in the member's spaces, and who they are. */
export class MessageManager implements ServiceOf<"MessageManager"> {
  private readonly log = new Logger("node/service/MessageManager");
  /** By space, so that it shows its messages at once on the next visit. */
  private readonly lastLists = new Map<string, readonly SpaceMessage[]>();

  constructor(private readonly signIn: SignIn) {}

  async markReadAllMsg({ corpid, spaceid }: CorpSpace): Promise<void> {
    const ids = { corp_id: this.companyOf(corpid), room_id: String(spaceid) };
    await disk.msgmgr(this.signIn.rest, new Vorlix_MsgMgrReq({ func: Vorlix_MsgMgrFunc.kMsgMarkReadAll, ...ids }));
  }

  async getRedPoint(space: CorpSpace): Promise<number> {
    return (await this.list(Vorlix_MsgListFunc.kGetMsgRedPointOnly, space)).red_point;
  }

  /**
   * With isLocal the server is not asked: the answer is the list last fetched for this space, or
   * an empty one before the first fetch.
   */
  async getMessageList(space: CorpSpace, isLocal: boolean): Promise<readonly SpaceMessage[]> {
    const spaceId = String(space.spaceid);
    // The map changes only after the reply is there, so a failed request rejects and leaves the
    // earlier list in place.
    if (!isLocal) this.lastLists.set(spaceId, (await this.list(Vorlix_MsgListFunc.kGetMsgList, space)).msg_list);
    return this.lastLists.get(spaceId) ?? [];
  }

  getUserIcon({ corpid, vid, vids }: CorpMember & { readonly vids: readonly string[] }): Promise<Vorlix_GetInfoRsp> {
    // An empty vid stands for the signed-in member, as a corpid of 0 stands for the current
    // company.
    const asker = { corpid: this.companyOf(corpid), vid: vid || this.signIn.vid };
    return disk.getinfo(this.signIn.rest, new Vorlix_GetInfoReq({ func: Vorlix_GetInfoFunc.kGetProfile, ...asker, vids }));
  }

  /**
   * Unlike the other requests here, this one does not reject: a failure is logged and answered
   * with an empty string, which callers must expect.
   */
  async getVidKey(): Promise<string> {
    const { corpId: corpid, vid } = this.signIn;
    try {
      const request = new Vorlix_GetInfoReq({ func: Vorlix_GetInfoFunc.kGetVidKey, corpid, vid });
      // The key arrives as bytes and leaves as text: the bytes 1, 2, 3 would become "AQID".
      return Buffer.from((await disk.getinfo(this.signIn.rest, request)).key).toString("base64");
    } catch (error) {
      this.log.error("getVidKey fail", error);
      return "";
    }
  }

  /** Pages send 0 for the current one. */
  private companyOf(corpid: string | number): string {
    // The number 0 and an empty string fall back to the signed-in company. The text "0" is truthy
    // and would be sent as it is.
    return corpid ? String(corpid) : this.signIn.corpId;
  }

  private list(func: number, { corpid, spaceid }: CorpSpace): Promise<Vorlix_MsgListRsp> {
    return disk.msglist(
      this.signIn.rest,
      new Vorlix_MsgListReq({ func, corp_id: this.companyOf(corpid), room_ids: String(spaceid) }),
    );
  }
}
