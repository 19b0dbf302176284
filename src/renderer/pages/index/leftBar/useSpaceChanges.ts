/*
 * Keeps the store's spaces in step when one is created, removed or changed, here or elsewhere. An
 * own space goes through create and addSpace and then becomes the current one by redirect. Notices
 * arrive over the bus, and takeSpaceChange fetches the whole list before it compares the named
 * space with the store. Two pieces of state cover notices that come too early: createSpaceStep for
 * the member's own new space, and changedEarly for rights of a space not yet listed.
 */
import { shallowRef } from "vue";
import type { SpaceInfo } from "@/common/contract/roomManager";
import type { SpaceItem } from "@/common/contract/spaceItem";
import { DriveResult } from "@/common/wire/results";
import { AuthType } from "@/renderer/items/DriveConstants";
import { useBus } from "@/renderer/bus/bus";
import type { BusEvents } from "@/renderer/bus/busEvents";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { findPersonalSpace } from "@/renderer/pages/index/leftBar/useNavItems";
import { getParams } from "@/renderer/pages/index/leftBar/useSpaceList";
import { placesOf, useSpacePlaces } from "@/renderer/pages/index/leftBar/useSpacePlaces";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { formatSpace } from "@/renderer/items/formatSpace";
import { sortAll } from "@/renderer/items/SpaceSortHelper";
import { useStore } from "@/renderer/platform/useStore";

export type SpaceForm = { readonly name: string; readonly space_icon_index?: number };
type SpaceChange = Parameters<BusEvents["leftbar_updateNoticeSpaceChange"]>[0];
type Host = {
  readonly redirect: (id?: string) => Promise<void>;
  /** No more spaces can be made. */
  readonly onBanned: () => void;
};

/** Spaces that come, go and change while the window is open: by the member's hand, or by somebody else's. */
export function useSpaceChanges({ redirect, onBanned }: Host) {
  const { Api, Logic } = usePlatform();
  const store = useStore();
  const bus = useBus();
  const { alert, toast } = useMessages();
  const tellFailure = useFailureNote();
  const logger = new Logger("useSpaceChanges");
  const { setPlaces } = useSpacePlaces();

  /** 1 while the member's own new space is on its way: the server's notice of it may come first. */
  const createSpaceStep = shallowRef<0 | 1>(0);

  const findSpace = (id: string): SpaceItem | undefined => store.state.folder.spaceList.find((space) => space.id === id);
  const format = (space: SpaceInfo): SpaceItem => formatSpace(space, findSpace(space.space_id));
  /** Spaces whose members or rights have changed before they were in the list. */
  const changedEarly = new Set<string>();
  // Safe to call twice for one space, as a second entry is never added. The delete is true only if
  // a change of rights was waiting; it is fetched now because takeAuthChange needs the space to be
  // in the list.
  function addSpace(space: SpaceItem): void {
    if (!findSpace(space.id)) store.commit("folder_updateSpaceList", { action: "add", params: { space } });
    if (changedEarly.delete(space.id)) takeAuthChange(space.id).catch(logFailure);
  }
  const updateSpaceAttr = (spaceId: string, attrs: Partial<SpaceItem>): void =>
    store.commit("folder_updateSpaceList", { action: "updateSpaceAttr", params: { spaceId, attrs } });

  async function create(members: readonly string[], { name, space_icon_index = 0 }: SpaceForm): Promise<SpaceInfo> {
    createSpaceStep.value = 1;
    try {
      const space = await Api.createRoom({ ...Logic.getCorpInfo(), name, space_icon_index, auth_list: members });
      // An empty answer becomes an error, so callers get either a space or an exception.
      if (!space) throw new Error("the new space was not awaited");
      void Api.oss({ itemname: "space_create_new_success", CropID: Logic.getCorpInfo().corpid }, { biz: "space_create" });
      void Api.moniter({ sublogid: 2 }, { biz: "nimbra_IDKey" });
      return space;
    } catch (error) {
      const { code } = error as { readonly code?: number };
      logger.error("createSpace err:", code, error);
      // This comes on top of the error, which still goes to the caller.
      if (code === DriveResult.bannedByAdministrator) onBanned();
      throw error;
    } finally {
      // Needed after a failure, too: if it stayed at 1, notices of added spaces would be ignored
      // from then on.
      createSpaceStep.value = 0;
    }
  }

  async function updateLeftbarAfterCreate(space: SpaceItem): Promise<void> {
    // The space has to be in the list before the page is sent to it.
    addSpace(space);
    await redirect(space.id);
  }

  /** `members`: the JSON text of one each. A failure, with its `code`, is the caller's to tell. */
  async function createSpace(members: readonly string[], form: SpaceForm, updateLeftbar = true): Promise<SpaceForm> {
    const space = await create(members, form);
    // Only an explicit false brings the message; a missing field does not.
    if (space.isNoticeAddMember === false)
      void alert({
        title: "添加成员",
        message: "本次添加人数过多，为减少打扰，将不会向被添加者发送消息通知",
        confirmButtonText: "我知道了",
      });
    // With updateLeftbar false neither the list nor the current space changes here. The caller
    // gets back the form it passed in, not the new space.
    if (updateLeftbar) await updateLeftbarAfterCreate(format(space));
    return form;
  }

  /** For a department, as the address book asks for it. */
  async function createSpaceFormAdpterEvent(query: Readonly<Record<string, string>>): Promise<void> {
    const { party_id: id, space_name: name = "", space_icon_index, auth } = query;
    if (!id) return logger.error("createSpaceFormAdpterEvent: no department is named");
    const member = (one: { readonly auth: number; readonly id: string; readonly type: number }): string =>
      JSON.stringify({ ...one, circleId: "0" });
    // The member comes first, with the right to manage, and the department second. The values of
    // the query are text: an auth that is missing, not a number or "0" becomes kEdit.
    const members = [
      member({ auth: AuthType.kManage, id: Logic.getCorpInfo().vid, type: 1 }),
      member({ auth: Number(auth) || AuthType.kEdit, id, type: 2 }),
    ];
    await updateLeftbarAfterCreate(format(await create(members, { name, space_icon_index: Number(space_icon_index) || 0 })));
  }

  /** The member has left it, or it is disbanded. Whoever looks at it goes on to its neighbour. */
  async function removeSpace({ id }: Pick<SpaceItem, "id">): Promise<void> {
    // The neighbour is sought while the space is still in the list. With A, B and C, removing B
    // leads to C and removing C leads to B; if it was the only shared space, the personal one
    // follows.
    const shared = sortAll(store.getters.folder_spaceListWithoutPersonalSpace);
    const at = shared.findIndex((space) => space.id === id);
    const next = shared[at + 1] ?? shared[at - 1] ?? findPersonalSpace(store.state.folder.spaceList);
    // The page moves on before the entry is deleted, so the current space is not missing from the
    // list meanwhile. With no space left, redirect gets no id.
    if (store.state.folder.curSpaceId === id) await redirect(next?.id);
    store.commit("folder_updateSpaceList", { action: "delete", params: { spaceId: id } });
  }

  // ---- what the server tells

  async function takeSpaceChange({ action, roomId }: SpaceChange): Promise<void> {
    const spaces = await Api.getRoomListExceptTrashRoomByNetWorkOrLocal(getParams, false);
    // No list, or an empty one, is not taken as news: the store stays as it is, whatever the
    // action.
    if (!spaces || spaces.length === 0) return;
    // Looked up after the request, so it shows the store as it is now; space, below, is the
    // server's view of the same one.
    const own = findSpace(roomId);
    const info = spaces.find(({ space_id }) => space_id === roomId);
    const space = info && format(info);
    switch (action) {
      case "add":
        // The member's own new space is skipped while it is being made, because createSpace brings
        // it in.
        if (!space || own || createSpaceStep.value !== 0) return;
        addSpace(space);
        return setPlaces(placesOf(spaces.map(format))); // several may have come together
      case "delete":
        // If removeSpace has already taken it out, there is neither a redirect nor a message.
        if (!own) return;
        store.commit("folder_updateSpaceList", { action: "delete", params: { spaceId: roomId } });
        if (store.state.folder.curSpaceId !== roomId) return;
        await redirect();
        return void toast({ type: "none", message: "该空间已解散或你已退出该空间" }); // a colleague has done it
      case "rename":
        if (!own || !space || own.name === space.name) return;
        return updateSpaceAttr(roomId, { name: space.name });
      // The list is replaced only if the store contradicts the notice, such as setTop while
      // topPosition is 0. After pinning in this window the place is already right and nothing
      // happens.
      case "setTop":
      case "unSetTop":
        // All others have moved, too.
        if (own && (own.topPosition === 0) === (action === "setTop"))
          store.commit("folder_setSpaceList", { spaceList: spaces.map(format) });
    }
  }

  async function takeAuthChange(roomId: string): Promise<void> {
    // Noted for addSpace, which fetches the rights once the space is there.
    if (!findSpace(roomId)) return void changedEarly.add(roomId);
    const info = await Api.updateRoomInfoByRoomId(roomId);
    if (!info) return;
    // Only members, rights and security are taken over; name and place have notices of their own.
    const { authList, quitList, authListVersion, secureSetting, isOutSide, operatorAuth, roleInfo } = format(info);
    updateSpaceAttr(roomId, { authList, quitList, authListVersion, secureSetting, isOutSide, operatorAuth, roleInfo });
  }

  // addSpace above uses this as well, which works because it runs only after the set-up is
  // complete.
  const logFailure = (error: unknown): void => logger.error("a change of the spaces was missed", error);
  bus.on("leftbar_updateNoticeSpaceChange", (change) => void takeSpaceChange(change).catch(logFailure));
  bus.on("leftbar_updateNoticeAuthChange", ({ roomId }) => void takeAuthChange(roomId).catch(logFailure));
  // The member has asked for this one, so its failure is told, while the two above are only
  // logged.
  bus.on("leftbar_createSpaceFormAdpterEvent", (query) => void createSpaceFormAdpterEvent(query).catch(tellFailure));

  // Both names lead to the same function, since the list and the current space change alike; it
  // sends no request to delete anything.
  return { createSpaceStep, createSpace, exitSpace: removeSpace, disbandSpace: removeSpace };
}
