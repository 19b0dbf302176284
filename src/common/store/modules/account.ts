import type { CorpItem } from "@/common/contract/corpManager";
import { fieldMutations } from "@/common/store/fieldMutations";
import { defineModule } from "@/common/store/Store";

/** The company that the member works in. */
type CurrentCorp = {
  readonly corpid?: string | number;
  readonly corpId?: string;
  readonly vid?: string;
  readonly corpInfo?: Partial<CorpItem>;
  /** The space last on view there. */
  readonly focusRoomId?: string;
  readonly docDefaultPath?: string;
  readonly filehubPath?: string;
};

export type AccountState = {
  avatar: string;
  gid: number;
  nickname: string;
  mobile: string;
  vid: number | string;
  sex: number;
  uin: number | string;
  corps: readonly CorpItem[];
  corpItem: CurrentCorp;
  acctType: number;
  isVip: boolean;
};

const defaults = (): AccountState => ({
  avatar: "",
  gid: 0,
  nickname: "",
  mobile: "",
  vid: 0,
  sex: 0,
  uin: 0,
  corps: [],
  corpItem: {},
  acctType: 0,
  isVip: false,
});
const { merge, reset } = fieldMutations(defaults);

/** The signed-in member and the current company. */
export const account = defineModule({
  state: defaults,
  getters: {
    account_hadInit: (state): boolean => state.corps.length > 0,
  },
  mutations: {
    account_update: merge,
    /** Sent when the sign-in ends. Every module that holds something of the member or the company has it. */
    account_clear: reset,
    account_updateFocusRoomId(state, { focusRoomId }: { focusRoomId: string }) {
      state.corpItem = { ...state.corpItem, focusRoomId };
    },
  },
  actions: ["account_update"],
});
