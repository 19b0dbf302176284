import type { UIFileItem } from "@/common/contract/uiFileItem";
import { fieldMutations } from "@/common/store/fieldMutations";
import { defineModule } from "@/common/store/Store";

/** For which space its window is opened, and what it tells of that. */
export type AnnounceContext = {
  /** The space whose announcement is written. */
  readonly curSpaceId: string;
  readonly curAnnounceSpaceId: string;
  /** Counted by the server. */
  readonly oss_msg: Readonly<{
    publish_is_manager: 0 | 1;
    folder_name: string;
    folder_id: string;
    folder_depth: number;
    space_name: string;
  }>;
  readonly initData: false;
  readonly isFromLeftBar?: boolean;
  readonly from?: string;
  /** `fileInfo` is put at the end of the text. */
  readonly addFile?: boolean;
  readonly fileInfo?: ReadonlyArray<Pick<UIFileItem, "id" | "name" | "topId" | "type">>;
};

type AnnounceState = {
  announce: Readonly<Record<string, unknown>>;
  isLoading: boolean;
  /** What the announcement window is opened with. Its `announceChangeFlag` is new each time. */
  dataTransportToAnnounce: Partial<AnnounceContext> & { readonly announceChangeFlag: number | "-1" };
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
    updateDataTransportToAnnounce(state, context: AnnounceContext) {
      state.dataTransportToAnnounce = { ...context, announceChangeFlag: Date.now() + Math.random() };
    },
    updateReadWhiteBoardAD: field("hasReadWhiteBoardAD"),
    account_clear: reset,
  },
});
