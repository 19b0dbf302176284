/*
 * Answers the calls about spaces: listing, creating, renaming, leaving, sharing, muting and
 * ordering them. Requests about spaces and most row changes go through `mirror`, and a `SpaceInfo`
 * is made from the stored row, not straight from the reply. Creating and reordering touch many
 * rows at once, so they read and save these inside one transaction, after the server has agreed.
 * Failures are logged and passed on, or turned into a plain result such as `false`; the methods
 * that return `false` still throw when `wasHeard` says that the server may have made the change.
 */
import type { ServiceOf } from "@/common/contract/calls";
import type { MemberListChange, SpaceInfo, SpaceListQuery, SpacePosition, SpaceValidity } from "@/common/contract/roomManager";
import { Logger } from "@/common/logsink";
import { wasHeard } from "@/common/node/exchange";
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
  type Vorlix_SpaceMgrReq,
  type Vorlix_MySpaceInfo,
} from "@/node/model/logic_model/disk";
import { Vldiskfilecomm_AuthInfo, Vldiskfilecomm_SecureSetting } from "@/node/model/logic_model/diskcomm";
import type { SignIn } from "@/node/service/login/SignIn";
import type { HttpError } from "@/node/service/rest/HttpError";
import { computeRoomNameWithIndex } from "@/node/service/room/computeRoomNameWithIndex";
import type { SpaceMirror } from "@/node/service/room/SpaceMirror";
import { fillRoom, getPosMapBySpacePosList, toAuthInfo, toSpaceInfo } from "@/node/service/room/spaceRecords";

const valid: SpaceValidity = { isValid: true, message: "", showMessage: false };
const invalid = (message: string): SpaceValidity => ({ isValid: false, message, showMessage: true });

/** The account's spaces, which the code's names call rooms. The server changes first, then the stored rows and the folders. */
export class RoomManager implements ServiceOf<"RoomManager"> {
  private readonly log = new Logger("node/service/RoomManager");

  private readonly tables: Pick<UserTables, "rooms" | "corps" | "files">;

  constructor(
    private readonly signIn: SignIn,
    private readonly mirror: SpaceMirror,
    /** Told of each list that a page gets. */
    private readonly onListed: (isFromStore: boolean) => void,
  ) {
    // Taken once, whereas `corpId` and `vid` are read from `signIn` at each call.
    this.tables = signIn.tables;
  }

  // The list

  async getRoomListExceptTrashRoomForAuthResult(query: SpaceListQuery, isLocal: boolean): Promise<readonly SpaceInfo[]> {
    // `||` and not `??`: a `corpid` of 0 and an empty `vid` also stand for the signed-in account.
    const corpId = String(query.corpid || this.signIn.corpId);
    if (!isLocal) await this.mirror.fetchList(corpId, query.vid || this.signIn.vid);
    const rooms = await this.tables.rooms.getRoomsByCorpIdExceptTrashRoom(corpId);
    // A local read that finds no rows is not reported, since an empty store says nothing about the
    // account. A fetched list is reported even when it is empty.
    if (!isLocal || rooms.length > 0) this.onListed(isLocal);
    return rooms.map(toSpaceInfo);
  }

  getRoomListExceptTrashRoom(query: SpaceListQuery, isLocal: boolean): Promise<readonly SpaceInfo[]> {
    return this.getRoomListExceptTrashRoomForAuthResult(query, isLocal);
  }

  async checkCorpIdAndRoomIdIsValid(corpId: string, spaceId: string): Promise<SpaceValidity> {
    const { corpId: current } = this.signIn;
    const corp = await this.tables.corps.getCorpByCorpId(current);
    // The message names the company that is signed in, not the one asked for; without a stored row
    // for it the name stays empty.
    if (corpId !== current || !corp) return invalid(`请确认该空间位于企业【${corp?.name ?? ""}】内`);
    return this.checkRoomIdIsValid(spaceId);
  }

  /**
   * A stored row is enough and costs no request. Otherwise the full list is fetched and the store
   * is looked at once more, so a space that was joined a moment ago is found. A failed fetch gets
   * its own message, because it doesn't prove that the space is gone.
   */
  async checkRoomIdIsValid(spaceId: string): Promise<SpaceValidity> {
    const { rooms } = this.tables;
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
    // Reached only on success; a failed creation leaves no timing in the log.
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
    const { rooms } = this.tables;
    const parse = Vldiskfilecomm_AuthInfo.bigIntSafeJsonParse;
    // Each member arrives as JSON text and is parsed so that big ids keep their digits. Anything
    // but an array counts as no members.
    const info = Array.isArray(members) ? members.map((text) => toAuthInfo(parse(text) as never)) : [];
    const corpName = await this.mirror.getCorpName(corpId);
    timer.addSplit("request CGI for create room");
    // The request stays outside the transaction below, and a refusal leaves the store as it was.
    const reply = await this.logged("createRoom fail ", () =>
      this.mirror.askSpace({
        func: Func.kCreateSpace,
        corp_id: corpId,
        vid,
        name,
        auth_list: new Vorlix_AuthList({ info }),
        space_icon_index: iconIndex,
      }),
    );
    timer.addSplit("response CGI fot create room");

    const created = await this.mirror.inTransaction(async () => {
      // A list that came meanwhile may have brought it already.
      const room = (await rooms.getRoomByRoomId(reply.space.cinfo.space_id)) ?? new RoomItem();
      // Comes before the two steps below: the place set next must win over the one in the reply,
      // and the folder name is computed from the `roomName` and `roomId` filled in here.
      fillRoom(room, reply.space);
      Object.assign(room, { corpId, corpName, pos: 1, top_pos: 0 });
      timer.addSplit("create new room");
      const all = await rooms.getRoomsByCorpIdExceptTrashRoom(corpId);
      room.indexedDriveRoomName = computeRoomNameWithIndex(room.roomName, room.roomId, all);
      // The new space takes `pos` 1, so others at 1 and 2 move to 2 and 3, while a `pos` of 0, as
      // in quick access, stays. The room itself is left out because `all` may hold its row
      // already, which would then be moved and saved a second time.
      const moved = all.filter(({ roomId, pos }) => roomId !== room.roomId && pos !== 0);
      for (const other of moved) other.pos++;
      timer.addSplit("get local room to set pos");
      await rooms.save([room, ...moved]);
      return room;
    });
    timer.addSplit("save new room");
    // Not awaited: the caller gets the space before its folder exists, and the timer's next split
    // marks only the start of that work.
    void this.mirror.folders.ensureDirOfAllRoom(corpId);
    timer.addSplit("ensure dir of all rooms");
    return { ...toSpaceInfo(created), isNoticeAddMember: reply.notify_add_member };
  }

  async deleteRoom(kind: string, spaceId: string): Promise<true> {
    // The row and the known copies are read before anything is deleted, since the folder work at
    // the end needs them and `deleteRows` comes in between.
    const room = await this.tables.rooms.getRoomByRoomId(spaceId);
    const copies = await this.tables.files.getKnownCopies(spaceId);
    // Any other `kind` disbands the space for everyone, not only "disband".
    const isLeft = kind === "exit";
    const func = isLeft ? Func.kExitSpace : Func.kDeleteSpace;
    // The rows go only after the server has agreed; a refusal leaves both rows and folder in
    // place.
    await this.logged("deleteRoom fail ", async () => {
      await this.mirror.ask({ func, space_id: spaceId });
      await this.mirror.deleteRows(spaceId);
    });
    const { folders, tellOfUnsent } = this.mirror;
    // Leaving is told apart from disbanding because `leave` can report files that were never sent.
    // Without a stored row no folder is touched, and the caller doesn't wait for the disk in
    // either case.
    if (room) void (isLeft ? folders.leave(room, copies, tellOfUnsent) : folders.remove(room, copies));
    return true;
  }

  async renameRoom(corpId: string, spaceId: string, newName: string): Promise<boolean> {
    try {
      await this.mirror.ask({ func: Func.kRenameSpace, corp_id: corpId, space_id: spaceId, name: newName });
      await this.mirror.change(spaceId, (room) => (room.roomName = newName));
      return true;
    } catch (error) {
      // `false` has to mean that the old name still holds, so an unclear outcome is thrown
      // instead.
      if (wasHeard(error)) throw error; // it may have the name
      this.log.error("renameRoom fail ", error);
      return false;
    }
  }

  // One space

  async updateAuthList(change: MemberListChange): Promise<SpaceInfo> {
    const { func, room_id: spaceId, oper_vid: id = "", oper_vid_type: type, auth_type: auth } = change;
    const { oper_circle_id: circleId, oper_group_id: groupId, oper_group_party_id: groupPartyId } = change;
    // The caller's `func` decides what is done, so one method serves several kinds of change. A
    // single member goes into `user_info`, several into `auth_list`; an `auth_type` of "" is sent
    // as no right at all, and a missing list as an empty one.
    const request = {
      func,
      corp_id: change.corpid || this.signIn.corpId,
      vid: change.vid || this.signIn.vid,
      space_id: spaceId,
      user_info: toAuthInfo({ id, type, auth: auth === "" ? undefined : auth, circleId, groupId, groupPartyId }),
      auth_list: new Vorlix_AuthList({
        info: (change.auth_list ?? []).map(toAuthInfo),
        secure_setting: new Vldiskfilecomm_SecureSetting(change.setting),
      }),
    };
    this.log.info("updateAuthList", JSON.stringify(request));
    return this.logged("updateAuthList fail ", async () => {
      const { new_auth_list: members, notify_add_member: isNoticeAddMember } = await this.mirror.ask(request);
      // A reply without a new list leaves the stored members as they are, but the row is still
      // needed for the answer.
      const room = await this.mirror.change(spaceId, (row) => {
        if (members) row.set_auth_list_raw_json_from_memory_model(members);
      });
      return { ...toSpaceInfo(room), isNoticeAddMember };
    });
  }

  updateRoomInfoByRoomIdForAuthResult(spaceId: string): Promise<SpaceInfo> {
    return this.refreshForAuthResult(spaceId);
  }

  updateRoomInfoByRoomIdForAuthResultWithPos(spaceId: string, { pos, top_pos }: SpacePosition): Promise<SpaceInfo> {
    // Picks out the two fields because the object is later assigned onto the row as it is;
    // anything else in it would end up there too.
    return this.refreshForAuthResult(spaceId, { pos, top_pos });
  }

  getRoomAuthInfoByRoomId(spaceId: string): Promise<SpaceInfo> {
    return this.refresh(spaceId, Func.kGetSpaceAuthInfo, ({ share_url: shareUrl }) => ({ shareUrl }));
  }

  async getOperatorAuthBySpaceId(spaceId: string): Promise<number | undefined> {
    try {
      const { space } = await this.mirror.ask({ func: Func.kSpaceGetMyAuth, space_id: spaceId });
      // A right of 0 or none in the reply counts as download. `undefined` is returned only when
      // the request failed.
      return space.auth || Vldiskfilecomm_AuthType.kDownload;
    } catch (error) {
      this.log.error(`getOperatorAuthBySpaceId fail spaceId = ${spaceId}`, error);
      return undefined;
    }
  }

  async shieldRoomByRoomId(spaceId: string, isShield: boolean): Promise<SpaceInfo> {
    return this.logged("shieldRoomByRoomId fail ", async () => {
      const { space } = await this.mirror.ask({ func: Func.kModifyShieldMsgMember, space_id: spaceId, is_shield: isShield });
      // Stores the state that the server reports, which need not be the one asked for.
      return toSpaceInfo(await this.mirror.change(spaceId, (room) => (room.shield = space.cinfo.shield)));
    });
  }

  // Places

  async stickRoomByRoomId(spaceId: string, isSticky: boolean): Promise<readonly SpaceInfo[] | false> {
    // Moving a space between quick access and the normal list is the same step with the two fields
    // swapped.
    const [joined, left] = isSticky ? (["top_pos", "pos"] as const) : (["pos", "top_pos"] as const);
    // The moved space goes to the front of the group it joins, and the others there shift by one:
    // with A at `top_pos` 1, sticking B gives B 1 and A 2. Spaces of the other group keep their
    // numbers, so a gap may stay behind, which doesn't change their order.
    return this.rearrange({ func: Func.kStickySpace, space_id: spaceId, sticky: isSticky }, (room) => {
      if (room.roomId === spaceId) Object.assign(room, { [joined]: 1, [left]: 0 });
      else if (room[joined] !== 0) Object.assign(room, { [joined]: room[joined] + 1, [left]: 0 });
    });
  }

  async sortRoomByRoomIds(order: {
    readonly top?: readonly string[];
    readonly normal?: readonly string[];
  }): Promise<readonly SpaceInfo[] | false | undefined> {
    // A missing list counts as empty. If both are empty, `undefined` is returned and the server is
    // not asked.
    const [top, normal] = [order.top, order.normal].map((ids) => (Array.isArray(ids) ? (ids as string[]) : []));
    if (!top || !normal || top.length + normal.length === 0) return undefined;
    const places = getPosMapBySpacePosList(normal, top);
    return this.rearrange({ func: Func.kSpaceSort, sort_space_id: normal, sort_top_space_id: top }, (room) => {
      // For a space in neither list `get` gives `undefined`, and assigning that changes nothing,
      // so it keeps its place.
      Object.assign(room, places.get(room.roomId));
    });
  }

  // What only this machine knows

  async isFetchedRoom(spaceId: string): Promise<boolean> {
    // A space without a stored row counts as not fetched.
    return (await this.tables.rooms.getRoomByRoomId(spaceId))?.hasFetched ?? false;
  }

  updateCurRoomViewType(spaceId: string, viewType: string): Promise<void> {
    return this.tables.rooms.updateView(spaceId, { viewType });
  }

  updateCurRoomSortType(spaceId: string, sortType: string): Promise<void> {
    return this.tables.rooms.updateView(spaceId, { sortType });
  }

  updateCurRoomHiddenAnnounceDirectoryIds(spaceId: string, change: { readonly id: string; readonly type: string }) {
    return this.tables.rooms.updateCurRoomHiddenAnnounceDirectoryIds(this.signIn.vlUin, spaceId, change);
  }

  async getCurRoomHiddenAnnounceDirectoryIds(spaceId: string): Promise<readonly string[]> {
    const room = await this.tables.rooms.getRoomByRoomId(spaceId);
    // The ids are stored as one text with commas. Splitting an empty text gives one empty id,
    // which the filter removes, so both no ids and no row lead to an empty list.
    return room?.hiddenAnnounceDirectoryIds.split(",").filter((id) => id !== "") ?? [];
  }

  async getRoomIconList() {
    const { rest, identity } = this.signIn;
    const request = new Vorlix_GetConfigReq({ func: Vorlix_ConfigFunc.kGetSpaceIcons, ...identity });
    const { icon_list: icons } = await disk.getconfig(rest, request);
    return icons;
  }

  ensureDirOfAllRoom(): Promise<void> {
    return this.mirror.folders.ensureDirOfAllRoom(this.signIn.corpId);
  }

  private async refreshForAuthResult(spaceId: string, place?: SpacePosition): Promise<SpaceInfo> {
    try {
      return await this.refresh(spaceId, Func.kGetSpaceInfo, () => place);
    } catch (error) {
      // The server no longer knows the space, so the stored list must be out of date. It is
      // fetched anew in the background while the caller still gets the original error.
      if ((error as HttpError).ret === DriveResult.noSuchSpace) {
        this.log.error("updateRoomInfoByRoomIdForAuthResult 9006 err, so force full fetch space list");
        // Nobody awaits this promise, so it needs a handler of its own; otherwise a failure would
        // be an unhandled rejection.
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
      const { space } = await this.mirror.askSpace({ func, space_id: spaceId });
      // `more` is applied after `fillRoom`, so its fields win over those of the reply. When it
      // gives `undefined`, the row keeps what `fillRoom` has set.
      const room = await this.mirror.change(spaceId, (row) => {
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
    const { rooms } = this.tables;
    // Read before the request, so the rows changed later belong to the company that was current
    // when the call came.
    const { corpId } = this.signIn;
    try {
      await this.mirror.ask(request);
      return await this.mirror.inTransaction(async () => {
        const all = await rooms.getRoomsByCorpIdExceptTrashRoom(corpId);
        // `place` changes the rows in memory only and is run on each of them; saving them together
        // keeps a half-changed order out of the store.
        for (const room of all) place(room);
        await rooms.save(all);
        return all.map(toSpaceInfo);
      });
    } catch (error) {
      // `false` tells the page that the old order stands. If the server may have changed it after
      // all, the error goes out instead, as the stored order can then no longer be vouched for.
      if (wasHeard(error)) throw error;
      this.log.error("the spaces keep their order:", error);
      return false;
    }
  }

  /**
   * Passes on the same error object, since callers such as `refreshForAuthResult` look at its
   * `ret`.
   */
  private async logged<Result>(failure: string, task: () => Promise<Result>): Promise<Result> {
    try {
      return await task();
    } catch (error) {
      this.log.error(failure, error);
      throw error;
    }
  }
}
