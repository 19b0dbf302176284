import { pinyin } from "pinyin-pro";

/** How a name is read, in small letters without tones. The library is large: import this module when somebody searches. */
export const readName = (name: string): string =>
  pinyin(name, { toneType: "none", type: "array", surname: "head" }).join("").toLowerCase();
