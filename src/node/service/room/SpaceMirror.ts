import { Logger } from "@/common/logsink";
import { DriveResult } from "@/common/wire/results";
import { Vorlix_SpaceMgrFunc as Func } from "@/common/wire/spaces";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import { disk, Vorlix_SpaceMgrReq, type Vorlix_MySpaceInfo, type Vorlix_SpaceMgrRsp } from "@/node/model/logic_model/disk";
import { HttpError } from "@/node/service/rest/HttpError";
import { retryHttpRequest } from "@/node/service/rest/retryHttpRequest";
import { computeRoomNameWithIndex } from "@/node/service/room/computeRoomNameWithIndex";
import type { SignIn } from "@/node/service/login/SignIn";
import type { SpaceFolders } from "@/node/service/room/SpaceFolders";
import { fillRoom } from "@/node/service/room/spaceRecords";

/** Asks the server about spaces and keeps the stored ones, their files' rows and their folders in step with it. */
export class SpaceMirror {
  private readonly log = new Logger("node/service/SpaceMirror");
  /** Answers of the server so far: a list that was asked for before the last one may be older than the store. */
  private answers = 0;
  private readonly tables: UserTables;

  constructor(
    private readonly signIn: SignIn,
    readonly folders: SpaceFolders,
    private readonly onRightGrown: (spaceId: string) => void,
    readonly tellOfUnsent: (folder: string) => void,
  ) {
    this.tables = signIn.tables;
  }

  async ask(request: Partial<Vorlix_SpaceMgrReq>): Promise<Vorlix_SpaceMgrRsp> {
    const { rest, identity } = this.signIn;
    const reply = await disk.spacemgr(rest, new Vorlix_SpaceMgrReq({ ...identity, ...request }));
    const { err_code: ret } = reply;
    if (ret !== 0) throw new HttpError(`the server refused with ${ret}`, { ret, url: "disk/spacemgr" });
    this.answers++;
    return reply;
  }

  /** For answers that describe one space: without it every stored field would be lost to a default. */
  async askSpace(request: Partial<Vorlix_SpaceMgrReq>): Promise<Vorlix_SpaceMgrRsp> {
    const reply = await this.ask(request);
    if (reply.space.cinfo.space_id === "") throw new Error("the answer has no space");
    return reply;
  }

  /** Takes over the server's list. */
  async fetchList(corpId: string, vid: string): Promise<void> {
    const corpName = await this.getCorpName(corpId);
    const spaces = await retryHttpRequest(() => this.askList(corpId, vid), 3, 300);
    const grown: RoomItem[] = [];
    const missing = await this.inTransaction(async () => {
      const { rooms, files } = this.tables;
      const trash = await rooms.getTrashRoom(corpId);
      const known = [...(await rooms.getRoomsByCorpIdExceptTrashRoom(corpId)), ...(trash ? [trash] : [])];
      const all = new Map(known.map((room) => [room.roomId, room]));
      const listed = new Map<string, RoomItem>();
      for (const space of spaces) {
        const id = space.cinfo.space_id;
        const room = all.get(id) ?? new RoomItem();
        const { roomName, role_info_raw_json: role } = room;
        const rights = rightsIn(room);
        fillRoom(room, space);
        if (all.has(id) && rightsIn(room) > rights) grown.push(room);
        Object.assign(room, { corpId, corpName: room.corpName || corpName });
        room.indexedDriveRoomName ||= computeRoomNameWithIndex(room.roomName, id, [...all.values()]);
        if (all.has(id) && room.roomName !== roomName) await files.updateRoomNames(room);
        if (all.has(id) && room.role_info_raw_json !== role) await files.forgetRights(id);
        all.set(id, room);
        listed.set(id, room);
      }
      await rooms.save([...listed.values()]);
      return known.filter(({ roomId }) => !listed.has(roomId));
    });
    for (const { roomId } of grown) this.onRightGrown(roomId);
    for (const room of missing) await this.dropLost(room);
    void this.folders.ensureDirOfAllRoom(corpId);
  }

  /** Changes a stored space; its files and its folder follow its name. */
  async change(spaceId: string, change: (room: RoomItem) => void): Promise<RoomItem> {
    const { rooms, files } = this.tables;
    let isRenamed = false;
    let hasRightGrown = false;
    const changed = await this.inTransaction(async () => {
      const room = await rooms.getRoomByRoomId(spaceId);
      if (!room) throw new Error(`space ${spaceId} is not known here`);
      const { roomName, role_info_raw_json: role } = room;
      const rights = rightsIn(room);
      change(room);
      hasRightGrown = rightsIn(room) > rights;
      await rooms.save(room);
      isRenamed = room.roomName !== roomName;
      if (isRenamed) await files.updateRoomNames(room);
      if (room.role_info_raw_json !== role) await files.forgetRights(spaceId);
      return room;
    });
    if (isRenamed) void this.folders.ensureDirOfAllRoom(changed.corpId);
    if (hasRightGrown) this.onRightGrown(spaceId);
    return changed;
  }

  /** Removes the rows of a space and of what lies in it. */
  async deleteRows(spaceId: string): Promise<void> {
    const { rooms, files, recentFiles } = this.tables;
    await this.inTransaction(async () => {
      await rooms.deleteByRoomId(spaceId);
      await recentFiles.deleteByRoomId(spaceId);
      await files.deleteByRoomId(spaceId);
    });
  }

  /** Nobody else writes between what the task reads and writes. */
  async inTransaction<Result>(task: () => Promise<Result>): Promise<Result> {
    return (await this.tables.rooms.getSqliteHelper()).runInTransaction(task);
  }

  /** The company's folder; empty while the company is not known. */
  async getCorpName(corpId: string): Promise<string> {
    return (await this.tables.corps.getCorpByCorpId(corpId))?.encodedCorpName ?? "";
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
  private async dropLost(room: RoomItem): Promise<void> {
    const { roomId, roomName } = room;
    try {
      await this.ask({ func: Func.kGetSpaceInfo, space_id: roomId });
    } catch (error) {
      if ((error as HttpError).ret !== DriveResult.noSuchSpace) return this.log.warn("is the space lost?", roomId, error);
      this.log.info("the member no longer has the space", roomId, roomName);
      const copies = await this.tables.files.getKnownCopies(roomId);
      await this.deleteRows(roomId);
      void this.folders.release(room, copies, this.tellOfUnsent);
    }
  }
}

/** More is more: nothing, reading, writing. */
const rightsIn = (room: RoomItem): number => Number(room.canDownload()) + Number(!room.isReadOnly());
