/*
 * Carries out what a menu asks for one space, from adding members to disbanding it. The space is
 * looked up in the store by an id that is read afresh, so each action notes the id and old values
 * before it waits for anything. Renaming changes the store after the server agrees, while muting
 * and pinning change it first and go back on failure. Leaving and disbanding share deleteRoom,
 * which lets the left bar take the space off the list.
 */
import { computed, defineAsyncComponent } from "vue";
import type { SpaceItem } from "@/common/contract/spaceItem";
import { DriveResult } from "@/common/wire/results";
import { useDialogs, useMessages } from "@/renderer/components/overlay/overlays";
import type NameDialog from "@/renderer/files/dialogs/FileCreateDialog.vue";
import { useI18n } from "@/renderer/i18n/i18n";
import { useLeftBar } from "@/renderer/pages/index/leftBar/leftBarContext";
import { isPinned, placesOf, useSpacePlaces } from "@/renderer/pages/index/leftBar/useSpacePlaces";
import { useFileAuth } from "@/renderer/permissions/useFileAuth";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { useStore } from "@/renderer/platform/useStore";

const FileCreateDialog: typeof NameDialog = defineAsyncComponent(() => import("@/renderer/files/dialogs/FileCreateDialog.vue"));

type MemberPage = Parameters<ReturnType<typeof useLeftBar>["showSpaceMembers"]>[0]["readyShowSecondPage"];
type Failure = { readonly code?: number };

const logger = new Logger("useSpaceActions");

/** What the menus of a space do with it. */
export function useSpaceActions(spaceId: () => string) {
  const { Api, Logic } = usePlatform();
  const store = useStore();
  const { confirm, toast } = useMessages();
  const tellFailure = useFailureNote();
  const { openDialog } = useDialogs();
  const { translate } = useI18n();
  const leftBar = useLeftBar();
  const { setPlaces } = useSpacePlaces();
  const { getSpaceInfo } = useFileAuth();

  // An id that is not in the list gives an empty object, which is why the actions set defaults
  // when they take it apart.
  const space = computed((): Partial<SpaceItem> => store.state.folder.spaceList.find(({ id }) => id === spaceId()) ?? {});
  const update = (id: string, attrs: Partial<SpaceItem>): void =>
    store.commit("folder_updateSpaceList", { action: "updateSpaceAttr", params: { spaceId: id, attrs } });
  const report = (itemname: string, biz = "space_operate"): void =>
    void Api.oss({ itemname, CropID: Logic.getCorpInfo().corpid }, { biz });
  const fail = (message: string): void => void toast({ type: "error", message });

  // Without a page the key readyShowSecondPage is left out altogether, not passed as undefined.
  const addMember = ({ page, showHalyxContacts = false }: { page?: MemberPage; showHalyxContacts?: boolean } = {}): void =>
    void leftBar.showSpaceMembers({
      spaceId: spaceId(),
      ...(page && { readyShowSecondPage: page }),
      showHalyxContactsImmediately: showHalyxContacts,
    });

  function renameSpace(): void {
    // Noted when the dialog opens, so that the confirmation renames this space even if spaceId
    // gives another one by then.
    const { id = "", name = "" } = space.value;
    openDialog(FileCreateDialog, {
      id: "renameSpace",
      title: "修改空间名称",
      description: "空间名称",
      name,
      inputSelect: true,
      confirmHandler: ({ name: newName }) => renameSpaceAction(id, name, newName),
    });
  }
  // An unchanged name counts as success without a request. A falsy answer and a thrown error end
  // alike: the member is told, the store keeps the old name and the result is false.
  async function renameSpaceAction(roomId: string, name: string, newName: string): Promise<boolean> {
    if (newName === name) return true;
    try {
      if (!(await Api.renameSpace({ corpId: Logic.getCorpInfo().corpid, roomId, newName })))
        throw new Error("the name is refused");
    } catch (error) {
      tellFailure(error, "重命名空间失败，请重试");
      return false;
    }
    report("space_operate_modify_name");
    update(roomId, { name: newName });
    return true;
  }

  async function shield(): Promise<void> {
    // The old value has to be noted here, since the update below already turns it round in the
    // computed space.
    const { id = "", isShieldNotice: before = false } = space.value;
    update(id, { isShieldNotice: !before });
    try {
      await Api.shieldRoomByRoomId(id, !before);
      // If notices were muted before, this call has opened them again, hence the order of the two
      // names.
      report(before ? "space_notice_open" : "space_notice_mute");
    } catch {
      fail(before ? "开启文件通知失败，请重试" : "关闭文件通知失败，请重试"); // logged there
      update(id, { isShieldNotice: before });
    }
  }

  /** At once; when the server refuses, only the places go back: a new space may have come meanwhile. */
  async function switchSpaceTop(): Promise<void> {
    const { id = "", topPosition = 0 } = space.value;
    const wasPinned = isPinned({ topPosition });
    // A space has a place either among the pinned or among the others, and the field for the other
    // group is 0. It enters its new group at place 1.
    const own = wasPinned ? { pos: 1, top_pos: 0 } : { pos: 0, top_pos: 1 };
    const { spaceList } = store.state.folder;
    // These are the spaces of the group it joins; one with no place in either group stays as it
    // is. If A and B are pinned at 1 and 2 and C is pinned, A moves to 2, B to 3 and C takes 1.
    // The group it leaves is not renumbered, so a gap can remain there.
    const joined = spaceList.filter((one) => one.id !== id && isPinned(one) !== wasPinned && one.position + one.topPosition > 0);
    const moved = joined.map(({ id: other, position, topPosition: top }) =>
      wasPinned
        ? ([other, { position: position + 1, topPosition: 0 }] as const)
        : ([other, { position: 0, topPosition: top + 1 }] as const),
    );
    setPlaces(new Map([...moved, [id, { position: own.pos, topPosition: own.top_pos }]]));
    try {
      if (!(await Api.stickRoomByRoomId(id, !wasPinned))) throw new Error("the spaces keep their order");
    } catch (error) {
      tellFailure(error, wasPinned ? "取消置顶失败，请重试" : "置顶失败，请重试");
      return setPlaces(placesOf(spaceList));
    }
    report(wasPinned ? "space_remove_from_quick_access" : "space_add_to_quick_access", "space_create");
    // Sent once the pinning itself has been accepted; a failure here no longer undoes it.
    Api.updateRoomInfoByRoomIdWithPos(id, own).catch(() => {}); // logged there
  }

  /** False when it has failed. A space that is gone already leaves the list all the same. */
  async function deleteRoom(func: 1 | 2, room_id: string, texts: Readonly<Record<"gone" | "failed", string>>): Promise<boolean> {
    // 1 stands for leaving and 2 for disbanding, both for the server and for the choice here.
    const leaveList = func === 1 ? leftBar.exitSpace : leftBar.disbandSpace;
    try {
      await Api.deleteRoom({ func, room_id });
    } catch (error) {
      logger.error("deleteRoom err:", error);
      // The member is told that the space is gone and it leaves the list, but the result is still
      // false, so that callers do not report an exit or disbanding of their own.
      const isGone = (error as Failure).code === DriveResult.noSuchSpace;
      if (isGone) fail(texts.gone);
      else tellFailure(error, texts.failed);
      if (isGone) await leaveList({ id: room_id });
      return false;
    }
    // Outside the try block, so that an error while leaving the list is not told as a refusal by
    // the server.
    await leaveList({ id: room_id });
    return true;
  }

  async function exitSpace(isManager: boolean): Promise<void> {
    const { id = "" } = space.value;
    const title = "退出空间";
    // A manager gets no further than the members' window: this branch returns whatever the answer
    // is, and deleteRoom is not reached.
    if (isManager) {
      const message = "管理员退出空间前，需要转让管理员";
      if ((await confirm({ title, message, confirmButtonText: "转让管理员" })) === "confirm")
        await leftBar.showSpaceMembers({ spaceId: id });
      return;
    }
    const answer = await confirm({
      title,
      message: "确认退出空间？",
      desc: "退出后将不可访问空间内的所有文件",
      confirmButtonText: title,
      size: "big",
    });
    if (answer !== "confirm") return;
    const texts = { gone: "你已经退出该空间", failed: "退出空间失败，请重试" };
    if (!(await deleteRoom(1, id, texts))) return;
    report("space_operate_exit");
    void Api.moniter({ sublogid: 4 }, { biz: "nimbra_IDKey" });
  }

  async function disbandSpace(): Promise<void> {
    const { id = "", name = "" } = space.value;
    const answer = await confirm({
      title: "解散空间",
      message: translate("确认解散空间【{x}】？", { x: name }),
      desc: "解散空间将清除空间内的所有文件，该操作不可恢复",
      confirmButtonText: "解散空间",
      size: "big",
      isDangerous: true,
    });
    // Any answer but "confirm" leaves the space untouched.
    if (answer !== "confirm") return;
    const texts = { gone: "该空间已被解散", failed: "解散空间失败，请重试" };
    if (await deleteRoom(2, id, texts)) report("space_operate_ungroup");
  }

  return {
    space,
    /** Menus show what is known, and follow when the server says otherwise. */
    askServer: () => getSpaceInfo(false, spaceId()),
    addMember,
    renameSpace,
    shield,
    switchSpaceTop,
    exitSpace,
    disbandSpace,
    debug: () => void Logic.copy(JSON.stringify(space.value, undefined, 2)),
  };
}
