import type { Module } from "vuex";

/** A space as the left bar shows it. */
export type SpaceItem = {
  readonly id: string;
  readonly name: string;
  readonly type: number;
  /** Place in the normal group from 1 on, 0 when the space is not in it. */
  readonly position: number;
  /** Place in the quick-access group from 1 on, 0 when the space is not in it. */
  readonly topPosition: number;
  readonly redPointCount?: number;
};

export type FolderState = { spaceList: readonly SpaceItem[]; curSpaceId: string };

/** The spaces of the main window and the one on view. Each page has its own. */
export const folder: Module<FolderState, unknown> = {
  state: (): FolderState => ({ spaceList: [], curSpaceId: "" }),
  getters: {
    folder_curSpace: (state): SpaceItem | Record<string, never> =>
      state.spaceList.find((space) => space.id === state.curSpaceId) ?? {},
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
