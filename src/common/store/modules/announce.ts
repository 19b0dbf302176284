import { fieldMutations } from "@/common/store/fieldMutations";
import { defineModule } from "@/common/store/Store";

type Context = Readonly<Record<string, unknown>>;

type AnnounceState = {
  announce: Context;
  isLoading: boolean;
  /** What the announcement window is opened with. Its `announceChangeFlag` is new each time. */
  dataTransportToAnnounce: Context & { readonly announceChangeFlag: number | "-1" };
  hasReadWhiteBoardAD: number;
};

const defaults = (): AnnounceState => ({
  announce: {},
  isLoading: false,
  dataTransportToAnnounce: { announceChangeFlag: "-1" },
  hasReadWhiteBoardAD: 0,
});
const { field, reset } = fieldMutations(defaults);

/** The announcement of the space on view. */
export const announce = defineModule({
  state: defaults,
  mutations: {
    updateAnnounce: field("announce"),
    updateLoadingStatus: field("isLoading"),
    updateDataTransportToAnnounce(state, context: Context) {
      state.dataTransportToAnnounce = { ...context, announceChangeFlag: Date.now() + Math.random() };
    },
    updateReadWhiteBoardAD: field("hasReadWhiteBoardAD"),
    account_clear: reset,
  },
});
