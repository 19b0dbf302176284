import type { UserCorpInfo } from "@/common/store/modules/aliasName";
import { useStore } from "@/renderer/platform/useStore";

/** What the members that files mention are called, as far as it has been asked for. */
export function useMemberNames() {
  const { aliasName } = useStore().state;
  return {
    getNameOrAliasNameById: (vid = "__myself", fallback = ""): string => aliasName.aliasNameMap[vid] ?? fallback,
    getUserCorpInfoById: (vid = "__myself"): Partial<UserCorpInfo> => aliasName.userCorpInfoMap[vid] ?? {},
  };
}
