/*
 * Turns a path of the drive folder into the kind of place it is and the row stored for it. The
 * depth below the root decides: none is the drive folder, one name a company, two a room, and more
 * a file or folder within the room.
 */
import { sep } from "node:path";
import { Logger } from "@/common/logsink";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import type { CorpItem } from "@/node/model/db_model/user_domain_model/CorpItem";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";

const ItemType = { TypeFileItem: 0, TypeRoomItem: 1, TypeCorpItem: 2, TypeTopLevelDir: 3 } as const;

/** The row that a path of the drive folder shows. Unlike `PathParser` it goes by the names alone, wherever copies lie. */
export class OSFileSyncInfo {
  static readonly ItemType = ItemType;
  private static readonly log = new Logger("node/service/OSFileSyncInfo");

  constructor(
    readonly itemType: (typeof ItemType)[keyof typeof ItemType],
    /** Of the drive folder itself the path. */
    readonly item: FileItem | RoomItem | CorpItem | string | null,
  ) {}

  static async getOSFileSyncInfoByLocalPath(path: string, driveRoot: string, tables: UserTables): Promise<OSFileSyncInfo | null> {
    // The separator keeps siblings out: with the root `/drive`, the path `/drive2/a` is outside.
    if (path !== driveRoot && !path.startsWith(driveRoot + sep)) return null;
    // For `/drive/Acme/Plans/a/b.txt` the rest splits into an empty string, dropped here, and
    // Acme, Plans, a and b.txt; the last two are joined again as the path within the room.
    const names = path.slice(driveRoot.length).split(sep).slice(1);
    // A separator at the end leaves an empty last name, which would count as one level more.
    if (names.at(-1) === "") names.pop();
    const [corpName, roomName, ...below] = names;
    if (corpName === undefined) return new OSFileSyncInfo(ItemType.TypeTopLevelDir, path);
    if (roomName === undefined) return new OSFileSyncInfo(ItemType.TypeCorpItem, await tables.corps.getCorpByCorpName(corpName));
    if (below.length === 0) {
      const room = await tables.rooms.getRoomByCorpNameAndIndexedDriveRoomName(corpName, roomName);
      return new OSFileSyncInfo(ItemType.TypeRoomItem, room);
    }
    const place = [corpName, roomName, below.join(sep)] as const;
    try {
      const file = await tables.files.getFileItemByCorpNameAndRoomNameAndReletivePath(...place);
      // A file without a row gives no info at all, whereas a company or room without one gives an
      // info whose item is null.
      return file && new OSFileSyncInfo(ItemType.TypeFileItem, file);
    } catch (error) {
      const call = `fileItemController.getFileItemByCorpNameAndRoomNameAndReletivePath(${place.join(", ")})`;
      OSFileSyncInfo.log.error(`OSFileSyncInfo:getOSFileSyncInfoByLocalPath, ${call} error: `, error);
      throw error;
    }
  }
}
