import { inject, type InjectionKey } from "vue";
import type { PageStore } from "@/common/store/PageStore";

export const storeKey: InjectionKey<PageStore> = Symbol("store");

/** The state that this window shares with others, and its own. */
export function useStore(): PageStore {
  const store = inject(storeKey);
  if (!store) throw new Error("the page was started without its store");
  return store;
}
