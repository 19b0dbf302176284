/*
 * Sends requests about friends to the server on behalf of the company and member whose ids it
 * reads from the StoredDirectory; it writes nothing to that directory. Listing and searching share
 * one request and turn a failure into an empty list, while both invitations let the caller see the
 * failure.
 */
import type { TreeMember } from "@/common/contract/partyManager";
import { Logger } from "@/common/logsink";
import {
  diskaddr,
  Vorlix_AddrMemberMgrReq,
  Vorlix_ListReq,
  type Vorlix_AddrMemberMgrRsp,
} from "@/node/model/logic_model/diskaddr";
import { diskmng, Vorlix_InviteReq, type Vorlix_InviteRsp } from "@/node/model/logic_model/diskmng";
import type { RestClient } from "@/node/model/logic_model/endpoint";
import type { StoredDirectory } from "@/node/service/party/StoredDirectory";

/** The member's friends, and ways to bring them in. */
export class Friends {
  private readonly log = new Logger("Friends");

  constructor(
    private readonly directory: StoredDirectory,
    private readonly rest: RestClient,
  ) {}

  getTkFriend(): Promise<TreeMember[]> {
    return this.askForFriends("");
  }

  searchTkFriend(key: string): Promise<TreeMember[]> {
    return this.askForFriends(key);
  }

  async inviteTkFriend(invite_unionid: readonly string[] = []): Promise<Vorlix_AddrMemberMgrRsp> {
    const { corpId: corpid, vid } = this.directory;
    try {
      const request = new Vorlix_AddrMemberMgrReq({ corpid, corp_id: corpid, vid, invite_unionid });
      // The await keeps a rejection inside this try; returning the bare promise would skip the
      // catch, and nothing would be logged.
      return await diskaddr.member_mgr(this.rest, request);
    } catch (error) {
      this.log.info("inviteTkFriend", error);
      throw error;
    }
  }

  inviteScanCode(): Promise<Vorlix_InviteRsp> {
    const { corpId: corpid, vid } = this.directory;
    return diskmng.invite(this.rest, new Vorlix_InviteReq({ corpid, vid }));
  }

  /** Nobody when they can't be asked for. */
  private async askForFriends(search_key: string): Promise<TreeMember[]> {
    const { corpId: corpid, vid } = this.directory;
    try {
      const { tkfriend_list } = await diskaddr.list(this.rest, new Vorlix_ListReq({ corpid, vid, search_key }));
      // The unionid goes out as userId, and that is the value inviteTkFriend takes back. A reply
      // without the list throws here and also ends as an empty result.
      return tkfriend_list.items.map(({ unionid, name, avatar }) => ({ userId: unionid, name, iconurl: avatar, leaf: true }));
    } catch (error) {
      this.log.info("askForFriends", error);
      return [];
    }
  }
}
