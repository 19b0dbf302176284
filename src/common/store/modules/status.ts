import type { Module } from "vuex";

export type StatusState = { onLine: boolean; showAdminUnpackDialog: boolean; unackFocusSpaceId: string | undefined };

/** The online flag and what the main window has to show once. */
export const status: Module<StatusState, unknown> = {
  state: (): StatusState => ({ onLine: true, showAdminUnpackDialog: false, unackFocusSpaceId: undefined }),
  mutations: {
    status_update: (state, values: Partial<StatusState> = {}) => void Object.assign(state, values),
    status_setShowAdminUnpackDialog(state, shown: unknown) {
      state.showAdminUnpackDialog = Boolean(shown);
    },
    status_updateUnackFocusSpaceId(state, { focusRoomId }: { focusRoomId?: string }) {
      state.unackFocusSpaceId = focusRoomId;
    },
  },
};
