import { fieldMutations } from "@/common/store/fieldMutations";
import { defineModule } from "@/common/store/Store";

/** By "<face>-<kind>", such as "nimbra-banner". */
type AdvertState = { adStatusMap: Readonly<Record<string, unknown>> };

const defaults = (): AdvertState => ({ adStatusMap: {} });
const { field, reset } = fieldMutations(defaults);

/** Which of the maker's notices are on view. */
export const advert = defineModule({
  state: defaults,
  getters: { adStatusMap: (state) => state.adStatusMap },
  mutations: { updateAdStatusMap: field("adStatusMap"), account_clear: reset },
});
