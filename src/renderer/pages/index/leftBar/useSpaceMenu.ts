/*
 * Ties the entries of a space's menu to what they do. `facts` gathers from the store and the space
 * levels what the menus need to know, and `choose` looks up the act for a key and runs it. The
 * acts work on the space that `spaceId` names.
 */
import { computed } from "vue";
import { AuthType, OperationCodes as codes, SpaceSecondPage } from "@/renderer/items/DriveConstants";
import type { MenuItem } from "@/renderer/components/overlay/menuItems";
import { useAnnouncementWindow } from "@/renderer/pages/index/announce/useAnnouncementWindow";
import type { SpaceMenuFacts } from "@/renderer/pages/index/leftBar/spaceMenus";
import { useSpaceActions } from "@/renderer/pages/index/leftBar/useSpaceActions";
import { useSpaceLevels } from "@/renderer/spaces/useSpaceLevels";
import { useStore } from "@/renderer/platform/useStore";

/** What both menus of a space share. */
export function useSpaceMenu(spaceId: () => string) {
  const store = useStore();
  const { isPersonalCorp } = useSpaceLevels();
  const actions = useSpaceActions(spaceId);
  const { space, addMember } = actions;
  const openAnnouncementWin = useAnnouncementWindow();

  // Computed, so a menu follows changes in the settings.
  const facts = computed((): SpaceMenuFacts => ({
    isPersonalCorp: isPersonalCorp.value,
    isDebugging: store.state.config.enableDebugModel,
    canUseWhiteBoard: Boolean(store.state.config.serviceConfig.canUseWhiteBoard),
  }));
  const acts: Readonly<Record<MenuItem["key"], () => unknown>> = {
    [codes.kOperation_SpaceTop]: actions.switchSpaceTop,
    [codes.kOperation_SpaceShield]: actions.shield,
    // Three entries lead to `addMember` and differ only in the options they pass.
    [codes.kOperation_SpaceAddMember]: () => addMember({ showHalyxContacts: true }),
    [codes.kOperation_SpaceRename]: actions.renameSpace,
    [codes.kOperation_SpaceObjAnnouncement]: () => openAnnouncementWin(space.value, { isFromLeftBar: true }),
    [codes.client_kOperation_SpaceManager]: () => addMember(),
    [codes.client_kOperation_SpaceShowSecureSetting]: () => addMember({ page: SpaceSecondPage.setting }),
    // Whether the member manages the space is read when the entry is chosen, not when the table is
    // built.
    [codes.kOperation_SpaceExit]: () => actions.exitSpace(space.value.operatorAuth === AuthType.kManage),
    [codes.kOperation_SpaceDelete]: actions.disbandSpace,
    debug: actions.debug,
  };
  // A key without an act does nothing, and nobody waits for the result of one that has.
  return { space, facts, askServer: actions.askServer, choose: (key: MenuItem["key"]): void => void acts[key]?.() };
}
