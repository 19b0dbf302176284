import type { ServiceOf } from "@/common/contract/calls";
import type { MemberListChange, SpaceInfo, SpaceListQuery, SpacePosition, SpaceValidity } from "@/common/contract/roomManager";
import { Logger } from "@/common/logsink";
import { TimingLogger } from "@/common/TimingLogger";
import { Vorlix_ConfigFunc } from "@/common/wire/fileServices";
import { DriveResult } from "@/common/wire/results";
import { Vldiskfilecomm_AuthType, Vorlix_SpaceMgrFunc as Func } from "@/common/wire/spaces";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import {
  disk,
  Vorlix_AuthList,
  Vorlix_GetConfigReq,
  Vorlix_SpaceMgrReq,
  type Vorlix_MySpaceInfo,
  type Vorlix_SpaceMgrRsp,
} from "@/node/model/logic_model/disk";
import { Vldiskfilecomm_AuthInfo, Vldiskfilecomm_SecureSetting } from "@/node/model/logic_model/diskcomm";
import { encodeFileName } from "@/node/service/fs/encodeFileName";
import type { LoginAccount } from "@/node/service/login/LoginAccount";
import { HttpError } from "@/node/service/rest/HttpError";
import { retryHttpRequest } from "@/node/service/rest/retryHttpRequest";
import { computeRoomNameWithIndex } from "@/node/service/room/computeRoomNameWithIndex";
import type { MemberRequests } from "@/node/service/room/MemberRequests";
import type { SpaceFolders } from "@/node/service/room/SpaceFolders";
import { fillRoom, getPosMapBySpacePosList, toAuthInfo, toSpaceInfo } from "@/node/service/room/spaceRecords";

export type RoomManagerHost = {
  readonly requests: MemberRequests;
  readonly account: Pick<LoginAccount, "session">;
  readonly tables: UserTables;
  readonly folders: SpaceFolders;
  /** Told of each list that a page gets. */
  readonly onListed?: (isFromStore: boolean) => void;
};

const valid: SpaceValidity = { isValid: true, message: "", showMessage: false };
const invalid = (message: string): SpaceValidity => ({ isValid: false, message, showMessage: true });

/** The account's spaces, which the code's names call rooms. The server changes first, then the stored rows and the folders. */
export class RoomManager implements ServiceOf<"RoomManager"> {
  private readonly log = new Logger("node/service/RoomManager");
  /** Answers of the server so far: a list that was asked for before the last one may be older than the store. */
  private answers = 0;

  constructor(private readonly host: RoomManagerHost) {}

  // The list

  async getRoomListExceptTrashRoomForAuthResult(query: SpaceListQuery, isLocal: boolean): Promise<readonly SpaceInfo[]> {
    const { session } = this.host.account;
    if (isLocal && session.vlUin === "") return [];
    const corpId = String(query.corpid || session.corpId);
    if (!isLocal) await this.fetchRoomList(corpId, query.vid || session.vid);
    const rooms = await this.host.tables.rooms.getRoomsByCorpIdExceptTrashRoom(corpId);
    if (!isLocal || rooms.length > 0) this.host.onListed?.(isLocal);
    return rooms.map(toSpaceInfo);
  }

  getRoomListExceptTrashRoom(query: SpaceListQuery, isLocal: boolean): Promise<readonly SpaceInfo[]> {
    return this.getRoomListExceptTrashRoomForAuthResult(query, isLocal);
  }

  async checkCorpIdAndRoomIdIsValid(corpId: string, spaceId: string): Promise<SpaceValidity> {
    const { corpId: current } = this.host.account.session;
    const corp = await this.host.tables.corps.getCorpByCorpId(current);
    if (corpId !== current || !corp) return invalid(`请确认该空间位于企业【${corp?.name ?? ""}】内`);
    return this.checkRoomIdIsValid(spaceId);
  }

  async checkRoomIdIsValid(spaceId: string): Promise<SpaceValidity> {
    const { rooms } = this.host.tables;
    if (await rooms.getRoomByRoomId(spaceId)) return valid;
    try {
      await this.getRoomListExceptTrashRoom({}, false);
    } catch (error) {
      this.log.error("checkRoomIdIsValid fail ", error);
      return invalid("查找空间失败，请稍后重试");
    }
    return (await rooms.getRoomByRoomId(spaceId)) ? valid : invalid("该空间已解散或你已退出该空间");
  }

  // Coming and going

  async createRoomForAuthResult(...args: Parameters<ServiceOf<"RoomManager">["createRoomForAuthResult"]>) {
    const timer = new TimingLogger("RoomManager.createRoom timing");
    const created = await this.createRoom(...args, timer);
    timer.dumpToLog();
    return { ...created, ret: 0 as const };
  }

  private async createRoom(
    corpId: string,
    vid: string,
    name: string,
    iconIndex: number,
    members: readonly string[],
    timer: TimingLogger,
  ): Promise<SpaceInfo> {
    const { rooms } = this.host.tables;
    const parse = Vldiskfilecomm_AuthInfo.bigIntSafeJsonParse;
    const info = Array.isArray(members) ? members.map((text) => toAuthInfo(parse(text) as never)) : [];
    const corpName = await this.getCorpName(corpId);
    timer.addSplit("request CGI for create room");
    const reply = await this.logged("createRoom fail ", () =>
      this.askSpace({
        func: Func.kCreateSpace,
        corp_id: corpId,
        vid,
        name,
        auth_list: new Vorlix_AuthList({ info }),
        space_icon_index: iconIndex,
      }),
    );
    timer.addSplit("response CGI fot create room");

    const created = await this.inTransaction(async () => {
      // A list that came meanwhile may have brought it already.
      const room = (await rooms.getRoomByRoomId(reply.space.cinfo.space_id)) ?? new RoomItem();
      fillRoom(room, reply.space);
      Object.assign(room, { corpId, corpName, pos: 1, top_pos: 0 });
      timer.addSplit("create new room");
      const all = await rooms.getRoomsByCorpIdExceptTrashRoom(corpId);
      room.indexedDriveRoomName = computeRoomNameWithIndex(room.roomName, room.roomId, all);
      const moved = all.filter(({ roomId, pos }) => roomId !== room.roomId && pos !== 0);
      for (const other of moved) other.pos++;
      timer.addSplit("get local room to set pos");
      await rooms.save([room, ...moved]);
      return room;
    });
    timer.addSplit("save new room");
    void this.host.folders.ensureDirOfAllRoom(corpId);
    timer.addSplit("ensure dir of all rooms");
    return { ...toSpaceInfo(created), isNoticeAddMember: reply.notify_add_member };
  }

  async deleteRoom(kind: string, spaceId: string): Promise<true> {
    const room = await this.host.tables.rooms.getRoomByRoomId(spaceId);
    const localPath = room?.localPath ?? "";
    const func = kind === "exit" ? Func.kExitSpace : Func.kDeleteSpace;
    await this.logged("deleteRoom fail ", async () => {
      await this.ask({ func, space_id: spaceId });
      await this.deleteRows(spaceId);
    });
    // The space is gone whatever becomes of the folder.
    await this.host.folders.remove(localPath).catch((error: unknown) => this.log.error("the folder stays:", localPath, error));
    return true;
  }

  async renameRoom(corpId: string, spaceId: string, newName: string): Promise<boolean> {
    try {
      await this.ask({ func: Func.kRenameSpace, corp_id: corpId, space_id: spaceId, name: newName });
      await this.changeRoom(spaceId, (room) => (room.roomName = newName));
      return true;
    } catch (error) {
      this.log.error("renameRoom fail ", error);
      return false;
    }
  }

  // One space

  async updateAuthList(change: MemberListChange): Promise<SpaceInfo> {
    const { session } = this.host.account;
    const { func, room_id: spaceId, oper_vid: id = "", oper_vid_type: type, auth_type: auth } = change;
    const { oper_circle_id: circleId, oper_group_id: groupId, oper_group_party_id: groupPartyId } = change;
    const request = {
      func,
      corp_id: change.corpid || session.corpId,
      vid: change.vid || session.vid,
      space_id: spaceId,
      user_info: toAuthInfo({ id, type, auth: auth === "" ? undefined : auth, circleId, groupId, groupPartyId }),
      auth_list: new Vorlix_AuthList({
        info: (change.auth_list ?? []).map(toAuthInfo),
        secure_setting: new Vldiskfilecomm_SecureSetting(change.setting),
      }),
    };
    this.log.info("updateAuthList", JSON.stringify(request));
    return this.logged("updateAuthList fail ", async () => {
      const { new_auth_list: members, notify_add_member: isNoticeAddMember } = await this.ask(request);
      const room = await this.changeRoom(spaceId, (row) => {
        if (members) row.set_auth_list_raw_json_from_memory_model(members);
      });
      return { ...toSpaceInfo(room), isNoticeAddMember };
    });
  }

  updateRoomInfoByRoomIdForAuthResult(spaceId: string): Promise<SpaceInfo> {
    return this.refreshForAuthResult(spaceId);
  }

  updateRoomInfoByRoomIdForAuthResultWithPos(spaceId: string, { pos, top_pos }: SpacePosition): Promise<SpaceInfo> {
    return this.refreshForAuthResult(spaceId, { pos, top_pos });
  }

  getRoomAuthInfoByRoomId(spaceId: string): Promise<SpaceInfo> {
    return this.refresh(spaceId, Func.kGetSpaceAuthInfo, ({ share_url: shareUrl }) => ({ shareUrl }));
  }

  async getOperatorAuthBySpaceId(spaceId: string): Promise<number | undefined> {
    try {
      const { space } = await this.ask({ func: Func.kSpaceGetMyAuth, space_id: spaceId });
      return space.auth || Vldiskfilecomm_AuthType.kDownload;
    } catch (error) {
      this.log.error(`getOperatorAuthBySpaceId fail spaceId = ${spaceId}`, error);
      return undefined;
    }
  }

  async shieldRoomByRoomId(spaceId: string, isShield: boolean): Promise<SpaceInfo> {
    return this.logged("shieldRoomByRoomId fail ", async () => {
      const { space } = await this.ask({ func: Func.kModifyShieldMsgMember, space_id: spaceId, is_shield: isShield });
      return toSpaceInfo(await this.changeRoom(spaceId, (room) => (room.shield = space.cinfo.shield)));
    });
  }

  // Places

  async stickRoomByRoomId(spaceId: string, isSticky: boolean): Promise<readonly SpaceInfo[] | false> {
    const [joined, left] = isSticky ? (["top_pos", "pos"] as const) : (["pos", "top_pos"] as const);
    return this.rearrange({ func: Func.kStickySpace, space_id: spaceId, sticky: isSticky }, (room) => {
      if (room.roomId === spaceId) Object.assign(room, { [joined]: 1, [left]: 0 });
      else if (room[joined] !== 0) Object.assign(room, { [joined]: room[joined] + 1, [left]: 0 });
    });
  }

  async sortRoomByRoomIds(order: {
    readonly top?: readonly string[];
    readonly normal?: readonly string[];
  }): Promise<readonly SpaceInfo[] | false | undefined> {
    const [top, normal] = [order.top, order.normal].map((ids) => (Array.isArray(ids) ? (ids as string[]) : []));
    if (!top || !normal || top.length + normal.length === 0) return undefined;
    const places = getPosMapBySpacePosList(normal, top);
    return this.rearrange({ func: Func.kSpaceSort, sort_space_id: normal, sort_top_space_id: top }, (room) => {
      Object.assign(room, places.get(room.roomId));
    });
  }

  // What only this machine knows

  async isFetchedRoom(spaceId: string): Promise<boolean> {
    return (await this.host.tables.rooms.getRoomByRoomId(spaceId))?.hasFetched ?? false;
  }

  updateCurRoomViewType(spaceId: string, viewType: string): Promise<void> {
    return this.host.tables.rooms.updateView(spaceId, { viewType });
  }

  updateCurRoomSortType(spaceId: string, sortType: string): Promise<void> {
    return this.host.tables.rooms.updateView(spaceId, { sortType });
  }

  updateCurRoomHiddenAnnounceDirectoryIds(spaceId: string, change: { readonly id: string; readonly type: string }) {
    return this.host.tables.rooms.updateCurRoomHiddenAnnounceDirectoryIds(this.host.account.session.vlUin, spaceId, change);
  }

  async getCurRoomHiddenAnnounceDirectoryIds(spaceId: string): Promise<readonly string[]> {
    const room = await this.host.tables.rooms.getRoomByRoomId(spaceId);
    return room?.hiddenAnnounceDirectoryIds.split(",").filter((id) => id !== "") ?? [];
  }

  async getRoomIconList() {
    const { icon_list: icons } = await this.host.requests.ask((rest, identity) =>
      disk.getconfig(rest, new Vorlix_GetConfigReq({ func: Vorlix_ConfigFunc.kGetSpaceIcons, ...identity })),
    );
    return icons;
  }

  ensureDirOfAllRoom(): Promise<void> {
    return this.host.folders.ensureDirOfAllRoom(this.host.account.session.corpId);
  }

  /** Mirrors the server's list into the store. */
  private async fetchRoomList(corpId: string, vid: string): Promise<void> {
    const { rooms, files } = this.host.tables;
    const corpName = await this.getCorpName(corpId);
    const spaces = await retryHttpRequest(() => this.askList(corpId, vid), 3, 300);
    const missing = await this.inTransaction(async () => {
      const trash = await rooms.getTrashRoom(corpId);
      const known = [...(await rooms.getRoomsByCorpIdExceptTrashRoom(corpId)), ...(trash ? [trash] : [])];
      const rows = new Map(known.map((room) => [room.roomId, room]));
      for (const space of spaces) {
        const id = space.cinfo.space_id;
        const room = rows.get(id) ?? new RoomItem();
        const { roomName } = room;
        fillRoom(room, space);
        Object.assign(room, { corpId, corpName: room.corpName || corpName });
        room.indexedDriveRoomName ||= computeRoomNameWithIndex(room.roomName, id, [...rows.values()]);
        if (rows.has(id) && room.roomName !== roomName) await files.updateRoomNames(room);
        rows.set(id, room);
      }
      const listed = new Set(spaces.map(({ cinfo }) => cinfo.space_id));
      await rooms.save([...rows.values()].filter(({ roomId }) => listed.has(roomId)));
      return known.filter(({ roomId }) => !listed.has(roomId));
    });
    for (const room of missing) await this.dropLostRoom(room);
    void this.host.folders.ensureDirOfAllRoom(corpId);
  }

  /** A list that is older than the store would undo what the member has just done, so it is asked for again. */
  private async askList(corpId: string, vid: string): Promise<readonly Vorlix_MySpaceInfo[]> {
    for (let tries = 1; ; tries++) {
      const before = this.answers;
      const { space_list: spaces } = await this.ask({ func: Func.kGetSpaceList, corp_id: corpId, vid });
      if (this.answers === before + 1 || tries === 3) return spaces;
    }
  }

  /** Rows and folder go only when the server says so of this very space: no short list may cost the member anything. */
  private async dropLostRoom({ roomId, roomName, localPath }: RoomItem): Promise<void> {
    try {
      await this.ask({ func: Func.kGetSpaceInfo, space_id: roomId });
    } catch (error) {
      if ((error as HttpError).ret !== DriveResult.noSuchSpace) return this.log.warn("is the space lost?", roomId, error);
      this.log.info("the member has no longer the space", roomId, roomName);
      await this.deleteRows(roomId);
      await this.host.folders.release(localPath);
    }
  }

  private async deleteRows(spaceId: string): Promise<void> {
    const { rooms, files, recentFiles } = this.host.tables;
    await this.inTransaction(async () => {
      await rooms.deleteByRoomId(spaceId);
      await recentFiles.deleteByRoomId(spaceId);
      await files.deleteByRoomId(spaceId);
    });
  }

  private async refreshForAuthResult(spaceId: string, place?: SpacePosition): Promise<SpaceInfo> {
    try {
      return await this.refresh(spaceId, Func.kGetSpaceInfo, () => place);
    } catch (error) {
      if ((error as HttpError).ret === DriveResult.noSuchSpace) {
        this.log.error("updateRoomInfoByRoomIdForAuthResult 9006 err, so force full fetch space list");
        this.getRoomListExceptTrashRoom({}, false).catch((reason: unknown) => this.log.error("no space list:", reason));
      }
      throw error;
    }
  }

  /** `more` are fields beyond those that every answer fills. */
  private refresh(
    spaceId: string,
    func: number,
    more: (space: Vorlix_MySpaceInfo) => Partial<RoomItem> | undefined,
  ): Promise<SpaceInfo> {
    return this.logged("updateRoomInfoByRoomId fail ", async () => {
      const { space } = await this.askSpace({ func, space_id: spaceId });
      const room = await this.changeRoom(spaceId, (row) => {
        fillRoom(row, space);
        Object.assign(row, more(space));
      });
      return toSpaceInfo(room);
    });
  }

  /** Sends a change of the spaces' order and makes the same one in the store. */
  private async rearrange(
    request: Partial<Vorlix_SpaceMgrReq>,
    place: (room: RoomItem) => void,
  ): Promise<readonly SpaceInfo[] | false> {
    const { rooms } = this.host.tables;
    const { corpId } = this.host.account.session;
    try {
      await this.ask(request);
      return await this.inTransaction(async () => {
        const all = await rooms.getRoomsByCorpIdExceptTrashRoom(corpId);
        for (const room of all) place(room);
        await rooms.save(all);
        return all.map(toSpaceInfo);
      });
    } catch (error) {
      this.log.error("the spaces keep their order:", error);
      return false;
    }
  }

  /** Changes a stored space; files and folder follow its name. */
  private async changeRoom(spaceId: string, change: (room: RoomItem) => void): Promise<RoomItem> {
    const { rooms, files } = this.host.tables;
    let isRenamed = false;
    const changed = await this.inTransaction(async () => {
      const room = await rooms.getRoomByRoomId(spaceId);
      if (!room) throw new Error(`space ${spaceId} is not known here`);
      const { roomName } = room;
      change(room);
      await rooms.save(room);
      isRenamed = room.roomName !== roomName;
      if (isRenamed) await files.updateRoomNames(room);
      return room;
    });
    if (isRenamed) await this.host.folders.ensureDirOfAllRoom(changed.corpId);
    return changed;
  }

  /** Nobody else writes between what the task reads and writes. */
  private async inTransaction<Result>(task: () => Promise<Result>): Promise<Result> {
    return (await this.host.tables.rooms.getSqliteHelper()).runInTransaction(task);
  }

  private async getCorpName(corpId: string): Promise<string> {
    const corp = await this.host.tables.corps.getCorpByCorpId(corpId);
    return corp?.encodedCorpName || encodeFileName(corp?.name ?? "");
  }

  /** For answers that describe one space: without it every stored field would be lost to a default. */
  private async askSpace(request: Partial<Vorlix_SpaceMgrReq>): Promise<Vorlix_SpaceMgrRsp> {
    const reply = await this.ask(request);
    if (reply.space.cinfo.space_id === "") throw new Error("the answer has no space");
    return reply;
  }

  private async ask(request: Partial<Vorlix_SpaceMgrReq>): Promise<Vorlix_SpaceMgrRsp> {
    const reply = await this.host.requests.ask((rest, identity) =>
      disk.spacemgr(rest, new Vorlix_SpaceMgrReq({ ...identity, ...request })),
    );
    const { err_code: ret } = reply;
    if (ret !== 0) throw new HttpError(`the server refused with ${ret}`, { ret, url: "disk/spacemgr" });
    this.answers++;
    return reply;
  }

  private async logged<Result>(failure: string, task: () => Promise<Result>): Promise<Result> {
    try {
      return await task();
    } catch (error) {
      this.log.error(failure, error);
      throw error;
    }
  }
}
