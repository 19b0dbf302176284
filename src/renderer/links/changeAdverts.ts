import type { Advert, AdvertFace, AdvertMap } from "@/common/store/modules/advert";
import type { LinkQuery } from "@/renderer/links/parseCustomUrl";

export const isOn = (text: string | undefined): boolean => Boolean(Number(text));

/** What a link wants of a notice: another page, or its end. Nothing else of a notice is a link's to say. */
function readWishes({ next, prev, visible, close, skip }: LinkQuery): Partial<Advert> {
  return {
    ...(next !== undefined && { next: isOn(next) }),
    ...(prev !== undefined && { prev: isOn(prev) }),
    ...(visible !== undefined && { visible: isOn(visible) }),
    ...((isOn(close) || isOn(skip)) && { visible: false }),
  };
}

/** The notices after a click on a link that means some of them. `face` is where it was clicked. */
export function changeAdverts(adverts: AdvertMap, query: LinkQuery, face: AdvertFace): AdvertMap {
  const { eventType = "", singleApp } = query;
  const [, named, kind] = /^(?:(nimbra|lettrio)-)?(banner|dialog|sDialog)$/.exec(eventType) ?? [];
  if (kind === undefined) return adverts;
  const faces = named ? [named] : isOn(singleApp) ? [face] : ["lettrio", "nimbra"];
  const changed = faces.map((one) => {
    const key = `${one}-${kind}` as keyof AdvertMap;
    return [key, { ...adverts[key], ...readWishes(query) }];
  });
  return { ...adverts, ...Object.fromEntries(changed) };
}
