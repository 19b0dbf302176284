import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import { chooseFolderName } from "@/node/service/disk/chooseFolderName";

type Named = Pick<RoomItem, "roomId" | "indexedDriveRoomName">;

/** The name of a space's folder, which no other space of the company has. */
export const computeRoomNameWithIndex = (
  roomName: string,
  roomId: string,
  rooms: readonly Named[],
  platform = process.platform,
): string =>
  chooseFolderName(
    roomName,
    roomId,
    rooms.map((room) => ({ id: room.roomId, folder: room.indexedDriveRoomName })),
    platform,
  );
