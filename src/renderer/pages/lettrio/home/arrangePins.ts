import type { TopFile } from "@/common/contract/topFileManager";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { isWholeSpace } from "@/renderer/items/spaceAsFolder";

/** One that can't be read now has no file: it is not shown, and stays on the list. */
export type Pin = TopFile & { readonly file?: UIFileItem };

/** The same document may lie in several places. */
export const pinKeyOf = ({ id, doc_id }: Pick<UIFileItem, "id"> & Partial<Pick<UIFileItem, "doc_id">>): string => doc_id || id;
const keyOf = (pin: Pin): string => pinKeyOf(pin.file ?? pin);

/**
 * Carries what a member has done to the pins that they saw over to the whole list: `before` became `after`. Those that they did not see
 * stay behind the one that they stood behind.
 */
export function arrangePins(all: readonly Pin[], before: readonly UIFileItem[], after: readonly UIFileItem[]): readonly Pin[] {
  const seen = new Set([...before, ...after].map(pinKeyOf));
  const known = new Map(all.map((pin) => [keyOf(pin), pin]));
  const arranged = new Map(after.map((file) => [pinKeyOf(file), known.get(pinKeyOf(file)) ?? toPin(file)]));
  const pins = [...arranged.values()];
  all.forEach((pin, at) => {
    if (seen.has(keyOf(pin))) return;
    const neighbour = all.slice(0, at).findLast((one) => pins.includes(one));
    pins.splice(neighbour ? pins.indexOf(neighbour) + 1 : 0, 0, pin);
  });
  return pins;
}

/** A space is no file that the server could be asked for: the mark tells the local service. */
const toPin = (file: UIFileItem): Pin => ({
  id: file.id,
  topId: file.topId,
  file,
  ...(isWholeSpace(file) && { isPersonalSpace: true }),
});
