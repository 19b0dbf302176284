import type { Module } from "vuex";
import type { SpaceItem } from "@/common/contract/spaceItem";
import type { AccountState } from "@/common/store/modules/account";
import { SpaceType } from "@/common/wire/spaces";

export type FolderState = { spaceList: readonly SpaceItem[]; curSpaceId: string };

type RootState = { account: AccountState };

/** The company's space for all its members. */
const isTeamShareSpace = ({ id }: SpaceItem, { account }: RootState): boolean => id === `s.${account.corpItem.corpid}.t`;

/** The spaces of the main window and the one on view. Each page has its own. */
export const folder: Module<FolderState, RootState> = {
  state: (): FolderState => ({ spaceList: [], curSpaceId: "" }),
  getters: {
    folder_curSpace: (state): SpaceItem | Record<string, never> =>
      state.spaceList.find((space) => space.id === state.curSpaceId) ?? {},
    folder_teamShareSpace: (state, _getters, root): SpaceItem | Record<string, never> =>
      state.spaceList.find((space) => isTeamShareSpace(space, root)) ?? {},
    folder_spaceListWithoutPersonalSpace: (state, _getters, root): readonly SpaceItem[] =>
      state.spaceList.filter((space) => space.type === SpaceType.spaceNormal && !isTeamShareSpace(space, root)),
  },
  mutations: {
    folder_setSpaceList(state, { spaceList }: { spaceList: readonly SpaceItem[] }) {
      state.spaceList = spaceList;
    },
    folder_setCurSpaceId(state, { curSpaceId }: { curSpaceId: string }) {
      state.curSpaceId = curSpaceId;
    },
    folder_clear(state) {
      state.spaceList = [];
      state.curSpaceId = "";
    },
  },
};
