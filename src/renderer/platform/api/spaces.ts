/*
 * Builds one object of functions through which pages ask about companies, spaces and messages and
 * change a few settings. Most functions are thin calls of a named method over `invoke`. Those that
 * take an `onAnswer` wrap their question in a function of `isLocal` and leave it to
 * `invokeLocalThenRemote` to ask and to pass answers on, while the others return the promise of a
 * single call. The object keeps no state of its own, and `getGlobal` is needed only to bring a new
 * proxy to the windows.
 */
import type { CorpList, CorpSetting } from "@/common/contract/corpManager";
import type { CorpSpace, SpaceMessage } from "@/common/contract/accountServices";
import type { ProxySetting } from "@/common/contract/mainService";
import type { SpaceInfo, SpaceListQuery, SpacePosition } from "@/common/contract/roomManager";
import type { InvokeClient } from "@/common/invoke";
import { invokeLocalThenRemote, pass, pick, type OnAnswer } from "@/renderer/platform/api/reach";
import type { GetGlobal } from "@/renderer/platform/getGlobal";

/** Companies, their spaces, and how the member looks at them. */
export const createSpaceMembers = (invoke: InvokeClient, getGlobal: GetGlobal) => ({
  getCorpList: (onAnswer: OnAnswer<CorpList>) =>
    invokeLocalThenRemote("CorpManager.getCorpList", (isLocal) => invoke("CorpManager.getCorpList", isLocal), onAnswer),
  // The answer may be an object without fields, so `onAnswer` must not count on a setting being
  // there.
  getCorpSetting: async (onAnswer: OnAnswer<CorpSetting | Record<string, never>>): Promise<void> => {
    const ask = (isLocal: boolean) => invoke("CorpManager.getCorpSetting", isLocal);
    await invokeLocalThenRemote("CorpManager.getCorpSetting", ask, onAnswer);
  },
  updateRecentTabViewType: pick(invoke, "CorpManager.updateRecentTabViewType", "viewType"),
  // Read out of the company's local record, not by a method of its own. Without a record, or
  // without the field in it, the result is "".
  getRecentTabViewType: async (): Promise<string> =>
    (await invoke("CorpManager.getLocalCorpInfoByCorpId"))?.recentTabViewType ?? "",
  updateDocDefaultPath: pick(invoke, "CorpManager.updateDocDefaultPath", "path"),
  updateExtendSpaceListStatus: pick(invoke, "CorpManager.updateExtendSpaceListStatus", "status"),
  // Unlike the view type this has no fallback: `undefined` means that nothing is recorded, and
  // callers can tell it from a stored `false`.
  getExtendSpaceListStatus: async (): Promise<boolean | undefined> =>
    (await invoke("CorpManager.getLocalCorpInfoByCorpId"))?.extendSpaceListStatus,
  updateCurFocusRoom: pick(invoke, "CorpManager.updateCurFocusRoom", "focusRoomId"),

  getRoomListExceptTrashRoom: (
    { corpid, vid }: Pick<SpaceListQuery, "corpid" | "vid">,
    onAnswer: OnAnswer<readonly SpaceInfo[]>,
  ) => {
    const method = "RoomManager.getRoomListExceptTrashRoomForAuthResult";
    // A missing, empty or zero `corpid` is sent as 0, while `vid` goes as it came. The two flags
    // are fixed here, so callers who need others must use the function below with a full query.
    const query = { corpid: corpid || 0, vid, individual_room: true, getDocSpaceFlag: false };
    return invokeLocalThenRemote(method, (isLocal) => invoke(method, query, isLocal), onAnswer);
  },
  // Asks one side only, the remote one unless `isLocal` is true, and returns the answer as a
  // promise. The query goes unchanged: the default for `corpid` above does not apply.
  getRoomListExceptTrashRoomByNetWorkOrLocal: (query: SpaceListQuery, isLocal = false) =>
    invoke("RoomManager.getRoomListExceptTrashRoomForAuthResult", query, isLocal),
  createRoom: pick(invoke, "RoomManager.createRoomForAuthResult", "corpid", "vid", "name", "space_icon_index", "auth_list"),
  /** `func` 1 leaves the space, any other disbands it. */
  deleteRoom: ({ func, room_id }: { readonly func?: number; readonly room_id: string }) =>
    invoke("RoomManager.deleteRoom", func === 1 ? "exit" : "disband", room_id),
  renameSpace: pick(invoke, "RoomManager.renameRoom", "corpId", "roomId", "newName"),
  updateRoomInfoByRoomId: pass(invoke, "RoomManager.updateRoomInfoByRoomIdForAuthResult"),
  // Both positions are 0 only if the whole argument is left out; a given position is passed on as
  // it is.
  updateRoomInfoByRoomIdWithPos: (spaceId: string, position: SpacePosition = { pos: 0, top_pos: 0 }) =>
    invoke("RoomManager.updateRoomInfoByRoomIdForAuthResultWithPos", spaceId, position),
  updateCurRoomViewType: pick(invoke, "RoomManager.updateCurRoomViewType", "roomId", "viewType"),
  updateCurRoomSortType: pick(invoke, "RoomManager.updateCurRoomSortType", "roomId", "sortType"),
  updateCurRoomHiddenAnnounceDirectoryIds: pick(invoke, "RoomManager.updateCurRoomHiddenAnnounceDirectoryIds", "roomId", "data"),
  getCurRoomHiddenAnnounceDirectoryIds: pick(invoke, "RoomManager.getCurRoomHiddenAnnounceDirectoryIds", "roomId", "id"),

  getRedPoint: pass(invoke, "MessageManager.getRedPoint"),
  getMessageList: async ({ corpid, spaceid }: CorpSpace, onAnswer: OnAnswer<readonly SpaceMessage[]>): Promise<void> => {
    // Either id falls back to 0 by itself: `{ corpid: "", spaceid: "s1" }` asks with 0 and "s1".
    const query = { corpid: corpid || 0, spaceid: spaceid || 0 };
    const ask = (isLocal: boolean) => invoke("MessageManager.getMessageList", query, isLocal);
    await invokeLocalThenRemote("MessageManager.getMessageList", ask, onAnswer);
  },

  getHalyxSetting: pass(invoke, "ActiveHalyxManager.getSetting"),
  getAdminLoginToken: pass(invoke, "AdminManger.getToken"),
  getAdminContactUsRoom: pass(invoke, "AdminManger.contactUs"),
  getProxy: pass(invoke, "ProxySettingManager.get"),
  /** Windows use it at once, too. */
  updateProxy: async (setting: ProxySetting): Promise<void> => {
    // The update must be through before the windows are told, since the calls below carry no
    // setting. If it fails, the error goes to the caller and no window is touched.
    await invoke("ProxySettingManager.update", setting);
    const { LoginWindowController, windowManager } = getGlobal("mainProcessModule");
    // Both run side by side. If one fails, the caller gets its error, but the other is not
    // stopped.
    await Promise.all([LoginWindowController.updateSessionProxy(), windowManager.updateSessionProxy()]);
  },
});
