import { pinyin } from "pinyin-pro";
import { Logger } from "@/common/logsink";

const log = new Logger("common~/zh2pinyin");

/** The library of readings is large: import this module when a list is there to be sorted. */
export const zh2pinyin = {
  /** By how the text's first sign is read; surnames have readings of their own. A list that can't be read stays as it is. */
  sort<Item>(items: Item[], { sortField }: { readonly sortField?: string & keyof Item } = {}): Item[] {
    if (!Array.isArray(items) || items.length < 2) return items;
    try {
      return items
        .map((item) => ({ item, key: readFirst((sortField && item[sortField]) || item) }))
        .sort((one, other) => one.key.localeCompare(other.key))
        .map(({ item }) => item);
    } catch (error) {
      log.info("sort err:", error);
      return items;
    }
  },
};

function readFirst(text: unknown): string {
  const readings = typeof text === "string" ? pinyin(text, { type: "array", nonZh: "consecutive", surname: "head" }) : [];
  const [reading] = readings;
  if (reading === undefined) throw new Error("there is no text to read");
  return reading;
}
