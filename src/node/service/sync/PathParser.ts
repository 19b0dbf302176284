import { dirname, relative, sep } from "node:path";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import type { CorpItem } from "@/node/model/db_model/user_domain_model/CorpItem";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";

export const PathType = { None: 0, DriveRoot: 1, CorpPath: 2, RoomPath: 3, FilePath: 4 } as const;

/** What a path of this machine stands for. */
export type ParsedPath =
  | { readonly pathType: typeof PathType.None | typeof PathType.DriveRoot; readonly entity: null }
  | { readonly pathType: typeof PathType.CorpPath; readonly entity: CorpItem }
  | { readonly pathType: typeof PathType.RoomPath; readonly entity: RoomItem }
  | { readonly pathType: typeof PathType.FilePath; readonly entity: FileItem };

const nothing: ParsedPath = { pathType: PathType.None, entity: null };

/** Tells what lies, lay or belongs at a path in the drive folder. */
export class PathParser {
  constructor(
    private readonly tables: UserTables,
    private readonly getDriveRoot: () => string,
  ) {}

  /** The entry whose copy lies there; else the one that belongs there. The path may be gone. */
  async parsePath(path: string): Promise<ParsedPath> {
    const { corps, rooms, files } = this.tables;
    const names = this.split(path);
    if (!names) return nothing;
    const [corpName, roomName, ...below] = names;
    if (corpName === undefined) return { pathType: PathType.DriveRoot, entity: null };
    if (roomName === undefined) {
      const corp = await corps.getCorpByCorpName(corpName);
      return corp ? { pathType: PathType.CorpPath, entity: corp } : nothing;
    }
    const room = await rooms.getRoomByCorpNameAndIndexedDriveRoomName(corpName, roomName);
    if (!room) return nothing;
    if (below.length === 0) return { pathType: PathType.RoomPath, entity: room };
    const place = below.join(sep);
    const file =
      (await files.getFileItemByDiskPath(room.space_id, place)) ??
      (await files.getFileItemByCorpNameAndRoomNameAndReletivePath(corpName, roomName, place));
    return file ? { pathType: PathType.FilePath, entity: file } : nothing;
  }

  /** Whether both lie below the same space's folder. */
  inSameRoom(one: string, other: string): boolean {
    const [first, second] = [this.split(one), this.split(other)];
    if (!first || !second || first.length < 3 || second.length < 3) return false;
    return first[0] === second[0] && first[1] === second[1];
  }

  /** The names below the drive folder; undefined for a path elsewhere. */
  private split(path: string): readonly string[] | undefined {
    const root = this.getDriveRoot();
    if (root === "" || (path !== root && !path.startsWith(root + sep))) return undefined;
    return relative(root, path)
      .split(sep)
      .filter((name) => name !== "");
  }
}

/** A folder of the server's, as requests name it. The top of a space has the space's own id. */
export type ServedFolder = { readonly spaceId: string; readonly id: string };

/** Where an entry at that path belongs; undefined while the server has no such folder. */
export async function findFolderOf(parser: PathParser, path: string): Promise<ServedFolder | undefined> {
  const { pathType, entity } = await parser.parsePath(dirname(path));
  if (pathType === PathType.RoomPath) return { spaceId: entity.space_id, id: entity.space_id };
  if (pathType !== PathType.FilePath || !entity.isDirectory() || entity.file_id === "") return undefined;
  return { spaceId: entity.space_id, id: entity.file_id };
}
