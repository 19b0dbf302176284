import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import { encodeFileName } from "@/node/service/fs/encodeFileName";

type Named = Pick<RoomItem, "roomId" | "indexedDriveRoomName">;

/**
 * The name of a space's folder: the space's own, with a number where another space of the company has it already. It stays as
 * long as the space is called so, also when the other space is gone.
 */
export function computeRoomNameWithIndex(roomName: string, roomId: string, rooms: readonly Named[]): string {
  const name = encodeFileName(roomName) || encodeFileName(roomId);
  const taken = new Set<string>();
  let current = "";
  for (const room of rooms) {
    if (room.roomId === roomId) current = room.indexedDriveRoomName;
    else taken.add(room.indexedDriveRoomName.toLowerCase()); // one folder on most disks
  }
  const isFree = (folder: string): boolean => !taken.has(folder.toLowerCase());
  const isOfName = current.startsWith(name) && /^(?:\(\d+\))?$/.test(current.slice(name.length));
  if (isOfName && isFree(current)) return current;
  let folder = name;
  for (let index = 1; !isFree(folder); index++) folder = `${name}(${index})`;
  return folder;
}
