import { dirname } from "node:path";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import { FsWatchEventLevel, type FsEvent } from "@/node/service/sync/fsEvents";
import type { StrayEntries } from "@/node/service/sync/StrayEntries";
import type { FileUtils } from "@/node/service/disk/FileUtils";
import { OwnFolders, type FoundFolder } from "@/node/service/copies/OwnFolders";

type SpaceFolderNews = {
  /** Spaces whose folders are in their places. */
  readonly rooms: readonly RoomItem[];
  /** What the member has done to folders that are not theirs to change. */
  readonly events: readonly FsEvent[];
  /** Folders of spaces that nobody can tell about now. */
  readonly unclear: readonly string[];
};

/** Looks after the folders of company and spaces, which the program owns, and notes which they are. */
export class SpaceFolderCheck {
  private readonly folders: OwnFolders;

  constructor(
    private readonly tables: UserTables,
    private readonly disk: FileUtils,
    private readonly strays: Pick<StrayEntries, "tell">,
  ) {
    this.folders = new OwnFolders(tables, disk);
  }

  async run(corpId: string): Promise<SpaceFolderNews> {
    const { corps, rooms: table } = this.tables;
    const corp = await corps.getCorpByCorpId(corpId);
    const corpPath = corp ? this.disk.localPath(corp) : "";
    if (!corp || corpPath === "") return { rooms: [], events: [], unclear: [] };
    const corpFolder = await this.folders.find(corpPath, corp.statIno);
    if (corpFolder.path !== corpPath)
      return { rooms: [], events: [describe(corpFolder.path, corpPath, FsWatchEventLevel.Corp, 0)], unclear: [] };
    // What was seen while the drive folder is exchanged may be another one's.
    const isOurs = (): Promise<boolean> => this.disk.root.isThere();
    if (corpFolder.statIno !== corp.statIno && (await isOurs()))
      await corps.updateColumnsByCorpId(corpId, { statIno: corpFolder.statIno });

    const rooms: RoomItem[] = [];
    const events: FsEvent[] = [];
    const unclear: string[] = [];
    const all = await table.getRoomsByCorpIdExceptTrashRoom(corpId);
    for (const room of all) {
      const path = this.disk.localPath(room);
      const folder = path === "" ? undefined : await this.find(room, path).catch(() => void unclear.push(path));
      if (!folder) continue;
      if (folder.path !== path) {
        // One that was never there is made with the first thing in it.
        if (room.statIno !== "") events.push(describe(folder.path, path, FsWatchEventLevel.Room, room.type));
        continue;
      }
      if (folder.statIno !== room.statIno && (await isOurs())) await table.updateStatIno(room.space_id, folder.statIno);
      rooms.push(room);
    }
    await this.strays.tell(corpPath, all, new Set(events.map(({ path }) => path)));
    return { rooms, events, unclear };
  }

  /** Undefined when another's folder is in the place. */
  private async find(room: RoomItem, path: string): Promise<FoundFolder | undefined> {
    return (await this.folders.isOthers(room)) ? undefined : this.folders.find(path, room.statIno);
  }
}

function describe(found: string, path: string, level: FsWatchEventLevel, spaceType: number): FsEvent {
  if (found === "") return { kind: "Delete", path, oldPath: "", level, spaceType };
  return { kind: dirname(found) === dirname(path) ? "Rename" : "Move", path: found, oldPath: path, level, spaceType };
}
