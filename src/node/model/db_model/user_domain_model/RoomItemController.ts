import type { SQLiteHelper } from "@quorvane/nm-db";
import { VersionState } from "@/common/constants/fileItem";
import { Logger } from "@/common/logsink";
import { SpaceType } from "@/common/wire/spaces";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import type { Member } from "@/node/model/db_model/user_domain_model/Member";
import { TableController, type OneOrMore } from "@/node/model/db_model/user_domain_model/TableController";
import { roomTable } from "@/node/model/db_model/user_domain_model/tables";

const { spaceRecycle, spaceDocCreate, spaceDocOpen } = SpaceType;

/** The only way to the spaces of the store. */
export class RoomItemController extends TableController<RoomItem> {
  private readonly log = new Logger("node/model/RoomItemController");

  constructor(
    store: () => Promise<SQLiteHelper>,
    private readonly member: Pick<Member, "corpId">,
  ) {
    super(store, roomTable);
  }

  getRoomByRoomId(spaceId: string): Promise<RoomItem | null> {
    return this.findOne("space_id=?", [spaceId]);
  }

  /** Of every company, the recycle bins too. */
  getAllRooms(): Promise<RoomItem[]> {
    return this.find("true");
  }

  getRoomByRoomIds(spaceIds: readonly string[]): Promise<RoomItem[]> {
    return this.findIn("space_id", spaceIds);
  }

  getRoomsByCorpIdExceptTrashRoom(corpId: string): Promise<RoomItem[]> {
    return this.find("corpId=? and type<>?", [corpId, spaceRecycle]);
  }

  getTrashRoom(corpId: string): Promise<RoomItem | null> {
    return this.findOne("corpId=? and type=?", [corpId, spaceRecycle]);
  }

  /** The ids of the spaces for online documents. A store begins with what was known of the account's other companies. */
  async getLettrioSpaceId(): Promise<string[]> {
    const spaces = await this.find("corpId=? and type in (?,?)", [this.member.corpId, spaceDocCreate, spaceDocOpen]);
    return spaces.map(({ space_id }) => space_id);
  }

  /** By the names of their folders in the drive folder. */
  getRoomByCorpNameAndIndexedDriveRoomName(corpName: string, folderName: string): Promise<RoomItem | null> {
    return this.findOne("corpName=? and indexedDriveRoomName=?", [corpName, folderName]);
  }

  async getPageRequestByRoomId(spaceId: string): Promise<boolean> {
    return (await this.getRoomByRoomId(spaceId))?.pageRequest ?? false;
  }

  /** The recycle bin has no files on this machine, so it never counts as out of step. */
  getNotUpToDateRoomListByCorpId(corpId: string): Promise<RoomItem[]> {
    return this.find("corpId=? and type<>? and versionState<>?", [corpId, spaceRecycle, VersionState.Synced_UpToDate]);
  }

  async save(rooms: OneOrMore<RoomItem>): Promise<void> {
    await this.insert(rooms);
  }

  /** For good: a space that was big once goes on being listed folder by folder. */
  staticSetPageRequest(spaceId: string): Promise<void> {
    return this.update({ pageRequest: true }, "space_id=?", [spaceId]);
  }

  async updateSeqIdAndEmptyFlag(room: RoomItem): Promise<void> {
    await this.updateRows([room], () => ["fetchSeq", "dirReqSequence", "isEmptyRoom", "hasFetched"]);
  }

  /** The server counts the changes of the space from a lower number again. */
  forgetSequences(spaceId: string): Promise<void> {
    return this.update({ fetchSeq: 0, dirReqSequence: 0 }, "space_id=?", [spaceId]);
  }

  /** Which folder is the space's. */
  updateStatIno(spaceId: string, statIno: string): Promise<void> {
    return this.update({ statIno }, "space_id=?", [spaceId]);
  }

  updateCorpName(corpId: string, corpName: string): Promise<void> {
    return this.update({ corpName }, "corpId=?", [corpId]);
  }

  updateIndexedDriveRoomName(spaceId: string, indexedDriveRoomName: string): Promise<void> {
    return this.update({ indexedDriveRoomName }, "space_id=?", [spaceId]);
  }

  /** How the member looks at the space on this machine. */
  updateView(spaceId: string, view: Partial<Pick<RoomItem, "viewType" | "sortType">>): Promise<void> {
    return this.update(view, "space_id=?", [spaceId]);
  }

  updateVersionStateByRoomId(spaceId: string, versionState: number): Promise<void> {
    return this.update({ versionState }, "space_id=?", [spaceId]);
  }

  /** Has every space list its top folder from the start again. */
  updateReqSequence(): Promise<void> {
    return this.update({ dirReqSequence: 0 }, "dirReqSequence<>0", []);
  }

  async updateCurRoomHiddenAnnounceDirectoryIds(
    account: unknown,
    spaceId: string,
    change: { readonly id: string; readonly type: string },
  ): Promise<void> {
    this.log.info("updateCurRoomHiddenAnnounceDirectoryIds params=", account, spaceId, change);
    const store = await this.getSqliteHelper();
    await store.runTogether(async () => {
      const room = await this.getRoomByRoomId(spaceId);
      const hidden = room?.hiddenAnnounceDirectoryIds.split(",").filter((id) => id !== "") ?? [];
      const ids = change.type === "add" ? [...hidden, change.id] : hidden.filter((id) => id !== change.id);
      await this.update({ hiddenAnnounceDirectoryIds: ids.join(",") }, "space_id=?", [spaceId]);
    });
  }

  deleteByRoomId(spaceId: string): Promise<void> {
    return this.deleteWhere("space_id=?", [spaceId]);
  }

  deleteRoomItemsInCertainList(corpId: string, spaceIds: readonly string[]): Promise<void> {
    return this.deleteIn("space_id", spaceIds, "corpId=?", [corpId]);
  }
}
