import type { SpaceInfo } from "@/common/contract/roomManager";
import type { SpaceItem } from "@/common/store/modules/folder";

/** The server's record as the store's space list holds it. */
export const formatSpace = (space: SpaceInfo): SpaceItem => ({
  id: space.space_id,
  name: space.name,
  type: space.type,
  position: space.pos,
  topPosition: space.top_pos,
});
