import type { AdvertFace, AdvertMap } from "@/common/store/modules/advert";
import type { LinkQuery } from "@/renderer/links/parseCustomUrl";

const flags = ["next", "prev", "visible", "close", "skip"] as const;

export const isOn = (text: string | undefined): boolean => Number(text ?? 0) !== 0 && !Number.isNaN(Number(text));

/** Lays the flags of a link over the notices that it means; nothing else of a notice is a link's to say. */
export function changeAdverts(
  adverts: AdvertMap,
  { eventType = "", singleApp, ...query }: LinkQuery,
  face: AdvertFace,
): AdvertMap {
  const given = Object.fromEntries(flags.filter((flag) => query[flag] !== undefined).map((flag) => [flag, isOn(query[flag])]));
  const [, oneFace, ofFace] = /^(nimbra|lettrio)-(.*)$/.exec(eventType) ?? [];
  const kind = ofFace ?? eventType;
  if (kind !== "banner" && kind !== "dialog" && kind !== "sDialog") return adverts;
  const faces = oneFace ? [oneFace as AdvertFace] : isOn(singleApp) ? [face] : (["lettrio", "nimbra"] as const);
  return {
    ...adverts,
    ...Object.fromEntries(faces.map((one) => [`${one}-${kind}`, { ...adverts[`${one}-${kind}`], ...given }])),
  };
}
