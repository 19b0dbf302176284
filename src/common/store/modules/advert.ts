import { fieldMutations } from "@/common/store/fieldMutations";
import { defineModule } from "@/common/store/Store";

export type AdvertFace = "nimbra" | "lettrio";
export type AdvertKind = "banner" | "dialog" | "sDialog";

/** A notice of the maker's with all that its place needs to know. */
export type Advert = {
  readonly visible: boolean;
  readonly task_id: string;
  readonly vid: string;
  readonly html: string;
  /** The pages of a slide dialog. */
  readonly htmlList: readonly string[];
  readonly showCloseButton: boolean;
  readonly closeByMask: boolean;
  readonly needReportExposureAfterClose: boolean;
  readonly needReportExposureAfterThreeSecond: boolean;
  readonly dontReportOnShow: boolean;
  readonly reportData: { readonly extra2?: string; readonly extra3?: string };
  /** A link in the notice turns the page. */
  readonly next: boolean;
  readonly prev: boolean;
};

/** By face and kind. Any field may be missing. */
export type AdvertMap = Readonly<Partial<Record<`${AdvertFace}-${AdvertKind}`, Partial<Advert>>>>;
type AdvertState = { adStatusMap: AdvertMap };

const defaults = (): AdvertState => ({ adStatusMap: {} });
const { field, reset } = fieldMutations(defaults);

/** Which of the maker's notices are on view. */
export const advert = defineModule({
  state: defaults,
  getters: { adStatusMap: (state) => state.adStatusMap },
  mutations: { updateAdStatusMap: field("adStatusMap"), account_clear: reset },
});
