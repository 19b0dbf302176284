import type { TopFile } from "@/common/contract/topFileManager";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { isWholeSpace } from "@/renderer/items/spaceAsFolder";

/** One that can't be read now has no file: it is not shown, and stays on the list. */
export type Pin = TopFile & { readonly file?: UIFileItem };

/** The same document may lie in several places. */
export const pinKeyOf = ({ id, doc_id }: Pick<UIFileItem, "id"> & Partial<Pick<UIFileItem, "doc_id">>): string => doc_id || id;
const keyOf = (pin: Pin): string => pinKeyOf(pin.file ?? pin);

/**
 * Puts the pins into the order of `files`, with those that are new. Others may have come while the member was dragging, or can't be read
 * now: they stay behind the one that they stood behind.
 */
export function arrangePins(all: readonly Pin[], files: readonly UIFileItem[]): readonly Pin[] {
  const known = new Map(all.map((pin) => [keyOf(pin), pin]));
  const arranged = new Map(files.map((file) => [pinKeyOf(file), known.get(pinKeyOf(file)) ?? toPin(file)]));
  const pins = [...arranged.values()];
  all.forEach((pin, at) => {
    if (arranged.has(keyOf(pin))) return;
    const neighbour = all.slice(0, at).findLast((one) => pins.includes(one));
    pins.splice(neighbour ? pins.indexOf(neighbour) + 1 : 0, 0, pin);
  });
  return pins;
}

export const withoutPin = (all: readonly Pin[], file: UIFileItem): readonly Pin[] =>
  all.filter((pin) => keyOf(pin) !== pinKeyOf(file));

/** A space is no file that the server could be asked for: the mark tells the local service. */
const toPin = (file: UIFileItem): Pin => ({
  id: file.id,
  topId: file.topId,
  file,
  ...(isWholeSpace(file) && { isPersonalSpace: true }),
});
