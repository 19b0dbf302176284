import type { Module } from "vuex";
import type { CorpItem } from "@/common/contract/corpManager";

/** The company that the member works in; `focusRoomId` is the space last on view there. */
export type CurrentCorp = { corpid?: string | number; corpInfo?: Partial<CorpItem>; focusRoomId?: string };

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

/** The signed-in member and the current company. */
export const account: Module<AccountState, unknown> = {
  state: defaults,
  getters: {
    account_hadInit: (state): boolean => state.corps.length > 0,
  },
  mutations: {
    account_update: (state, values: Partial<AccountState> = {}) => void Object.assign(state, values),
    /** The next member sees nothing of the last. */
    account_clear: (state) => void Object.assign(state, defaults()),
    // A new record: whoever watches `corpItem` sees the change.
    account_updateFocusRoomId(state, { focusRoomId }: { focusRoomId: string }) {
      state.corpItem = { ...state.corpItem, focusRoomId };
    },
  },
  actions: {
    account_update: ({ commit }, values: Partial<AccountState>) => commit("account_update", values),
  },
};
