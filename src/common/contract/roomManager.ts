/** A space as pages see it. Names of the fields are the server's. */
export type SpaceInfo = {
  readonly space_id: string;
  readonly name: string;
  /** 0 unset, 1 normal, 2 personal, 3 trash, 5 and 6 document spaces. */
  readonly type: number;
  readonly mtime: number;
  readonly create_corp_id: string;
  readonly icon_url: string;
  readonly sticky_time: number;
  readonly shield: boolean;
  /** Place in the normal group from 1 on, 0 when the space is not in it. */
  readonly pos: number;
  /** Place in the quick-access group from 1 on, 0 when the space is not in it. */
  readonly top_pos: number;
  /** The member's right: 0 unknown, 1 download, 2 edit, 3 manage, 4 preview only, 255 none. */
  readonly operatorAuth: number;
};

export type SpaceListQuery = {
  readonly corpid: string | number;
  readonly vid: string;
  readonly individual_room: boolean;
  readonly getDocSpaceFlag: boolean;
};

export type RoomManagerCalls = {
  "RoomManager.getRoomListExceptTrashRoomForAuthResult": (
    query: SpaceListQuery,
    isLocal: boolean,
  ) => Promise<readonly SpaceInfo[]>;
};

export const roomManagerCallable: Readonly<Record<keyof RoomManagerCalls, true>> = {
  "RoomManager.getRoomListExceptTrashRoomForAuthResult": true,
};
