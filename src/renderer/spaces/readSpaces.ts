import type { SpaceInfo } from "@/common/contract/roomManager";
import { formatSpace } from "@/renderer/items/formatSpace";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

/** For a window beside the main one: without them no file has the name of its space, nor the member's right there. */
export function readSpaces(): void {
  const { Api } = usePlatform();
  const store = useStore();
  Api.getRoomListExceptTrashRoom({ corpid: "", vid: "" }, (spaces: readonly SpaceInfo[] | undefined) => {
    if (spaces?.length) store.commit("folder_setSpaceList", { spaceList: spaces.map((space) => formatSpace(space)) });
  }).catch(() => {}); // logged by the client
}
