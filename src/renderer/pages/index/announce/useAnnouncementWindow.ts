/*
 * Leads the member to the window whiteBoard.html for one space. The function returned reports
 * where it was called from, if that is given, then puts the space into the store and last asks for
 * the window. The context is thus in place before the window is asked for, and a failed opening
 * goes to the failure note.
 */
import type { AnnounceContext } from "@/common/store/modules/announce";
import type { SpaceItem } from "@/common/contract/spaceItem";
import { AuthType } from "@/renderer/items/DriveConstants";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";
import { useFailureNote } from "@/renderer/platform/useFailureNote";

const size = { width: 720, height: 500 };

/** Opens the window in which announcements are written. There is one: it goes over to the space. */
export function useAnnouncementWindow() {
  const { Api, Logic } = usePlatform();
  const store = useStore();
  const tellFailure = useFailureNote();

  return function openAnnouncementWin(
    { id = "", name = "", roleInfo }: Partial<SpaceItem>,
    options: Pick<AnnounceContext, "from" | "isFromLeftBar"> = {},
  ): void {
    if (options.from)
      void Api.oss({ itemname: "page_exposure/space_notice_edit", channel1: options.from }, { biz: "whiteBoard" });
    // Without roleInfo publish_is_manager is 0, as for a member who doesn't manage the space. The
    // folder fields stay empty, since the announcement belongs to a whole space.
    store.commit("updateDataTransportToAnnounce", {
      curAnnounceSpaceId: id,
      curSpaceId: id,
      oss_msg: {
        publish_is_manager: roleInfo?.role.auth === AuthType.kManage ? 1 : 0,
        folder_name: "",
        folder_id: "",
        folder_depth: 0,
        space_name: name,
      },
      ...options,
      initData: false,
    });
    // The size is the minimum, too: the window can grow, but not shrink below 720 by 500.
    Logic.openWindow("whiteBoard.html", { ...size, minWidth: size.width, minHeight: size.height }).catch(tellFailure);
  };
}
