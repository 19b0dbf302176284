import { fieldMutations } from "@/common/store/fieldMutations";
import { defineModule } from "@/common/store/Store";

type DocState = {
  windowBounds: { readonly x?: number; readonly y?: number; readonly width: number; readonly height: number };
};

const defaults = (): DocState => ({ windowBounds: { width: 0, height: 0 } });

/** Where the own window stands. */
export const doc = defineModule({
  state: defaults,
  mutations: { windowBounds_update: fieldMutations(defaults).fields("windowBounds") },
});
