import type { InjectionKey } from "vue";
import type { AdvertFace } from "@/common/store/modules/advert";

/** Where the links of a page act. The entries of the main window and of the documents' pages provide it. */
export type LinkPlace = { readonly face: AdvertFace; readonly isMainWindow: boolean };

export const linkPlaceKey: InjectionKey<LinkPlace> = Symbol("linkPlace");

/** Of pages that say nothing. */
export const smallDriveWindow: LinkPlace = { face: "nimbra", isMainWindow: false };
