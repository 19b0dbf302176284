import { fieldMutations } from "@/common/store/fieldMutations";
import { defineModule } from "@/common/store/Store";

export type UserCorpInfo = {
  readonly isTkUser: boolean;
  readonly isExternalUser: boolean;
  readonly externalCorpName: string;
};

type AliasNameState = {
  aliasNameMap: Readonly<Record<string, string>>;
  userCorpInfoMap: Readonly<Record<string, UserCorpInfo>>;
};

const defaults = (): AliasNameState => ({ aliasNameMap: {}, userCorpInfoMap: {} });

/** Names and companies of the members that files mention, by member id; "__myself" is the signed-in one. */
export const aliasName = defineModule({
  state: defaults,
  mutations: {
    updateAliasNameMap(state, names: AliasNameState["aliasNameMap"]) {
      state.aliasNameMap = { ...state.aliasNameMap, ...names };
    },
    updateUserCorpInfoMap(state, infos: AliasNameState["userCorpInfoMap"]) {
      state.userCorpInfoMap = { ...state.userCorpInfoMap, ...infos };
    },
    account_clear: fieldMutations(defaults).reset,
  },
});
