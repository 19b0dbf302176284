import { fieldMutations } from "@/common/store/fieldMutations";
import { defineModule } from "@/common/store/Store";

const defaults = () => ({ proxyUrl: "", newDebugPad: false, docOfflineMode: true });

/** What a developer has set in this window. */
export const debug = defineModule({ state: defaults, mutations: { debug_update: fieldMutations(defaults).merge } });
