import { fieldMutations } from "@/common/store/fieldMutations";
import { defineModule } from "@/common/store/Store";

type StatusState = { onLine: boolean; showAdminUnpackDialog: boolean; unackFocusSpaceId: string | undefined };

const defaults = (): StatusState => ({ onLine: true, showAdminUnpackDialog: false, unackFocusSpaceId: undefined });
const { field, merge } = fieldMutations(defaults);

/** The online flag and what the main window has to show once. */
export const status = defineModule({
  state: defaults,
  mutations: {
    /** The flag comes from the local service, to which pages report what the browser says. */
    status_update: merge,
    status_setShowAdminUnpackDialog: field("showAdminUnpackDialog"),
    status_updateUnackFocusSpaceId(state, { focusRoomId }: { focusRoomId?: string }) {
      state.unackFocusSpaceId = focusRoomId;
    },
    account_clear(state) {
      state.showAdminUnpackDialog = false;
      state.unackFocusSpaceId = undefined;
    },
  },
});
