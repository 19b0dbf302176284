/*
 * Turns the server's list of notices into a map from face and kind to what is shown there. Each
 * notice is sorted into a kind, its pages are parsed to find report texts and closing links, and
 * an entry is made for each face it is meant for. Entries already known for the face that did not
 * ask take precedence over the list.
 */
import type { PopUp } from "@/common/contract/configManager";
import type { Advert, AdvertFace, AdvertKind, AdvertMap } from "@/common/store/modules/advert";
import {
  Vorlix_PopUpCloseType as CloseType,
  Vorlix_PopUpEffectApp as EffectApp,
  Vorlix_PopUpEffectTime as EffectTime,
  Vorlix_PopUpType as Type,
} from "@/common/wire/account";
import { changeAdverts, isOn } from "@/renderer/links/changeAdverts";
import { parseCustomUrl } from "@/renderer/links/parseCustomUrl";

/** What is no notice for members is left out. */
function kindOf({ type, content, task_id }: PopUp): AdvertKind | undefined {
  if (!task_id || !content?.[0]) return undefined;
  if (type === Type.kBannerPopUp) return "banner";
  // A splash notice with several pages becomes an sDialog, with one page a dialog.
  if (type === Type.kMiddlePopUp || (type === Type.kSplashPopUp && content.length > 1)) return "sDialog";
  return type === Type.kSplashPopUp ? "dialog" : undefined;
}

/**
 * Any value other than the two single ones means both faces.
 */
const facesOf = ({ effect_app }: PopUp): readonly AdvertFace[] =>
  effect_app === EffectApp.kOnlyDrive ? ["nimbra"] : effect_app === EffectApp.kOnlyDoc ? ["lettrio"] : ["nimbra", "lettrio"];

/** Whether a click on one of its links ends the notice. */
function canLeaveByLink(pages: readonly Document[], kind: AdvertKind, face: AdvertFace): boolean {
  // The attribute gives the link as written, whereas the `href` property would give it resolved.
  const links = pages.flatMap((page) => [...page.querySelectorAll("a[href]")].map((link) => link.getAttribute("href") ?? ""));
  // A link is judged by its outcome: its command is tried on an empty map and counts only if it
  // leaves this very face and kind with `visible` false. A command that hides a banner is no way
  // out of a dialog.
  return links.some((link) => {
    const [, command] = /^adurladpter:\/\/(.*)$/is.exec(link) ?? [];
    if (command === undefined) return false;
    const { target, query } = parseCustomUrl(command);
    return (
      (target === "adevent" || isOn(query["withAdEvent"])) && changeAdverts({}, query, face)[`${face}-${kind}`]?.visible === false
    );
  });
}

/**
 * The notices of both faces after the server has told one of them its list: the own ones are those of the list, the others stay
 * as they are. Without a list nothing changes.
 */
export function formatAdConfig(popUps: readonly PopUp[] | undefined, adverts: AdvertMap, own: AdvertFace = "nimbra"): AdvertMap {
  // The same object is returned, so a comparison by identity sees no change.
  if (!Array.isArray(popUps)) return adverts;
  const next: Partial<Record<keyof AdvertMap, Partial<Advert>>> = {};
  for (const popUp of popUps as readonly PopUp[]) {
    const kind = kindOf(popUp);
    if (!kind) continue;
    const { task_id, vid, content = [], close_type, effect_time } = popUp;
    // A document of the parser's runs and loads nothing.
    const pages = content.map((page) => new DOMParser().parseFromString(page, "text/html"));
    // Only the first page is searched; a missing element gives an empty text.
    const textOf = (id: string): string => pages[0]?.getElementById(id)?.textContent.trim() ?? "";
    const advert: Partial<Advert> = {
      visible: true,
      task_id,
      vid: vid || "",
      html: content[0] ?? "",
      ...(kind === "sDialog" && { htmlList: content }),
      reportData: { extra2: textOf("report_extra2"), extra3: textOf("report_extra3") },
      closeByMask: close_type === CloseType.kOtherSpace || close_type === CloseType.kButtonAndOtherSpace,
      needReportExposureAfterClose: effect_time === EffectTime.kOnceUse,
      needReportExposureAfterThreeSecond: effect_time === EffectTime.kOnceExposure,
      dontReportOnShow: effect_time === EffectTime.kNeverClose,
    };
    const hasMark = close_type === CloseType.kCloseButton || close_type === CloseType.kButtonAndOtherSpace;
    for (const face of facesOf(popUp)) {
      // A notice other than a banner that neither the mask nor a link can close gets the mark even
      // if the server asked for none, or members could not leave it. This is settled per face, as
      // the same link may act on one face only.
      const isLocked = kind !== "banner" && !advert.closeByMask && !canLeaveByLink(pages, kind, face);
      // The other face keeps its entry with its state, such as having been closed; the list fills
      // in only where it has none.
      const known = face === own ? undefined : adverts[`${face}-${kind}`];
      // A later notice of the list replaces an earlier one in the same place.
      next[`${face}-${kind}`] = known ?? { ...advert, showCloseButton: hasMark || isLocked };
    }
  }
  return next;
}
