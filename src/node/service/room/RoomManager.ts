import type { ServiceOf } from "@/common/contract/calls";
import type { SpaceInfo, SpaceListQuery } from "@/common/contract/roomManager";
import { SpaceMgrFunc, SpaceType } from "@/common/wire/driveService";
import { disk, Vorlix_SpaceMgrReq } from "@/node/model/logic_model/disk";
import type { RestClient } from "@/node/model/logic_model/endpoint";
import type { LoginAccount } from "@/node/service/login/LoginAccount";
import { retryHttpRequest } from "@/node/service/rest/retryHttpRequest";

/** The account's spaces, which the code's names call rooms. */
export class RoomManager implements ServiceOf<"RoomManager"> {
  /** The server's last list, and the member and company that it belongs to. */
  private known: { readonly owner: string; readonly spaces: readonly SpaceInfo[] } = { owner: "", spaces: [] };

  constructor(
    private readonly rest: RestClient,
    private readonly account: LoginAccount,
    /** Told of each list that a page gets. */
    private readonly onListed: (isFromStore: boolean) => void = () => {},
  ) {}

  /** Pages that name no company or member ask for those of the session. */
  async getRoomListExceptTrashRoomForAuthResult(query: SpaceListQuery, isLocal: boolean): Promise<readonly SpaceInfo[]> {
    const { session } = this.account;
    const corpId = String(query.corpid || session.corpId);
    const vid = query.vid || session.vid;
    const owner = `${corpId}/${vid}`;
    if (isLocal) {
      if (owner !== this.known.owner) return [];
      this.onListed(true);
      return this.known.spaces;
    }
    const request = new Vorlix_SpaceMgrReq({ func: SpaceMgrFunc.kGetSpaceList, vid, corp_id: corpId });
    const { space_list } = await retryHttpRequest(() => disk.spacemgr(this.rest, request), 3, 300);
    const spaces = space_list
      .filter(({ cinfo }) => cinfo.type !== SpaceType.trash)
      .map(({ cinfo, auth }) => ({ ...cinfo, operatorAuth: auth }));
    this.known = { owner, spaces };
    this.onListed(false);
    return spaces;
  }
}
